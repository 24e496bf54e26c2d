// Fills a connected region of equal pixels, and measures it.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

struct FloodFillRegion {
    uint32_t area;
    int32_t minX, minY, maxX, maxY;  // inclusive
};

// Gives the pixels that are connected to the seed and have its value the new value. connectivity: 8 reaches
// diagonal neighbours, any other value doesn't. region may be null.
// QVX_BAD_ARGUMENT when the seed lies outside or already has the new value; QVX_NO_MEMORY may leave a part filled.
uint32_t imgFloodFill(uint8_t* image, int32_t width, int32_t height, int32_t pitch, int32_t seedX, int32_t seedY,
                      uint8_t newValue, FloodFillRegion* region, uint8_t connectivity);
