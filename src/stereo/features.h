// What the matcher compares: for each pixel of a grid row, bits that say how it stands among its neighbours, and in
// some cost modes its horizontal derivative. The bits stay the same when one camera exposes differently.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/memory.h"
#include "platform/task_pool.h"
#include "stereo/grid.h"
#include "stereo/search_range.h"

// One plane for each eight bits, grid rows x columns. The order of the bits doesn't matter: only the number of
// differing ones is ever looked at.
struct ViewFeatures {
    std::vector<cv::Mat_<uint8_t>> bits;
    cv::Mat_<uint8_t> slope;  // 0 to 62; empty in modes that don't use it
};

struct MatchFeatures {
    ViewFeatures main, second;
    int origin = 0;     // main column x at disparity d meets column x - d + origin of the second view's planes
    int bitWeight = 1;  // cost = bitWeight * differing bits + difference of the slopes
};

// Highest cost of a mode, and what the aggregation charges for disparity steps of one and for larger jumps.
struct CostMode {
    int mode, maxCost, jump, smallStep;
};
// Null for a mode that does not exist.
const CostMode* stereoCostMode(int mode);

// mainMean and secondMean: 3 x 3 means of both views.
MatchFeatures stereoMatchFeatures(ParallelEngine* pool, const cv::Mat_<uint8_t>& mainMean,
                                  const cv::Mat_<uint8_t>& secondMean, const cv::Rect& roi, const StereoGrid& grid,
                                  const DisparityRange& range, int costMode);

// The costs of every cell: D bytes each, cells of a row side by side.
Buffer<uint8_t> stereoCostVolume(ParallelEngine* pool, const MatchFeatures& features, const StereoGrid& grid,
                                 const DisparityRange& range);
