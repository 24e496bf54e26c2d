// Bilinear resizing of YUYV images.
#pragma once

#include "portrait/mask_image.h"

// Even widths. The luma is bilinear; a chroma pair is the mean of those that its two pixels come from.
uint32_t pmaskResizeYuyv(MHandle memory, const uint8_t* src, int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                         uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
