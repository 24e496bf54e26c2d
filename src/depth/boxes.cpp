// Import and quarter turns of the rectangles that come with a capture.
#include "depth/boxes.h"

#include <algorithm>

#include "depth/pipeline.h"
#include "platform/numeric.h"

namespace {

// Scales a list of the request into an engine list of `most` entries and returns how many it now has.
int32_t import(const BoxList& list, int32_t most, float scale, FaceRect* rectsOut, uint32_t* valuesOut) {
    if (!list.boxes || !list.values || list.count < 1) return 0;
    const int32_t count = std::min(list.count, most);
    // Boxes may lie outside the picture, but not so far that sums of their sides overflow.
    static constexpr int32_t kFar = 1 << 20;
    auto scaled = [scale](int32_t v) {
        return std::clamp(saturateToInt<int32_t>(static_cast<float>(v) * scale + 0.5f), -kFar, kFar);
    };
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect& b = list.boxes[i];
        rectsOut[i] = {scaled(b.left), scaled(b.top), scaled(b.right), scaled(b.bottom)};
        valuesOut[i] = list.values[i];
    }
    return count;
}

}  // namespace

void dispRotateFaceList(FaceRect* rects, uint32_t* codes, int32_t count, cv::Size size, int32_t orientation) {
    if (orientation != 90 && orientation != 180 && orientation != 270) return;
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect r = rects[i];
        if (orientation == 90)
            rects[i] = {size.height - r.bottom, r.left, size.height - r.top, r.right};
        else if (orientation == 180)
            rects[i] = {size.width - r.right, size.height - r.bottom, size.width - r.left, size.height - r.top};
        else
            rects[i] = {r.top, size.width - r.right, r.bottom, size.width - r.left};
        if (!codes || !isFaceCode(codes[i])) continue;
        const int32_t left = (uprightAngle(codes[i]) + 360 - orientation) % 360;  // still to turn
        for (codes[i] = 1; uprightAngle(codes[i]) != left;) ++codes[i];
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
    c.faceCount = import(request.faces, 16, scale, c.faceRects, c.faceValues);
    c.extraCount = import(request.extra, 10, scale, c.extraRects, c.extraValues);
    // Unlike faces, these are cut at the picture's edge.
    FaceRect inside[5];
    const BoxList& detected = request.detected;
    const int32_t count = detected.boxes ? std::clamp(detected.count, 0, 5) : 0;
    for (int32_t i = 0; i < count; ++i) {
        const FaceRect& b = detected.boxes[i];
        inside[i] = {std::max(b.left, 0), std::max(b.top, 0), std::min(b.right, main.width),
                     std::min(b.bottom, main.height)};
    }
    c.detectorCount = import({inside, detected.values, count}, 5, scale, c.detectorRects, c.detectorValues);

    dispRotateBoxList(c.extraRects, c.extraCount, size, orientation);
    dispRotateFaceList(c.faceRects, c.faceValues, c.faceCount, size, orientation);
    *extraOut = {c.extraRects, c.extraValues, c.extraCount};
    *facesOut = {c.faceRects, c.faceValues, c.faceCount};
}

void dispRotateDetectorBoxes(RefocusEngine* engine, BoxList* detectorOut, int32_t orientation) {
    CaptureResult& c = engine->capture;
    const cv::Size size(engine->workWidth, engine->workHeight);
    dispRotateBoxList(c.detectorRects, c.detectorCount, size, orientation);
    *detectorOut = {c.detectorRects, c.detectorValues, c.detectorCount};
}
