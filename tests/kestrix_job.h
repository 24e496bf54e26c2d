// A depth job without an estimator around it: the fields of the context that the worker reads.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "kestrix/depth_context.h"

// Fills a context with blank planes of one job size, a mask of 255 throughout and a range of D
// disparities from dmin on, so that a test only overwrites what it studies.
inline void setUpJob(KxDepthContext* ctx, int width, int height, int dmin, int D) {
    ctx->jobWidth = width;
    ctx->jobHeight = height;
    ctx->job.disparityMin = dmin;
    ctx->job.disparityMax = dmin + D - 1;
    // Row by row from the top left of the 5 x 5 window: with width 41, i = 0 gives -84 and i = 12
    // the centre, 0.
    for (int i = 0; i < 25; ++i) ctx->mainOffsets[i] = ctx->auxOffsets[i] = (i / 5 - 2) * width + i % 5 - 2;
    const size_t size = size_t(width) * height;
    ctx->mainJobPlane.assign(size, 0);
    ctx->auxJobPlane.assign(size, 0);
    ctx->mainWorkColourPixels.assign(size * 3, 0);
    ctx->mainWorkColour = {PIXFMT_BGR24, width, height, {ctx->mainWorkColourPixels.data()}, {3 * width}};
    ctx->validMask.assign(size, 255);
    ctx->jobMap.assign(size, 200);
}

template <class T>
std::vector<T> randomValues(size_t count, int below, uint32_t seed = 1) {
    std::mt19937 random(seed);
    std::vector<T> values(count);
    for (T& v : values) v = static_cast<T>(random() % uint32_t(below));
    return values;
}
