// Brings the disparity map from the geometry it was matched in to the caller's.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"

// Makes the output map from the carried one.
void kxDepthPostProcess(KxDepthContext* ctx);

// Fills dst from src: pixel (x, y) takes the source at H * (x - xOffset, y - yOffset, 1), interpolated. mode 1: one
// byte a pixel, positions outside take the border. 3: three bytes, `fill` outside. Any other n: n bytes in floating
// point, `fill` outside, or the pixel kept when fill is null. Pitches in bytes.
void kxWarpPerspectiveU8(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst,
                         int32_t dstPitch, int32_t dstW, int32_t dstH, const KxMatrix3* H, int32_t mode,
                         int32_t xOffset, int32_t yOffset, const uint8_t* fill);

// Gives the colour images of the job the format and row length that fit the frames.
void kxDepthPrepareStrides(KxDepthContext* ctx);

// For callers with rectified colour images of their own in the context; the estimator itself remaps frames directly.
void kxRectifyWorkPair(KxDepthContext* ctx);
// The job map in place. Not while a job runs.
void kxWarpMapInPlace(KxDepthContext* ctx);
