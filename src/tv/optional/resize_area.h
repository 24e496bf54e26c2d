// The ways to resize that need no weights between two samples. dst has its size and type already.
#pragma once

#include "tv/resize.h"

namespace tv {

void resizeNearest(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY);
// The mean of each block; src has exactly the blocks of dst.
void resizeBlocks(const Mat& src, Mat& dst, int blockWidth, int blockHeight);
// The mean of the area that an output pixel covers. Both scales are at least 1.
void resizeArea(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY);

}  // namespace tv
