// The life of a handle and its settings.
#include "calib/calibration_data.h"
#include "interface/still_context.h"
#include "nets/net_runner.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

// The size that depth is worked out at, for a 4:3 camera.
constexpr int32_t kWorkWidth = 1008, kWorkHeight = 756;

const VersionRecord kVersion = {
    1,
    3,
    12523,
    116,
    "Quorvex_Velantra_1.3.125233004.116_#21010-4-B29196",
    "08/23/2019",
    "Quorvex Velantra: depth and background blur for photographs from two cameras",
};

}  // namespace

uint32_t QVX_BKIM_Init(StillContext** handle, uint32_t mode) {
    if (!handle) return QVX_BAD_ARGUMENT;
    *handle = nullptr;
    return guarded([&]() -> uint32_t {
        auto context = std::make_unique<StillContext>();
        const uint32_t status = bkimEngineCreate(&context->engine, static_cast<int32_t>(mode));
        if (status != QVX_OK) return status;
        bkimEngineSetNetLoader(context->engine.get(), kPhotoPersonNet, loadPhotoPersonNet);
        *handle = context.release();
        return QVX_OK;
    });
}

uint32_t QVX_BKIM_Uninit(StillContext** handle) {
    if (!handle) return QVX_OK;
    delete *handle;
    *handle = nullptr;
    MMemTrim();
    return QVX_OK;
}

const VersionRecord* QVX_BKIM_GetVersion(void) { return &kVersion; }

uint32_t QVX_BKIM_GetDefaultParam(DisparityParam* param) {
    if (!param) return QVX_BAD_ARGUMENT;
    *param = {0, 69.077286f, nullptr, nullptr, 0};
    return QVX_OK;
}

uint32_t QVX_BKIM_SetCameraImageInfo(StillContext* handle, CameraImageInfo* info) {
    if (!handle || !info) return QVX_BAD_ARGUMENT;
    handle->cameraInfo = *info;
    return bkimEngineSetCameraSize(handle->engine.get(), info->mainWidth, info->mainHeight, kWorkWidth, kWorkHeight);
}

uint32_t QVX_BKIM_SetCaliData(StillContext* handle, CaliData* data) {
    if (!handle || !data) return QVX_BAD_ARGUMENT;
    return guarded([&] {
        const uint32_t status = caliReadBlob(data, &handle->caliRecord, 0, nullptr, &handle->calibValid);
        if (status == QVX_OK) caliSetCalibration(&handle->engine->camera, handle->caliRecord);
        return status;
    });
}

uint32_t QVX_BKIM_SetDistortionCoef(StillContext* handle, const float* mainCoef, const float* auxCoef) {
    if (!handle || !mainCoef || !auxCoef) return QVX_BAD_ARGUMENT;
    caliSetDistortion(&handle->engine->camera, mainCoef, auxCoef);
    return QVX_OK;
}

uint32_t QVX_BKIM_SetRefocusEffectMode(StillContext* handle, uint32_t mode) {
    if (!handle) return QVX_BAD_ARGUMENT;
    bkimEngineSetEffectMode(handle->engine.get(), mode);
    handle->effectModeSet = true;
    handle->effectMode = mode;
    // Other modes leave the portrait light and the subject detector as they are.
    if (mode == QVX_EFFECT_REFOCUS) {
        handle->lightsPortraits = false;
        handle->portraitMask.reset();
        if (handle->detector) return QVX_OK;
        SuperNetDetector* detector = nullptr;
        const uint32_t status = superNetDetectorCreate(nullptr, &detector);
        handle->detector.reset(detector);
        return status;
    }
    if (mode == QVX_EFFECT_PORTRAIT) {
        handle->detector.reset();
        handle->lightsPortraits = true;
    }
    return QVX_OK;
}

uint32_t QVX_BKIM_Reset(StillContext* handle) {
    if (!handle) return QVX_BAD_ARGUMENT;
    return bkimEngineReset(handle->engine.get());
}

uint32_t QVX_BKIM_SetOCLKernel(StillContext* handle, KernelBinary* kernel) {
    return handle && kernel && kernel->data && kernel->size ? QVX_FAILED : QVX_BAD_ARGUMENT;
}

uint32_t QVX_BuildDeviceKernelBin(void) { return QVX_UNSUPPORTED; }
