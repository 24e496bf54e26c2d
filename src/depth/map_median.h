// The 7 x 7 median of a depth map, border pixels repeated. Exact, and fast where neighbours have similar depths.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// in and out: CV_8UC1, different memory, one size.
void dispMapMedian(ParallelEngine* pool, const cv::Mat& in, cv::Mat* out);
