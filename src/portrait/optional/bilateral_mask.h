// Makes a mask follow the colours of a guide picture, by the bilateral solver.
#pragma once

#include <cstdint>

#include "platform/task_pool.h"

struct PortraitSolveParam {
    int32_t maxIterations = 15;
    int32_t colourStep = 6;    // levels that count as one colour, in each channel
    int32_t spatialStep = 12;  // pixels; made even
    float lambda = 128.0f;     // how much smoothness counts against confidence
};

// The guide is BGR24; target, confidence and out have a byte a pixel, and out may be target. Always 0; throws
// std::bad_alloc.
uint32_t pmaskBilateralSolve(ParallelEngine* pool, const uint8_t* guide, int32_t width, int32_t height,
                             int32_t guidePitch, const uint8_t* target, int32_t targetPitch, const uint8_t* confidence,
                             int32_t confidencePitch, const PortraitSolveParam* param, uint8_t* out, int32_t outPitch);
