// Bilinear resampling through an affine transform, for planes, 4-byte pixels and 4:2:0 images.
//
// m takes a source point (x, y) to (m[0] x + m[1] y + m[2], m[3] x + m[4] y + m[5]). What comes from outside the
// source is 0, chroma too. Sides are at least 5; widths and heights are the luma's. The result is an McvStatus.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

int32_t mcvWarpAffine(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                      uint32_t dstWidth, uint32_t dstHeight, int32_t dstPitch, const float* m);
int32_t mcvWarpAffine32(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                        uint32_t dstWidth, uint32_t dstHeight, int32_t dstPitch, const float* m);
// Chroma pairs in either order.
int32_t mcvWarpAffineNV21(const uint8_t* srcY, int32_t srcYPitch, const uint8_t* srcUV, int32_t srcUVPitch,
                          uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY, int32_t dstYPitch, uint8_t* dstUV,
                          int32_t dstUVPitch, uint32_t dstWidth, uint32_t dstHeight, const float* m);
int32_t mcvWarpAffineI420(const uint8_t* srcY, int32_t srcYPitch, const uint8_t* srcU, int32_t srcUPitch,
                          const uint8_t* srcV, int32_t srcVPitch, uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                          int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV, int32_t dstVPitch,
                          uint32_t dstWidth, uint32_t dstHeight, const float* m);
