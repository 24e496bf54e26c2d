// Integral images, and a box mean of YUYV images on top of them. The results are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// table[r][c] becomes the sum of the first r rows and c columns: it has a row and a column more than the source.
// tablePitch is in bytes.
int32_t mcvIntegral(const uint8_t* src, uint32_t width, uint32_t height, int32_t srcPitch, uint32_t* table,
                    int32_t tablePitch);
// The same, counting only the pixels of a rectangle (left, top, right, bottom, inclusive; null: all); entries
// outside it are 0.
int32_t mcvIntegralRect(const uint8_t* src, int32_t srcPitch, uint32_t* table, int32_t tablePitch, uint32_t width,
                        uint32_t height, const int32_t* rect);

// Means over windows of 2^k pixels a side, k from 2 to 12, in place. The outer 2^(k - 1) pixels stay as they are.
// tableY holds (height + 1) * ((width + 4) & ~3) entries, the others half the columns: (width / 2 + 4) & ~3.
int32_t mcvBoxBlurYUYV(uint8_t* image, uint32_t* tableY, uint32_t* tableU, uint32_t* tableV, int32_t pitch,
                       int32_t width, int32_t height, uint32_t k);
