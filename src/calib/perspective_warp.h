// What the warp by a homography needs around its images.
#pragma once

#include "calib/rectification.h"

// The source positions that a width x height destination needs, rounded to whole pixels.
void caliWarpBounds(const cv::Mat* homography, int32_t width, int32_t height, ImgRect* out);

// How far they reach beyond a source of that size: the margin that makes all of them readable.
int32_t caliWarpMargin(int32_t width, int32_t height, const ImgRect* bounds);

// Bytes of working memory to reserve for one warp.
int32_t caliWarpWorkSize(int32_t width, int32_t height);
