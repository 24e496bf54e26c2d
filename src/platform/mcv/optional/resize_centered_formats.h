// Further formats for the resizer of resize_centered.h, and the nearest sample in place of the bilinear one.
//
// The caller hands in scratch memory (aligned for uint16_t): 10 bytes a destination column for gray images, 12
// for the others. Source sides are at most 65535. Statuses are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// One source row at the W destination columns: column x0, or x1 where f is 128 or more.
void mcvResizeSampleRowNearest(const uint8_t* srcRow, uint8_t* out, int32_t W, const uint16_t* x0, const uint16_t* x1,
                               const uint16_t* f);
// row0, or row1 where f is 128 or more.
void mcvResizeBlendRowsNearest(const uint8_t* row0, const uint8_t* row1, uint8_t* dst, int32_t W, int32_t f);

// Destination rows [firstRow, endRow); firstRow is even for the semi-planar ones. Chroma pairs are copied whole
// from the nearest position up and left. The formats are the caller's business.
int32_t mcvResizeGrayNearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow);
int32_t mcvResizeGrayLinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow);
int32_t mcvResizeNV21NearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow);
int32_t mcvResizeNV21LinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow);

// Whole images.
int32_t mcvResizeGrayNearest(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                             int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                             int32_t dstPitch);
int32_t mcvResizeNV21Nearest(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst);
int32_t mcvResizeNV21Linear(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst);
// Any three-plane 4:2:0 format.
int32_t mcvResizeI420(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst);

// From interleaved chroma to two planes, which is point-sampled without the half-pixel offset. All sides are 3 or
// more.
int32_t mcvResizeNV21ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcVU, int32_t srcVUPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight);
int32_t mcvResizeNV12ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcUV, int32_t srcUVPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight);
