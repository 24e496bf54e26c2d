// The light of a portrait: its people stay as photographed, everything else goes black.
#pragma once

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// photo and out: NV21 or NV12, of one format; out is at least as large, and may be photo. mask: gray, of any size, 255
// is the person.
uint32_t putOnBlack(ParallelEngine* pool, const ImageDesc& photo, const ImageDesc& mask, const ImageDesc& out);

// How much of the photograph stays for each value of the mask.
extern const uint8_t shelumaAlphaToneTable[256];
