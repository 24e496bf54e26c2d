// Colours through a table, and tone changes under a mask.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// Fills plane 3 of an I422H image with the low bytes of table entries, chosen by the top 3 bits of Y and the top 5 of
// U and V: 8192 entries in that order. rect: left, top, right, bottom, inclusive, with 0 outside; null for the whole
// image. An McvStatus.
int32_t mcvLutMapI422H(const ImageDesc* img, const uint64_t* table, const int32_t* rect);
// The same for the top left pixel of each 2 x 2 block, whose result the block shares. Sides are even.
int32_t mcvLutMapI422HHalf(const ImageDesc* img, const uint64_t* table);

// An NV21 image in one buffer: luma rows without padding, then the chroma rows.
struct McvToneImage {
    int32_t width, height;
    int32_t lumaPitch, chromaPitch;
    uint8_t* data;
};

// Moves luma towards toneTable[luma] (256 entries) as far as the mask says, and weak U and strong V up by at most 9,
// scaled by strength. Works on whole 2 x 2 blocks. Always 0.
int32_t mcvMaskedToneNV21(const McvToneImage* img, const uint8_t* mask, int32_t maskPitch, const uint32_t* toneTable,
                          uint32_t strength);
