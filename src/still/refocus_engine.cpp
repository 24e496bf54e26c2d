// Life, settings and release of the still-image engine.
#include "still/refocus_engine.h"

#include "platform/status.h"

namespace {

// Worker counts. Band counts are fixed where a cut can be seen, so these never change a result.
constexpr uint32_t kWideWorkers = 4, kPairWorkers = 2, kSingleWorkers = 1;

}  // namespace

// *out is assigned only once all three pools exist, so after a failure it holds what it held
// before; on success an engine already in it is destroyed.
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

// Drops the last render, the disparity and the sensor's depth map; mode, pools, work size, net
// loader and blur settings stay.
uint32_t bkimEngineReset(RefocusEngine* engine) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->renderer.reset();
    engine->capture.disparity.release();
    engine->sensor.depth16Map = {};
    return QVX_OK;
}

uint32_t bkimEngineSetCameraSize(RefocusEngine* engine, int32_t camWidth, int32_t camHeight, int32_t workWidth,
                                 int32_t workHeight) {
    if (!engine) return QVX_BAD_ARGUMENT;
    // Work sizes are tested first, so neither division is by 0. The ratios must be exactly equal:
    // 4000 x 3000 goes with 1000 x 750, as both give 4, but not with 1000 x 751, where the second
    // is about 3.995.
    if (workWidth < 1 || workHeight < 1 || float(camWidth) / float(workWidth) != float(camHeight) / float(workHeight)) {
        // Only the request is cleared; engine->workWidth and workHeight keep their former values.
        engine->camera.requestedWorkWidth = engine->camera.requestedWorkHeight = 0;  // that of other cameras is gone
        return QVX_BAD_ARGUMENT;
    }
    engine->workWidth = engine->camera.requestedWorkWidth = workWidth;
    engine->workHeight = engine->camera.requestedWorkHeight = workHeight;
    return QVX_OK;
}

uint32_t bkimEngineSetNetLoader(RefocusEngine* engine, uint32_t netId, uint32_t (*loader)(NetRunner*)) {
    if (!engine) return QVX_BAD_ARGUMENT;
    // The id and its loader are replaced together; the loader is kept here, not called.
    engine->netId = static_cast<int32_t>(netId);
    engine->netLoader = loader;
    return QVX_OK;
}

uint32_t bkimEngineSetEffectMode(RefocusEngine* engine, uint32_t mode) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->effectMode = mode;
    return QVX_OK;
}
