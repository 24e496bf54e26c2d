// Small low-pass filters and medians on 8-bit planes, with repeated borders unless said otherwise. Source and
// destination are different images of one size.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

void bokehSmooth3x3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);  // 1 2 1 both ways
void bokehSmooth5x5(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);  // 1 4 6 4 1
// 8 28 56 72 56 28 8. Beyond the left and right border stands the pixel itself.
void bokehSmooth7Tap(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);

// Median of a pixel and its four neighbours, mirrored at the border.
void bokehMedian5(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
// Median of a pixel, its right neighbour and the one below (above, in the last row). The last column stays.
void bokehMedian3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
