// Uses the points that the self-calibration found in both views to judge which disparities the scene can have.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "calib/records.h"
#include "stereo/grid.h"
#include "stereo/selection.h"

// Lowest and highest value, in 1/16 disparities.
struct DisparityBounds {
    int low, high;
};

struct MatchMargins {
    int top, bottom, left, right;
};

// Keeps the matches that lie inside the margins and whose surroundings look like nothing else in their rows; they
// move to the front of the array in their order. Returns their number. image: a smoothed main view.
int stereoSelectMatches(ParallelEngine* pool, const cv::Mat_<uint8_t>& image, SelfCalibMatch* matches, int count,
                        const MatchMargins& margins);

// The smallest difference (sum of absolute differences) between the block x block window at (x, y) and those of the
// same rows that lie 9 pixels and more to its left, down to shiftLow, or 8 and more to its right, below shiftHigh.
uint32_t stereoRowUniqueness(const cv::Mat_<uint8_t>& image, int x, int y, int block, int shiftLow, int shiftHigh);

// The bounds that the kept matches give, or `otherwise` when they are few, when the map has no disparity at more than
// half of them, or when none agrees with it.
DisparityBounds stereoTrustedRange(const cv::Mat_<int16_t>& disparity, const StereoGrid& grid, int minDisparity,
                                   const SelfCalibMatch* matches, int count, const DisparityBounds& otherwise);

// The grid columns of each grid row that hold picture: all of them, or those of the image row's valid span.
std::vector<cv::Range> stereoValidColumns(const StereoGrid& grid, const ValidSpan* rowSpans);

// Marks disparities outside the bounds that less than `fraction` of the map has. Returns the lowest and the highest one
// that are left; 32767 and -32768 when there is none.
DisparityBounds stereoRejectOutliers(ParallelEngine* pool, cv::Mat_<int16_t>& disparity,
                                     const std::vector<cv::Range>& columns, int minDisparity,
                                     const DisparityBounds& bounds, float fraction);

// Marks all disparities of a row outside the bounds.
void stereoClipRawRange(int16_t* row, const cv::Range& columns, int minDisparity, const DisparityBounds& bounds);
