// The exact median of a square window.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Median of the k x k window, border pixels repeated. QVX_BAD_ARGUMENT for an even k or one below 1, and when k / 2
// exceeds a side.
uint32_t imgMedianFilter(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                         int32_t dstPitch, int32_t width, int32_t height, int32_t k);
// Rows [first, end) of it on the calling thread, for any odd k.
void imgMedianRows(const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch, int32_t width, int32_t height,
                   int32_t k, int32_t first, int32_t end);
// Median around a pixel, 5 x 5 as far as the plane reaches; of an even number of values, the mean of the middle two.
uint8_t imgMedianAround(const uint8_t* src, int32_t pitch, int32_t width, int32_t height, int32_t x, int32_t y);
// One row of the 3 x 3 median, from that row and its neighbours, but for the outermost columns, which stay as they are.
void imgMedianOfNine(const uint8_t* above, const uint8_t* row, const uint8_t* below, uint8_t* dst, int32_t width);
