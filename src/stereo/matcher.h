// The matcher: from a rectified pair to a disparity, a confidence and a texture for every cell of the grid.
//
// The way of a photograph (level 3, cost mode 1), file by file:
//   search_range     which disparities to search
//   level3           the order of the passes; level_run: what it shares with other levels
//   grid             the main view at the grid's cells, and from it the arms of their support regions (regions)
//   features         what is compared: 24 census bits a pixel
//   photo_costs      the cost, how many of them differ, and its mean over the support region
//   photo_scanlines  neighbours drawn to the same disparity; winners, confidence, left-right check
//   regions          near cells that their regions outvote; speckles: small islands
//   match_checks     disparities that the self-calibration's matches rule out; stereo_stage writes the maps
// All other levels and cost modes take the plain chain: stereoCostVolume, stereoCrossAggregate, stereoScanlineSums,
// stereoSelectAggregated and, in level 3, stereoRefineWinners. It defines the result: a test holds the photo_ files to
// its bytes. A new cost begins there, as another mode in features.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "quorvex_velantra.h"
#include "stereo/features.h"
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

// Runs the level that params asks for. QVX_BAD_ARGUMENT for images, roi or parameters that don't fit; result holds
// nothing of use then. Only level 4 takes a guide, and corrects its offset. Throws when memory runs out.
uint32_t stereoRunPasses(StereoResult* result, ParallelEngine* pool, const StereoViews& views,
                         const StereoLevelParams& params, DepthGuide* guide = nullptr);
