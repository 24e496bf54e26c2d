// The exact median of a square window.
#pragma once

#include "tv/mat.h"

namespace tv {

// 8-bit, 1 to 4 channels, each on its own; border pixels are repeated. ksize is odd: 1, which copies, or 7 and more.
// dst may be src.
void medianBlur(const Mat& src, Mat& dst, int ksize);

}  // namespace tv
