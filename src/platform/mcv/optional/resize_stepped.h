// Resizing with positions that start at the first sample and advance by a constant step. The last sample of the
// source is never reached in full: positions that get there are drawn back by one.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// Pixels of three bytes, whatever their order. The caller hands in scratch memory, aligned for uint16_t: 16 bytes a
// destination column. Source sides are 2 to 32767. The result is an McvStatus.
int32_t mcvResizeBGR24(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                       int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
