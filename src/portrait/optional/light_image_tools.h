// More operations on the light's images, for effects that need them in other sizes and formats.
#pragma once

#include "platform/mcv/optional/resize_object.h"
#include "portrait/optional/lighting/light_image.h"

// Copies what both images have room for. QVX_BAD_ARGUMENT for two formats.
uint32_t shelumaCopyImage(ImageDesc* dst, const ImageDesc* src);
uint32_t shelumaClearImage(ImageDesc* image, uint8_t value);
// Makes dst a view of the rectangle, which lies within src.
uint32_t shelumaCropImage(ImageDesc* dst, const ImageDesc* src, const FaceRect* area);

// Copies, or scales where the sizes differ. resizer may be null. Gray, NV12, NV21 and 24-bit images.
uint32_t shelumaConvertScale(MHandle memory, ParallelEngine* pool, McvResize* resizer, const ImageDesc* src,
                             ImageDesc* dst);
uint32_t shelumaScaleRgb24(MHandle memory, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst);
