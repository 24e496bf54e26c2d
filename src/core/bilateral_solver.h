// Fast bilateral solver: finds the image that stays close to a target where the target is trusted, and is smooth
// wherever a guide picture is. Build a grid, weigh its vertices, then solve for as many targets as you like: the
// solution has one value a vertex.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "core/bilateral_grid.h"
#include "platform/memory.h"
#include "platform/task_pool.h"

struct BilateralSolver {
    BilateralGrid grid;
    Buffer<float> matrix;    // weight of smoothness * (mass - scale * B * scale), laid out as grid.neighbours
    Buffer<float> diagonal;  // the same matrix's diagonal; that of `matrix` also holds the last target's weights
};

// scale and mass: one value a vertex, which balance the smoothing so that it keeps a constant image as it is.
void bilateralSetSmoothness(BilateralSolver* solver, const float* scale, const float* mass, float weight);

struct BilateralStop {
    int32_t iterations;       // at most
    float relativeTolerance;  // of the residual's length
};

// Solves for the 8-bit target, in place. confidence: CV_32SC1 or CV_8UC1, how strongly each pixel is held.
// Both have the size of the guide.
void bilateralSolve(BilateralSolver* solver, ParallelEngine* pool, const cv::Mat& confidence, cv::Mat* target,
                    BilateralStop stop);
