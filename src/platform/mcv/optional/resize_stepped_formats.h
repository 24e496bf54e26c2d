// Further pixel formats for the resizer of resize_stepped.h.
//
// The caller hands in scratch memory, aligned for uint16_t; the sizes below are bytes a destination column. Source
// sides are 2 to 32767. The result is an McvStatus.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// Pixels of four bytes, whatever their order. 20 bytes of scratch.
int32_t mcvResize32bpp(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                       int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
// A rectangle of the source. The second takes the nearest pixel up and left, with 2 bytes of scratch.
int32_t mcvResize32bppRect(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                           int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                           int32_t rectX, int32_t rectY, int32_t rectWidth, int32_t rectHeight);
int32_t mcvResize32bppRectNearest(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                                  int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                  int32_t dstHeight, int32_t dstPitch, int32_t rectX, int32_t rectY, int32_t rectWidth,
                                  int32_t rectHeight);

// Images in one buffer: the chroma pairs follow the luma rows, with the same pitch. 9 bytes of scratch. Positions
// have 16 fraction bits, in the second function 8.
int32_t mcvResizeNV21Contig(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                            int32_t dstPitch);
int32_t mcvResizeNV21ContigQ8(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                              int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                              int32_t dstPitch);

// The luma is bilinear, chroma comes from the nearest pair up and left. 9 bytes of scratch, but 10 for YUYV to
// NV16, 12 to gray and 16 to YUYV.
int32_t mcvResizeNV21ToNV16(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst);
int32_t mcvResizeNV21ToYUYV(const ImageDesc* src, const ImageDesc* dst, uint8_t* buffer, int32_t bufferSize);
int32_t mcvResizeYUYVToNV16(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst);
int32_t mcvResizeYUYVToI422H(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                             int32_t srcHeight, int32_t srcPitch, uint8_t* dstY, uint8_t* dstU, uint8_t* dstV,
                             int32_t dstWidth, int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                             int32_t dstVPitch);
int32_t mcvResizeYUYVToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dstY, uint8_t* dstU, uint8_t* dstV,
                            int32_t dstWidth, int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                            int32_t dstVPitch);
int32_t mcvResizeYUYV(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
int32_t mcvResizeYUYVToGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                            int32_t dstPitch);
