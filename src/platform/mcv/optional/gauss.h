// Gaussian smoothing with fixed weights, a 2:1 pyramid step, and convolutions of small tiles. Planes have no row
// padding, but for mcvPyrDown. The results are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// 7 taps down and across. The outer 3 rows and columns are smoothed only along the border, the corners not at all.
// Sides are at least 6; tmp is a plane of the same size.
int32_t mcvGauss7Sep(const float* src, float* dst, float* tmp, int32_t width, int32_t height);
int32_t mcvGauss7SepU16(const uint16_t* src, uint16_t* dst, uint16_t* tmp, int32_t width, int32_t height);
// 7 x 7 at once; the outer 3 rows and columns are copied.
int32_t mcvGauss7x7(const float* src, float* dst, int32_t width, int32_t height);
int32_t mcvGauss7x7U16(const uint16_t* src, uint16_t* dst, int32_t width, int32_t height);

// Halves both sides, rounded up: output pixel (x, y) is centred on source pixel (2x, 2y). Sides are at least 5.
// tmp: 5 * pitch bytes.
int32_t mcvPyrDown(uint8_t* tmp, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, uint8_t* dst,
                   int32_t dstPitch);

// Adds the convolution of a 32 x 32 or 14 x 14 tile, in 1024ths, to the 28 x 28 or 10 x 10 values of dst.
int32_t mcvConv5x5Tile32(const int32_t* src, int32_t* dst, const int32_t* kernel);
int32_t mcvConv5x5Tile14(const int32_t* src, int32_t* dst, const int32_t* kernel);
