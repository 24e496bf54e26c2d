// Resamplers of other needs than kxResizeImage's.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

// Bilinear, to dst's width at the source's proportions; dst takes the source's format. Three-byte formats, YUYV (which
// becomes three bytes a pixel: luma, U, V), and one byte a pixel for all others.
void kxResizeBilinear(const ImageDesc* src, ImageDesc* dst);

// Rescales an image within its own memory, fixed at the upper left corner: a pixel takes what lies fx, fy times as far
// from there. What comes from outside is 0.
void kxScaleInPlace(uint8_t* image, int32_t width, int32_t height, int32_t channels, int32_t pitch, float fx, float fy);

// A gray view of the source's middle, one pixel every `scale`; pixels from outside are not written. Returns src.
const ImageDesc* kxSampleGrayCentred(const ImageDesc* src, const ImageDesc* dst, float scale);

// A new BGR24 image of the first one's size with an enlarged part of the second one, somewhat right of its middle. The
// factors are 1 or more. Free the plane, then the record. Null without memory.
ImageDesc* kxZoomCrop(const ImageDesc* sizeSource, const ImageDesc* pixelSource, float zoomX, float zoomY);
