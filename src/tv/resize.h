// Resizing by nearest sample, bilinear or by area.
#pragma once

#include <vector>

#include "tv/mat.h"

namespace tv {

enum Interpolation : int { INTER_NEAREST, INTER_LINEAR, INTER_AREA };

struct Point2d {
    double x, y;
};

// Bilinear takes bytes and floats, by area also 16 bits and doubles, nearest everything. Halving by INTER_LINEAR takes
// the mean of four; INTER_AREA enlarges like INTER_LINEAR. dst doesn't share memory with src.
void resize(const Mat& src, Mat& dst, Size size, int interpolation);
// The size is the source's times the factors, rounded; positions follow the factors.
void resize(const Mat& src, Mat& dst, int interpolation, double fx, double fy);
// scaleX, scaleY: source pixels an output pixel. The output begins at the offset.
void resizeImpl(const Mat& src, Mat& dst, Point2d offset, Size size, int interpolation, double scaleX, double scaleY);

// Between which two samples of a row or column each output lies. All samples of a side of 1 are the same one.
struct LinearTap {
    int first, second;
    double weight;  // of the second
};
std::vector<LinearTap> linearTaps(int size, int outputs, double scale, double offset = 0);

}  // namespace tv
