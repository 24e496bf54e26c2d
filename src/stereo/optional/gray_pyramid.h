// Smaller and smaller gray images, for the matcher's level 5.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Half the size, smoothed with weights 1, 4, 6, 4, 1 in both directions; edge pixels repeated. The last column of an
// even width is left out.
cv::Mat_<uint8_t> stereoPyrDownGray(ParallelEngine* pool, const cv::Mat_<uint8_t>& src);

// channels: blue, green, red.
cv::Mat_<uint8_t> stereoBgrToGray(const cv::Mat_<uint8_t> channels[3]);
