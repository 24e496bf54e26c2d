// Warps by a homography.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

enum : uint32_t { WARP_NEAREST = 1, WARP_BILINEAR = 2 };

// How many pixels beyond each edge of the source may be read.
struct WarpMargins {
    int32_t left, top, right, bottom;
};

// The source positions that a width x height destination needs, rounded to whole pixels.
void caliWarpBounds(const cv::Mat* homography, int32_t width, int32_t height, ImgRect* out);

// How far they reach beyond a source of that size: the margin that makes all of them readable.
int32_t caliWarpMargin(int32_t width, int32_t height, const ImgRect* bounds);

// Fills dst from src by the homography (3 x 3 doubles, source to destination). Both images have one size and
// one format: gray, NV12, NV21, or 32-bit gray with WARP_NEAREST. Pixels that the source does not reach keep
// their values: clear or fill dst first.
uint32_t caliWarpPerspective(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, const cv::Mat* homography,
                             uint32_t interpolation, const WarpMargins* margins = nullptr);

// Back by the homography M (row-major): each pixel p of dst takes src at M * p; the rest becomes 0. Pitches
// count elements. 32-bit planes take WARP_NEAREST only.
uint32_t caliWarpByInverse(ParallelEngine* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                           int32_t height, int32_t width, const double M[9], uint32_t interpolation);
uint32_t caliWarpByInverse(ParallelEngine* pool, const uint32_t* src, int32_t srcPitch, uint32_t* dst, int32_t dstPitch,
                           int32_t height, int32_t width, const double M[9], uint32_t interpolation);

// A warp works in blocks of 2^k pixels square; the longer side of an image holds about 11 to 22 of them. Returns k.
int32_t caliWarpBlockShift(int32_t width, int32_t height);
