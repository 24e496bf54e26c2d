// The last stage of a depth map: holes filled, edges moved onto those of the picture, noise gone.
#pragma once

#include <memory>

#include "core/bilateral_solver.h"
#include "platform/task_pool.h"
#include "quorvex_velantra.h"

// The bilateral solver of a capture depends only on the picture, so a task makes it while the views are matched.
struct BilateralSolverTask {
    ParallelEngine* pool = nullptr;  // for the task's own work; required
    uint32_t status = QVX_OK;
    const cv::Mat* guideY = nullptr;
    const cv::Mat* guideUV = nullptr;      // pairs, at half or at full size
    const cv::Mat* subjectMask = nullptr;  // empty: none
    std::shared_ptr<BilateralSolver> solver;
};
// For a pool; never throws.
void bilatSolverTask(BilateralSolverTask* task);

// Steps: cell side in pixels (odd ones are rounded down), levels of luma and chroma a bin. lambda: how much smoothness
// counts against the target.
std::shared_ptr<BilateralSolver> bilatSolverCreate(ParallelEngine* pool, const cv::Mat& guideY, const cv::Mat& guideUV,
                                                   int32_t spatialStep, int32_t lumaStep, int32_t chromaStep,
                                                   float lambda);
// Without a pool a grid of few vertices gets finer steps of chroma, so that the result is another one.
void bilatBuildGrid(BilateralGrid* grid, ParallelEngine* pool, const cv::Mat& guideY, const cv::Mat& guideUV,
                    int32_t spatialStep, int32_t lumaStep, int32_t chromaStep);
void bilatNormalize(BilateralSolver* solver, float lambda);

// Gives each connected area of zeros in these rows the largest, that is farthest, value around it; an area without
// neighbours gets hi.
void bilatFillHoles(cv::Mat* disparity, int32_t hi, int32_t firstRow, int32_t endRow);

// Fills the holes and solves, in place. confidence: CV_32SC1, at least 1 everywhere. QVX_BAD_ARGUMENT without a solver.
uint32_t bilatRefine(ParallelEngine* pool, BilateralSolver* solver, const cv::Mat& confidence, cv::Mat* disparity);

// bilatRefine, then a median and an edge-preserving smoothing.
uint32_t dispRefine(ParallelEngine* pool, BilateralSolver* solver, const cv::Mat& confidence, cv::Mat* disparity);

// The solver needs some weight at every pixel.
void dispZeroToOne(cv::Mat* confidence);
