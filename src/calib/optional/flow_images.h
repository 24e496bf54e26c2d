// The pyramid of a view as plain matrices, with its gradients if wanted, and margins by any border rule.
#pragma once

#include <opencv2/core.hpp>
#include <vector>

#include "platform/task_pool.h"

// Fills pyramid with ever smaller copies of an 8-bit gray image, each a view into a matrix that goes on for a window
// around it. Returns the highest level: maxLevel, or the one before the first that is no larger than the window.
// withDerivatives: each level is followed by its Scharr gradients, pairs of 16 bits (dx, dy).
// pyrBorder, derivBorder: OpenCV's rules for the margins; BORDER_TRANSPARENT leaves them unwritten.
// tryReuseInputImage: an image that is itself a view with such a margin becomes level 0 without a copy.
int32_t caliBuildFlowPyramid(ParallelEngine* pool, const cv::Mat& img, std::vector<cv::Mat>& pyramid,
                             const cv::Size& winSize, int32_t maxLevel, bool withDerivatives, int32_t pyrBorder,
                             int32_t derivBorder, bool tryReuseInputImage);
