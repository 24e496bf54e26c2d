// Changes how the blur looks; photographs take it as BlurLook has it. All answer QVX_BAD_ARGUMENT for a null engine.
#pragma once

#include "still/refocus_engine.h"

// Of highlights; a value below 0 leaves that one as it is.
uint32_t bkimEngineSetBlurLevel(RefocusEngine* engine, int32_t level, int32_t intensity);
// The exponent of the blur curve, 1 to 2.5; else QVX_BAD_ARGUMENT.
uint32_t bkimEngineSetStrength(RefocusEngine* engine, float value);
// How far the subject of a portrait reaches, 0 to 3; else QVX_BAD_ARGUMENT.
uint32_t bkimEngineSetScale(RefocusEngine* engine, float value);
