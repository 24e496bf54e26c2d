// Medians of square windows, at the pixels that a mask picks.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// dst = the median of src's (2 R + 1) squared window where the mask is set, else src. The outermost R rows and
// columns are src's too. R: 3 or 4.
template <int R>
void bokehBlurMapMedian(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, const cv::Mat& mask);

// Blends the median of each pixel's 7 x 7 window into the image, as far as the mask says. The mask has half the
// image's sides. The outermost 3 rows and 4 columns stay.
void bokehMaskedMedian(ParallelEngine* pool, cv::Mat& image, const cv::Mat& mask);
