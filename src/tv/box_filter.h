// Means of windows as floats.
#pragma once

#include "tv/mat.h"

namespace tv {

// One channel of 8 or 16 unsigned bits or floats; dst becomes a float plane of its size, and is not src. Windows have
// odd sides. Beyond the edges the image is mirrored, its outermost pixels included.
void boxFilter(const Mat& src, Mat& dst, Size size);

}  // namespace tv
