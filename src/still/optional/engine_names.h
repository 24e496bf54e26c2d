// Further names for what is done with an engine.
#pragma once

#include "still/refocus_engine.h"

// Lets go of the last render.
inline uint32_t bkimEngineEndCall(RefocusEngine* engine) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->renderer.reset();
    return QVX_OK;
}
