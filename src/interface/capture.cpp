// The disparity call: one capture goes in, and its map stays in the engine.
#include "depth/depth.h"
#include "interface/still_context.h"
#include "platform/status.h"

namespace {

bool isRightAngle(int32_t degrees) { return degrees == 0 || degrees == 90 || degrees == 180 || degrees == 270; }

// Tells the engine how the calibration applies to the captures, and makes the maps for the first one. Should
// that fail, the next capture tries again.
void setUpRectification(StillContext& context, const ImageDesc& main, const ImageDesc& aux, int32_t orientation) {
    const CameraImageInfo& camera = context.cameraInfo;
    if (!context.calibGiven || context.rectifyDone || camera.mainWidth < 1 || camera.auxWidth < 1) return;
    RefocusEngine* engine = context.engine.get();
    const double noAngleOffset[3] = {0, 0, 0};
    bkimEngineSetRectifyParams(engine, context.rectCode, camera.mainWidth, camera.mainHeight, camera.auxWidth,
                               camera.auxHeight, noAngleOffset, float(main.width) / float(camera.mainWidth),
                               float(aux.width) / float(camera.auxWidth));
    const uint32_t status =
        isRightAngle(orientation)
            ? dispRectifySetupA(engine, main.width, main.height, aux.width, aux.height)
            : dispRectifySetupB(engine, main.width, main.height, aux.width, aux.height, orientation);
    context.rectifyDone = status == QVX_OK;
}

DisparityRequest requestFor(StillContext& context, const DisparityParam& param) {
    DisparityRequest request = {};
    request.orientation = param.orientation;
    request.viewAngle = param.viewAngle;
    if (param.faceCount >= 1 && param.faces && param.faceValues) {
        request.faces = param.faces;
        request.faceValues = reinterpret_cast<uint32_t*>(param.faceValues);
        request.faceCount = param.faceCount;
    }
    SubjectBoxes& subject = context.detectorResult;
    request.detectorBoxes = subject.boxes;
    request.detectorValues = reinterpret_cast<uint32_t*>(subject.values);
    request.detectorCount = subject.count;
    return request;
}

}  // namespace

uint32_t QVX_BKIM_CalcDisparityData(StillContext* handle, const ImageDesc* main, const ImageDesc* aux,
                                    DisparityParam* param) {
    if (!handle || !main || !aux || !param) return QVX_BAD_ARGUMENT;
    if (!handle->ready()) return QVX_NOT_READY;
    return guarded([&] {
        if (param->viewAngle > 1e-6)
            handle->viewAngle = param->viewAngle;
        else
            param->viewAngle = handle->viewAngle;

        // In effect mode 0 the subject detector will fill detectorResult here.
        setUpRectification(*handle, *main, *aux, param->orientation);
        // In effect mode 6 the portrait mask of a capture with faces will be made here.
        handle->maskReady = false;

        const DisparityRequest request = requestFor(*handle, *param);
        const auto run = isRightAngle(param->orientation) ? dispRunPipelineA : dispRunPipelineB;
        return run(handle->engine.get(), main, aux, &request);
    });
}
