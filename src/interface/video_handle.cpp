// The life of a video handle and its settings.
#include "calib/calibration_data.h"
#include "interface/video_context.h"
#include "platform/large_memory.h"
#include "platform/status.h"

uint32_t QVX_BKVD_Init(VideoContext** handle, uint32_t mode) {
    if (!handle) return QVX_BAD_ARGUMENT;
    *handle = nullptr;
    return guarded([&]() -> uint32_t {
        auto context = std::make_unique<VideoContext>();
        const uint32_t status = bkvdEngineCreate(&context->engine);
        if (status != QVX_OK) return status;
        context->initMode = mode;
        *handle = context.release();
        return QVX_OK;
    });
}

uint32_t QVX_BKVD_Uninit(VideoContext** handle) {
    if (!handle) return QVX_OK;
    delete *handle;
    *handle = nullptr;
    MMemTrim();
    return QVX_OK;
}

const VersionRecord* QVX_BKVD_GetVersion(void) {
    static const VersionRecord version = *QVX_BKIM_GetVersion();
    return &version;
}

uint32_t QVX_BKVD_GetDefaultParam(VideoParam* param) {
    if (!param) return QVX_BAD_ARGUMENT;
    VideoFrameParams frame;
    bkvdGetDefaultParam(&frame);
    *param = {frame.focusX, frame.focusY, frame.blurLevel, frame.refresh, nullptr, nullptr, 0};
    return QVX_OK;
}

uint32_t QVX_BKVD_SetCameraImageInfo(VideoContext* handle, const CameraImageInfo* info) {
    if (!handle || !info) return QVX_BAD_ARGUMENT;
    handle->cameraInfo = *info;
    return QVX_OK;
}

uint32_t QVX_BKVD_SetCaliData(VideoContext* handle, const CaliData* data) {
    if (!handle || !data) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const uint32_t status = caliReadBlob(data, &handle->caliRecord, 0, nullptr, &handle->calibValid);
        if (status == QVX_OK) caliSetCalibration(&handle->engine->camera, handle->caliRecord);
        return status;
    });
}

uint32_t QVX_BKVD_SetImageDegree(VideoContext* handle, uint32_t degree) {
    return bkvdSetImageDegree(handle ? handle->engine.get() : nullptr, static_cast<int32_t>(degree));
}

uint32_t QVX_BKVD_SetDistortionCoef(VideoContext* handle, const float* mainCoef, const float* auxCoef) {
    if (!handle || !mainCoef || !auxCoef) return QVX_BAD_ARGUMENT;
    caliSetDistortion(&handle->engine->camera, mainCoef, auxCoef);
    return QVX_OK;
}

uint32_t QVX_BKVD_SetDistanceParam(VideoContext* handle, int32_t value) {
    if (!handle) return QVX_BAD_ARGUMENT;
    handle->distanceParam = value;
    return QVX_OK;
}

uint32_t QVX_BKVD_SetOCLKernel(VideoContext* handle, const KernelBinary* kernel) {
    return handle && kernel && kernel->data && kernel->size ? QVX_FAILED : QVX_BAD_ARGUMENT;
}
