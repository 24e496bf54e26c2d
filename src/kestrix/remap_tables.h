// Remap tables for the depth job: the calibration's tables with the self-measured rectification folded in.
//
// A table pair holds, for each pixel of an image, the position in a camera frame to sample: f32, pixels, no row
// padding. Base tables belong to the calibrated rectified image, job tables to the planes that are matched.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"

// The way back from the camera frame: where each pixel of the work image (ww x wh) lies in the rectified image. scale:
// frame pixels to one of the work image. What the rectified image doesn't hold lies on its border.
void kxBuildWarpMaps(const float* baseX, const float* baseY, int32_t bw, int32_t bh, float scale, float* warpX,
                     float* warpY, int32_t ww, int32_t wh);

// Fills job tables (ow x oh) from base tables (bw x bh). H, a view's rectifying homography, becomes the whole way from
// a base pixel to its job pixel. (a, b) scales about the job image's centre, (sx, sy) about the rectified image's.
void kxBuildRectifyMaps(const float* baseX, const float* baseY, float* jobX, float* jobY, int32_t bw, int32_t bh,
                        int32_t ow, int32_t oh, KxMatrix3* H, int32_t quarterTurns, float a, float b, float sx,
                        float sy);

// The same with D, the way from a job pixel to its base pixel, given: 9 doubles, row by row.
void kxApplyHomographyToMapsAll(const float* baseX, const float* baseY, float* jobX, float* jobY, int32_t bw,
                                int32_t bh, int32_t ow, int32_t oh, const double* D);
