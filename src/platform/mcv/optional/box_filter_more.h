// Means of square windows with the border pixels repeated, for more kinds of images than box_filter.h. The results are
// McvStatus values.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"
#include "platform/task_pool.h"

// Sums of the 2r + 1 bytes around each of n bytes; the second reads every other byte. r is 1 to 128.
void mcvBoxRowSums(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n);
void mcvBoxRowSumsStride2(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n);

// mcvBoxFilter for the luma of a YUYV image of even width, in place. The buffer is aligned for uint32_t.
int32_t mcvBoxFilterYUYVLuma(uint8_t* image, uint16_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                             int32_t pitch);

// Rounded, with the same bytes as imgBoxBlurBands. pool may be null; dst is not src.
int32_t mcvBoxFilterBands(ParallelEngine* pool, const uint8_t* src, uint8_t* dst, uint32_t width, uint32_t height,
                          int32_t srcPitch, int32_t dstPitch, uint32_t radius);
