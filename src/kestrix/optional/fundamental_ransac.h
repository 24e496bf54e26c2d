// The fundamental matrix of any two views, rectified or not.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "kestrix/matrix3.h"

// Finds the F with (m1, 1)^T * F * (m0, 1) = 0 that most matches obey within threshold pixels, by samples of seven, and
// gives 1 for each of those. passRatio: how sure to be, between 0 and 1. F stays as it was, and no match is right, when
// no model has more than 6 followers.
std::vector<uint8_t> FMatrix_RANSAC(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1,
                                    KxMatrix3* fmatrix, double threshold, double passRatio);
