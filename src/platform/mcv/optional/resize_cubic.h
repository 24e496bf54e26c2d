// Bicubic resizing, and reductions by fixed ratios. The results are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// All sides are at least 5. buffer: 32 bytes a destination column, aligned for int64_t. Equal sizes are copied,
// without a buffer. Chroma is point-sampled.
int32_t mcvResizeGrayCubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                           int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
// Chroma pairs in either order.
int32_t mcvResizeNV21Cubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                           const uint8_t* srcVU, int32_t srcVUPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dstY,
                           int32_t dstYPitch, uint8_t* dstVU, int32_t dstVUPitch, int32_t dstWidth, int32_t dstHeight);
int32_t mcvResizeI420Cubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                           const uint8_t* srcU, int32_t srcUPitch, const uint8_t* srcV, int32_t srcVPitch,
                           int32_t srcWidth, int32_t srcHeight, uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU,
                           int32_t dstUPitch, uint8_t* dstV, int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight);

// Packed 4:2:2 to three planes of a quarter of its columns and half its rows: the first luma and the first chroma
// samples of every eight bytes. region: left, top, last column and last row of the output, or null for all of it.
int32_t mcvReduceYUYVToPlanes(const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dstA,
                              int32_t pitchA, uint8_t* dstB, int32_t pitchB, uint8_t* dstC, int32_t pitchC,
                              const int32_t* region);

// 16:1 in both directions, from the middle of each block. mode is 1.
int32_t mcvReduceNV21By16(const ImageDesc* src, const ImageDesc* dst, uint32_t mode);
