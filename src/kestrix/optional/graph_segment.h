// Splits a colour image into segments: neighbouring pixels join while the edge between them is weak for both sides.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/memory.h"

// mask gets 1 to 6 on the six largest segments, the largest being 1, and 0 elsewhere. Three bytes a pixel; neither
// image has row padding. k: how readily segments grow. Returns 1 + the number of segments; 0 without memory.
uint32_t kxGraphSegment(MHandle memory, const ImageDesc* image, ImageDesc* mask, uint32_t k);

// A cleared record of 144 bytes that begins with the handle, or null. Release it with MMemFree.
void* kxSegContextCreate(MHandle memory);
