// Images as floats and as single planes. Rows of plain pointers have no padding.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

// L, u and v of a BGR24 image as floats.
void kxBgrToLuv(const ImageDesc* src, float* out);

// They return src. Formats other than BGR24, RGB24, YUV24, gray (and, for luma, semi-planar) write nothing.
const ImageDesc* kxImageToGray(const ImageDesc* src, uint8_t* out);
const ImageDesc* kxImageToYCrCbPlanes(const ImageDesc* src, uint8_t* y, uint8_t* cr, uint8_t* cb);
