// Bands around a matrix that hold what lies beyond its edges.
#pragma once

#include "tv/border.h"
#include "tv/mat.h"

namespace tv {

// dst becomes src inside a band of these widths. value: four channels, for BORDER_CONSTANT only.
void copyMakeBorder(const Mat& src, Mat& dst, int top, int bottom, int left, int right, int borderType,
                    const double* value);
// Fills the band in place, from what lies inside it.
void makeBorder(Mat& m, int top, int bottom, int left, int right, int borderType, const double* value);

// Writes the channels of a value in the type's depth, rounded and cut to its range, and repeats them until unrollTo
// channels are written.
void scalarToRawData(const double* value, void* buffer, int type, int unrollTo);

}  // namespace tv
