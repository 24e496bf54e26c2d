// Edge-preserving smoothing by domain transform: along each row, then down each column, a pixel becomes the mean
// of the pixels within a radius of it, where a step of d levels between neighbours counts as 1 + k * d pixels
// (k = sigmaS / sigmaR). So no window reaches across an edge.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Filters an 8-bit image in place, guided by itself. Without a pool, all means are truncated; on one, those of radii
// below 50 are rounded. QVX_BAD_ARGUMENT when sigmaS / sigmaR is no whole number, or QVX_NO_MEMORY: the image is
// unchanged then.
uint32_t dtfFilter(ParallelEngine* pool, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR);

// What the 8-bit filters of the library have in common; they differ in how a mean is rounded.
enum class DtfMean {
    Rounded,       // reciprocal table, rounded; for radii below 50
    Truncated,     // reciprocal table, truncated; a rounded division above 100 pixels
    TruncatedWide  // reciprocal table, truncated; for radii up to 100
};
struct DtfPass {
    int32_t radius;
    DtfMean mean;
};
// The radius of pass 1 to `iterations` for a smoothing of sigmaS pixels.
float dtfExactRadius(uint32_t iteration, uint32_t iterations, float sigmaS);
int32_t dtfRadius(uint32_t iteration, uint32_t iterations, float sigmaS);  // in whole pixels
// One pass is a filtering of all rows, then of all columns. Steps are always those of the image as it came.
// Throws std::bad_alloc before it changes anything.
void dtfRunPasses(ParallelEngine* pool, cv::Mat* image, int32_t k, const DtfPass* passes, int32_t count);
