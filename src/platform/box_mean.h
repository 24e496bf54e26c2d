// The mean of a square window, at a cost that doesn't depend on its size.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Mean of the (2 * radius + 1) squared window of bytes, border pixels repeated. Throws std::bad_alloc.
void boxMean(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int radius);

// The same with a status: QVX_OK or QVX_NO_MEMORY.
uint32_t imgBoxBlurBands(ParallelEngine* pool, const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                         uint8_t* dst, int32_t dstPitch, int32_t radius);
