// Further names for what is done with an engine.
#pragma once

#include "calib/optional/engine_cameras.h"
#include "still/refocus_engine.h"

// Lets go of the last render.
inline uint32_t bkimEngineEndCall(RefocusEngine* engine) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->renderer.reset();
    return QVX_OK;
}

inline constexpr auto bkimEngineSetCalibration = setEngineCalibration<RefocusEngine>;
inline constexpr auto bkimEngineSetRectifyParams = setEngineRectifyParams<RefocusEngine>;
inline constexpr auto bkimEngineSetDistortion = setEngineDistortion<RefocusEngine>;
inline constexpr auto bkimEngineEnableDistortion = enableEngineDistortion<RefocusEngine>;
