// Shows a view as the self-calibration turns it, before matching.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Writes the view after the homography H (3 x 3, row by row) into images of its size, which may be the view itself.
// Pixels that H doesn't reach keep their values. chroma: V, U pairs at half size, or empty for a gray view.
// QVX_NOT_READY when H sends the view too far away.
uint32_t caliAlignView(ParallelEngine* pool, const double H[9], const cv::Mat& luma, const cv::Mat& chroma,
                       cv::Mat lumaOut, cv::Mat chromaOut = {});
