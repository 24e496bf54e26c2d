// What lies beyond the edges of a matrix, and bands of it around one.
#pragma once

#include "tv/mat.h"

namespace tv {

enum BorderType : int {
    BORDER_REPLICATE,    // aaa|abcd|ddd
    BORDER_CONSTANT,     // iii|abcd|iii
    BORDER_REFLECT,      // cba|abcd|dcb
    BORDER_WRAP,         // bcd|abcd|abc
    BORDER_REFLECT_101,  // dcb|abcd|cba
    BORDER_TRANSPARENT   // refused
};

// The pixel of a row of len that stands in for position p. Only the last three of those that are not refused.
int borderInterpolate(int p, int len, int borderType);

// dst becomes src inside a band of these widths. value: four channels, for BORDER_CONSTANT only.
void copyMakeBorder(const Mat& src, Mat& dst, int top, int bottom, int left, int right, int borderType,
                    const double* value);
// Fills the band in place, from what lies inside it.
void makeBorder(Mat& m, int top, int bottom, int left, int right, int borderType, const double* value);

// Writes the channels of a value in the type's depth, rounded and cut to its range, and repeats them until unrollTo
// channels are written.
void scalarToRawData(const double* value, void* buffer, int type, int unrollTo);

}  // namespace tv
