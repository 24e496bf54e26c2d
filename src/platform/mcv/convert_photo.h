// Rows of the formats that photographs come in, converted in vector code: the same bytes as the plain loops of
// convert.cpp give.
//
// Each function converts pixels from the left and returns how many it did: what fills whole vectors, but never all
// pixels except one. 24-bit pixels are B, G, R if bgr is set, else R, G, B.
#pragma once

#include <cstdint>

#include "platform/mcv/convert_sets.h"

namespace mcv {

// vu may be null: luma only.
int pixelsToNV21(const sets::ForwardWeights& weights, const uint8_t* pixels, bool bgr, int count, uint8_t* y,
                 uint8_t* vu);
int pixelsToYUYV(const sets::ForwardWeights& weights, const uint8_t* pixels, bool bgr, int count, uint8_t* yuyv);

// rounded: as sets::RoundedInverse does, else as sets::IntegerInverse.
int nv21ToPixels(const sets::InverseWeights& weights, bool rounded, const uint8_t* y, const uint8_t* vu, int count,
                 uint8_t* pixels, bool bgr);

}  // namespace mcv
