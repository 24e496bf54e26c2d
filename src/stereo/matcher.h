// The matcher: from a rectified pair to a disparity, a confidence and a texture for every cell of the grid.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "stereo/grid.h"
#include "stereo/regions.h"
#include "stereo/selection.h"

struct DepthGuide;

struct StereoResult {
    StereoGrid grid;
    DisparityPlanes disparity;
    cv::Mat_<uint8_t> texture;   // 0 to 31
    cv::Mat_<uint8_t> mainMean;  // 3 x 3 mean of the main view, full size
};

// Runs the level that params asks for. 2 for images, roi or parameters that don't fit; result is untouched then.
// guide is read at level 4 only. Throws when memory runs out.
uint32_t stereoRunPasses(StereoResult* result, ParallelEngine* pool, const StereoViews& views,
                         const StereoLevelParams& params, DepthGuide* guide = nullptr);

// Bytes of working memory to reserve for a run; 2 for a cost mode or a level (4 included) that has no such figure.
uint32_t stereoKernelWorkSize(int32_t height, int32_t width, const StereoLevelParams* params, uint32_t* bytes);

// The chains of passes. They find result->grid in place and fill the rest.
struct LevelRun {
    ParallelEngine* pool;
    const StereoViews& views;
    const StereoLevelParams& params;
    DisparityRange range;
    StereoResult* result;
};
uint32_t stereoRunLevel1(const LevelRun& run);
uint32_t stereoRunLevel2(const LevelRun& run);
uint32_t stereoRunLevel3(const LevelRun& run);
uint32_t stereoRunLevel4(const LevelRun& run, DepthGuide* guide);
uint32_t stereoRunLevel5(const LevelRun& run);

// The clean-up that levels 3 to 5 end with.
void stereoCleanDisparity(const LevelRun& run, const SupportArms& arms);
