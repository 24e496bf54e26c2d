// Which disparities are searched. That is decided here alone, in this order:
//   1. The self-calibration's matches span a range (calib/self_calibration).
//   2. stereoFitRange cuts its far end off where it is wider than the matcher can search,
//   3. and lets its near end reach up to things that no match shows (near_things).
//   4. stereoSearchRange adds the matcher's margins.
// A wider search is another kMostDisparities: buffers, vectors and the limits of each step follow from it.
#pragma once

#include <opencv2/core.hpp>

struct SelfCalibArgs;

constexpr int kMostDisparities = 128;  // pixels of the working view; a multiple of 16
static_assert(kMostDisparities % 16 == 0 && kMostDisparities <= 240, "photo_scanlines counts them in bytes");

// Disparities dmax down to dmin: entry j of a cell's costs belongs to dmax - j.
struct DisparityRange {
    int dmin, D;
    int dmax() const { return dmin + D - 1; }
};

// Fits the range that the self-calibration found (its minDisparity and maxDisparity) to what can be searched and to the
// scene. main and second: the aligned views, equally large, with common rows.
void stereoFitRange(const cv::Mat_<uint8_t>& main, const cv::Mat_<uint8_t>& second, SelfCalibArgs* found);

// The disparities to search when the scene is thought to have minDisparity to maxDisparity: at least 15 more below,
// none below -60, a multiple of 16 in number.
DisparityRange stereoSearchRange(int minDisparity, int maxDisparity);
