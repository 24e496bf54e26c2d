/*
 * Stores the caller's choices for the blur in engine->blurLook and renders nothing. Integers above
 * their limit are cut to it, whereas floats outside their range are refused and the old value
 * stays.
 */
#include "still/optional/blur_look.h"

#include <algorithm>

uint32_t bkimEngineSetBlurLevel(RefocusEngine* engine, int32_t level, int32_t intensity) {
    if (!engine) return QVX_BAD_ARGUMENT;
    if (level >= 0) engine->blurLook.highlightBand = std::min(level, 5);
    if (intensity >= 0) engine->blurLook.highlightGain = std::min(intensity, 255);
    return QVX_OK;
}

uint32_t bkimEngineSetStrength(RefocusEngine* engine, float value) {
    // Negating the whole range test refuses NaN too, as it fails any such comparison.
    if (!engine || !(value >= 1.0f && value <= 2.5f)) return QVX_BAD_ARGUMENT;
    engine->blurLook.blurExponent = value;
    return QVX_OK;
}

uint32_t bkimEngineSetScale(RefocusEngine* engine, float value) {
    if (!engine || !(value >= 0.0f && value <= 3.0f)) return QVX_BAD_ARGUMENT;
    engine->blurLook.portraitReach = value;
    return QVX_OK;
}
