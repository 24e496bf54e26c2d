// Brings an image to any size: each pixel becomes the mean of the area that it covers.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// 8-bit images of equal channel counts. dst is allocated.
void areaMean(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
