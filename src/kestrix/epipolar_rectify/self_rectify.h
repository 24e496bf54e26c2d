// Brings a stereo pair row to row from its own content. A module's factory calibration drifts: the rectified views can
// still be turned, shifted or scaled against each other by a few pixels, and the matcher searches along rows only.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"
#include "kestrix/epipolar_rectify/point_match.h"

// Measures what is left between two gray images of the rectified size and writes homographies, the second view's scale
// and the search range to the context. 1 when these can be used. Mode 0 keeps the best solution it has seen and clears
// the rectify flag with each accepted one; mode 1 takes the views as they are where there is too little to go by.
// Throws std::bad_alloc with the flag set and the best solution untouched.
int32_t kxComputeRectification(KxDepthContext* ctx, const uint8_t* mainImage, const uint8_t* auxImage);

// The search range that n matches call for in images of width W: at most kKxMostDisparities, with this room on both
// sides. A limit that hardly any match supports stays as it was.
constexpr int kKxRangeRoom = 18;
void kxDisparityRangeFromMatches(const KxPointMatch* matches, int32_t n, int32_t W, int32_t* dmin, int32_t* dmax);
// The same after both homographies.
void kxDisparityRangeFromHomographies(const KxPointMatch* matches, int32_t n, const KxMatrix3* Hmain,
                                      const KxMatrix3* Haux, int32_t W, int32_t* dmin, int32_t* dmax);
