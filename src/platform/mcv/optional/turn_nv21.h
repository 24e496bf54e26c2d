// Turned and mirrored NV21 images, and the even bytes of rows. Runs on the calling thread; source and destination
// are different memory.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// mode 1 turns clockwise by 90 degrees, 3 by 270, any other by 180. Quarter turns carry whole 8 x 8 blocks over, the
// half turn whole groups of 8 columns: what the source has beyond them stays unwritten.
void mcvRotateNV21(const ImageDesc* src, const ImageDesc* dst, int32_t mode);

// Left to right, and top to bottom. An McvStatus.
int32_t mcvMirrorNV21(const ImageDesc* src, const ImageDesc* dst);
int32_t mcvFlipNV21(const ImageDesc* src, const ImageDesc* dst);

// Every second byte of rows of 2 * dstWidth bytes. dstWidth is at least 8.
int32_t mcvEvenBytes(const uint8_t* src, uint8_t* dst, uint32_t dstWidth, uint32_t height, int32_t srcPitch,
                     int32_t dstPitch);
