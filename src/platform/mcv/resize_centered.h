// Resizing of gray images with centre-aligned positions and 8-bit weights, results rounded down.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// The caller hands in scratch memory, aligned for uint16_t: 10 bytes a destination column. Source sides are at most
// 65535. The bytes differ from those of imgResizeBilinearBands. 0; -1 for a null pointer, -2 for a short buffer.
int32_t mcvResizeGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
