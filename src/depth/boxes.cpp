// Import and quarter turns of the rectangles that come with a capture.
#include "depth/boxes.h"

#include <algorithm>

#include "depth/pipeline.h"
#include "platform/numeric.h"

namespace {

// Scales the request's boxes into an engine list of `most` entries and returns how many it now has.
int32_t import(const FaceRect* boxes, const uint32_t* values, int32_t count, int32_t most, float scale,
               FaceRect* rectsOut, uint32_t* valuesOut) {
    if (!boxes || !values || count < 1) return 0;
    count = std::min(count, most);
    // Boxes may lie outside the picture, but not so far that sums of their sides overflow.
    static constexpr int32_t kFar = 1 << 20;
    auto scaled = [scale](int32_t v) {
        return std::clamp(saturateToInt<int32_t>(static_cast<float>(v) * scale + 0.5f), -kFar, kFar);
    };
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect& b = boxes[i];
        rectsOut[i] = {scaled(b.left), scaled(b.top), scaled(b.right), scaled(b.bottom)};
        valuesOut[i] = values[i];
    }
    return count;
}

}  // namespace

void dispRotateFaceList(FaceRect* rects, uint32_t* codes, int32_t count, cv::Size size, int32_t orientation) {
    static constexpr uint32_t kCodeAt90[] = {0, 3, 1, 4, 2}, kCodeAt270[] = {0, 2, 4, 1, 3};
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect r = rects[i];
        const uint32_t code = codes ? codes[i] : 0;
        uint32_t turned = code;
        if (orientation == 90) {
            rects[i] = {size.height - r.bottom, r.left, size.height - r.top, r.right};
            if (code <= 4) turned = kCodeAt90[code];
        } else if (orientation == 180) {
            rects[i] = {size.width - r.right, size.height - r.bottom, size.width - r.left, size.height - r.top};
            if (code >= 1 && code <= 4) turned = 5 - code;
        } else if (orientation == 270) {
            rects[i] = {r.top, size.width - r.right, r.bottom, size.width - r.left};
            if (code <= 4) turned = kCodeAt270[code];
        }
        if (codes) codes[i] = turned;
    }
}

void dispRotateBoxList(FaceRect* rects, int32_t count, cv::Size size, int32_t orientation) {
    dispRotateFaceList(rects, nullptr, count, size, orientation);
}

void dispRotateFacesBack(FaceRect* rects, uint32_t* codes, int32_t count, cv::Size size, int32_t angle) {
    dispRotateFaceList(rects, codes, count, size, 360 - angle);
}

void dispImportBoxes(RefocusEngine* engine, const ImageDesc& main, const DisparityRequest& request, BoxList* facesOut,
                     BoxList* extraOut, int32_t orientation, float scale) {
    CaptureResult& c = engine->capture;
    const cv::Size size(engine->workWidth, engine->workHeight);
    c.faceCount = import(request.faces, request.faceValues, request.faceCount, 16, scale, c.faceRects, c.faceValues);
    c.extraCount =
        import(request.extraBoxes, request.extraValues, request.extraCount, 10, scale, c.extraRects, c.extraValues);
    dispRotateBoxList(c.extraRects, c.extraCount, size, orientation);
    dispRotateFaceList(c.faceRects, c.faceValues, c.faceCount, size, orientation);
    *extraOut = {c.extraRects, c.extraValues, c.extraCount};
    *facesOut = {c.faceRects, c.faceValues, c.faceCount};

    // Unlike faces, these are cut at the picture's edge.
    FaceRect inside[5];
    const int32_t count = request.detectorBoxes ? std::clamp(request.detectorCount, 0, 5) : 0;
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect& b = request.detectorBoxes[i];
        inside[i] = {std::max(b.left, 0), std::max(b.top, 0), std::min(b.right, main.width),
                     std::min(b.bottom, main.height)};
    }
    c.detectorCount = import(inside, request.detectorValues, count, 5, scale, c.detectorRects, c.detectorValues);
}

void dispRotateDetectorBoxes(RefocusEngine* engine, BoxList* detectorOut, int32_t orientation) {
    CaptureResult& c = engine->capture;
    const cv::Size size(engine->workWidth, engine->workHeight);
    dispRotateBoxList(c.detectorRects, c.detectorCount, size, orientation);
    *detectorOut = {c.detectorRects, c.detectorValues, c.detectorCount};
}
