// Life, settings and release of the still-image engine.
#include "still/refocus_engine.h"

#include <algorithm>
#include <cstring>

#include "platform/status.h"

namespace {

// Worker counts. Band counts are fixed where a cut can be seen, so these never change a result.
constexpr uint32_t kWideWorkers = 4, kPairWorkers = 2, kSingleWorkers = 1;

}  // namespace

uint32_t bkimEngineCreate(std::unique_ptr<RefocusEngine>* out, int32_t mode) {
    if (!out || (mode != QVX_FULL && mode != QVX_RENDER_ONLY)) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        auto engine = std::make_unique<RefocusEngine>();
        engine->mode = static_cast<uint32_t>(mode);
        engine->poolWide.reset(parallelEngineCreate(nullptr, kWideWorkers));
        engine->poolPairA.reset(parallelEngineCreate(nullptr, kPairWorkers));
        engine->poolSingle.reset(parallelEngineCreate(nullptr, kSingleWorkers));
        if (!engine->poolWide || !engine->poolPairA || !engine->poolSingle) return QVX_NO_MEMORY;
        *out = std::move(engine);
        return QVX_OK;
    });
}

uint32_t bkimEngineReset(RefocusEngine* engine) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->renderer.reset();
    engine->capture.disparity.release();
    engine->sensor.depth16Map = {};
    return QVX_OK;
}

uint32_t bkimEngineSetCalibration(RefocusEngine* engine, const CaliRecord* record, uint32_t size) {
    if (!engine || !record || size != sizeof(CaliRecord)) return QVX_BAD_ARGUMENT;
    CameraSetup& camera = engine->camera;
    if (camera.calibrated && std::memcmp(&camera.caliRecord, record, size) == 0) return QVX_OK;
    camera.caliRecord = *record;
    camera.calibrated = true;
    ++camera.calibrationStamp;
    return QVX_OK;
}

uint32_t bkimEngineSetRectifyParams(RefocusEngine* engine, int32_t code, int32_t mainCamWidth, int32_t mainCamHeight,
                                    int32_t auxCamWidth, int32_t auxCamHeight, const double extra[3], float mainScale,
                                    float auxScale) {
    if (!engine) return QVX_BAD_ARGUMENT;
    const RectifyParams params = {code, mainCamWidth, mainCamHeight, mainScale, auxCamWidth, auxCamHeight, auxScale,
                                  {float(extra[0]), float(extra[1]), float(extra[2])}};
    CameraSetup& camera = engine->camera;
    if (camera.rectifyParamsSet && std::memcmp(&camera.rectifyParams, &params, sizeof params) == 0) return QVX_OK;
    camera.rectifyParams = params;
    camera.rectifyParamsSet = true;
    ++camera.calibrationStamp;
    return QVX_OK;
}

uint32_t bkimEngineSetDistortion(RefocusEngine* engine, const float* mainCoef, const float* auxCoef) {
    if (!engine || !mainCoef || !auxCoef) return QVX_BAD_ARGUMENT;
    std::copy_n(mainCoef, 11, engine->camera.distortion.main);
    std::copy_n(auxCoef, 11, engine->camera.distortion.aux);
    ++engine->camera.calibrationStamp;
    return QVX_OK;
}

uint32_t bkimEngineEnableDistortion(RefocusEngine* engine, uint64_t flag) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->camera.distortion.enabled = flag != 0;
    ++engine->camera.calibrationStamp;
    return QVX_OK;
}

uint32_t bkimEngineSetCameraSize(RefocusEngine* engine, int32_t camWidth, int32_t camHeight, int32_t workWidth,
                                 int32_t workHeight) {
    if (!engine) return QVX_BAD_ARGUMENT;
    if (workWidth < 1 || workHeight < 1 ||
        float(camWidth) / float(workWidth) != float(camHeight) / float(workHeight)) {
        engine->camera.requestedWorkWidth = engine->camera.requestedWorkHeight = 0;  // that of other cameras is gone
        return QVX_BAD_ARGUMENT;
    }
    engine->workWidth = engine->camera.requestedWorkWidth = workWidth;
    engine->workHeight = engine->camera.requestedWorkHeight = workHeight;
    return QVX_OK;
}

uint32_t bkimEngineSetNetLoader(RefocusEngine* engine, uint32_t netId, uint32_t (*loader)(NetRunner*)) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->netId = static_cast<int32_t>(netId);
    engine->netLoader = loader;
    return QVX_OK;
}

uint32_t bkimEngineSetEffectMode(RefocusEngine* engine, uint32_t mode) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->effectMode = mode;
    return QVX_OK;
}
