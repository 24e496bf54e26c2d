// One pixel from full-range YUV to BGR, for code that gathers its samples in its own way. The converters of whole
// images (mcv/converters.h) have other coefficients, and differ by a level here and there.
#pragma once

#include "platform/numeric.h"

inline void yuvToBgr(int y, int u, int v, uint8_t& b, uint8_t& g, uint8_t& r) {
    const int luma = y * 16384 + 8192, du = u - 128, dv = v - 128;
    b = clampToByte((luma + 29049 * du) >> 14);
    g = clampToByte((luma - 5636 * du - 11698 * dv) >> 14);
    r = clampToByte((luma + 22987 * dv) >> 14);
}

inline void yuvToBgr(int y, int u, int v, uint8_t* __restrict bgr) { yuvToBgr(y, u, v, bgr[0], bgr[1], bgr[2]); }
