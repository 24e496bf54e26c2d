// Mean, median and gradient of 3 x 3 neighbourhoods on bytes. Planes have no row padding, but for mcvMean3x3.
// "Border" is the outer frame of one pixel. The results are McvStatus values; sides are at least 2.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// Means by 85 / 256 in each direction; the border keeps what it had in the direction that leaves the image. dst may
// be src; tmp is a third plane of the same size.
int32_t mcvMean3x3Sep(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height);
// The mean by 28 / 256. These three copy the border and need a dst of its own.
int32_t mcvMean3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height, int32_t srcPitch, int32_t dstPitch);
int32_t mcvMedian3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height);
// Half the sum of the two gradients' sizes, at most 255.
int32_t mcvSobel3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height);
