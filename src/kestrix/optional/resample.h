// Shrinks a camera frame to an image of three bytes a pixel.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

// Writes dst (its size, first plane and first pitch count), three bytes a pixel, the mean of four samples each.
// scaleX, scaleY: source pixels per destination pixel. QVX_BAD_ARGUMENT for a null pointer or a source that is smaller
// than dst, QVX_UNSUPPORTED for a format that is not served.
int32_t kxResizeImage(const ImageDesc* src, const ImageDesc* dst, float scaleX, float scaleY);
