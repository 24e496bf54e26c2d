// The disparity call: one capture goes in, and its map stays in the engine.
#include <algorithm>

#include "depth/pipeline.h"
#include "interface/still_context.h"
#include "platform/status.h"

namespace {

// Whatever the count says, an app's arrays need not hold more than the first 16.
int32_t usedFaces(const DisparityParam& param) {
    return param.faces && param.faceValues ? std::clamp(param.faceCount, 0, 16) : 0;
}

// Only captures with faces ask where the subjects are. The first face tells how to turn the picture upright; the
// detector counts these codes from 3.
void findSubjects(StillContext& context, const ImageDesc& main, int32_t faceValue) {
    SuperNetDetector* detector = context.detector.get();
    superNetDetectorSetTurn(detector, uint8_t(isFaceCode(uint32_t(faceValue)) ? faceValue + 2 : 3));
    superNetDetectorRun(nullptr, detector, &main, nullptr, &context.detectorResult);
}

// Makes the portrait mask of a capture with faces. One that fails, or has nobody in it, is no failure: the capture gets
// a map instead.
void makePortraitMask(StillContext& context, const ImageDesc& main, const DisparityParam& param) {
    if (main.width < 2 || main.height < 2 || !hasPlanes(main)) return;  // less has no chroma
    ImageDesc& mask = context.maskImage;
    if (mask.width != main.width || mask.height != main.height) {
        mask = {};
        context.maskPixels = Buffer<uint8_t>();
        context.maskPixels = Buffer<uint8_t>(size_t(main.width) * size_t(main.height));
        imgDescGrayFromPlane(&mask, context.maskPixels.data(), main.width, main.height, main.width);
    }
    const PortraitFaceInfo faces = {usedFaces(param), param.faces};
    if (findPerson(context.portraitMask, main, uint32_t(param.faceValues[0]), faces, &mask) != QVX_OK) return;
    // To the network some pixel always is the likeliest person.
    uint32_t shown = 0;  // a wider sum takes four times as long
    for (const uint8_t share : context.maskPixels) shown += share >> 7;
    context.maskReady = shown > context.maskPixels.size() / 1000;
}

DisparityRequest requestFor(StillContext& context, const DisparityParam& param) {
    DisparityRequest request = {};
    request.orientation = param.orientation;
    request.viewAngle = param.viewAngle;
    request.faces = {param.faces, reinterpret_cast<uint32_t*>(param.faceValues), usedFaces(param)};
    SubjectBoxes& subject = context.detectorResult;
    request.detected = {subject.boxes, subject.values, subject.count};
    return request;
}

}  // namespace

uint32_t QVX_BKIM_CalcDisparityData(StillContext* handle, const ImageDesc* main, const ImageDesc* aux,
                                    DisparityParam* param) {
    if (!handle || !main || !aux || !param) return QVX_BAD_ARGUMENT;
    if (!handle->ready()) return QVX_NOT_READY;
    handle->forgetCapture();  // whatever comes of this one, nothing of the one before may show in its renders
    return guarded([&] {
        if (param->viewAngle > 1e-6)
            handle->viewAngle = param->viewAngle;
        else
            param->viewAngle = handle->viewAngle;

        if (handle->effectMode == QVX_EFFECT_REFOCUS && handle->detector && usedFaces(*param) > 0)
            findSubjects(*handle, *main, param->faceValues[0]);
        caliFitToPictures(&handle->engine->camera, handle->cameraInfo, {main->width, main->height},
                          {aux->width, aux->height});
        if (handle->effectMode == QVX_EFFECT_PORTRAIT && usedFaces(*param) > 0) {
            makePortraitMask(*handle, *main, *param);
            if (handle->maskReady) return uint32_t(QVX_OK);
        }

        const DisparityRequest request = requestFor(*handle, *param);
        return dispRunPipeline(handle->engine.get(), main, aux, &request);
    });
}
