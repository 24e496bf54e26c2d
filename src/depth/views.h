// Brings the captured pictures to the working size and turns them upright, and results back.
#pragma once

#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// The main picture at W x H: luma, chroma at half size (always V before U) and, unless null, colour (BGR). All
// outputs are created. QVX_UNSUPPORTED when the picture is neither NV12 nor NV21.
uint32_t dispPrepareGuide(ParallelEngine* pool, const ImageDesc& main, cv::Mat* colour, cv::Mat* luma, cv::Mat* chroma,
                          int32_t W, int32_t H);

// An image with one, two or three bytes a pixel, turned clockwise by 90, 180 or 270 degrees; at 0 another header of the
// same pixels.
cv::Mat dispRotateView(ParallelEngine* pool, const cv::Mat& in, int32_t angle);
// Undoes the turn, in place.
void dispRotateResultBack(ParallelEngine* pool, cv::Mat* disparity, int32_t angle);
