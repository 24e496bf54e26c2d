// Tells right matches from wrong ones in a pair of views that is nearly rectified.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

// In a nearly rectified pair the row in the second view is an affine function of the position in the main one. Finds
// the function that most matches obey within half a pixel, and gives 1 for each of those. The same matches give the
// same answer every time.
std::vector<uint8_t> kxFindRowInliers(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1);
