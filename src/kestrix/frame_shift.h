// How far the picture moved between two frames.
#pragma once

#include <cstdint>

// Moves (dx, dy), a first guess, to where curLuma shows what refLuma shows: ref(x, y) = cur(x + dx, y + dy) but for an
// overall difference in brightness. Only pixels with mask 255 and a refMap below weight times its mean count: the near
// things. Planes have no row padding. (0, 0) where the mask leaves nothing; the guess where there is nothing to go by.
void kxEstimateFrameShift(const uint8_t* refLuma, const uint8_t* curLuma, const uint8_t* mask, const uint8_t* refMap,
                          int32_t width, int32_t height, float* dx, float* dy, float weight);
