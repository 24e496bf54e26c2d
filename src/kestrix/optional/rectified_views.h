// For callers that bring rectified colour views of their own; the estimator itself remaps camera frames directly.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"

// The caller's images and their pixels. Three bytes a pixel, or one for gray.
struct KxColourViews {
    ImageDesc main, aux;   // rectified
    ImageDesc auxWork;     // job size: what the second view becomes; the main one becomes the job's colour image
    int32_t auxRowOffset;  // rows by which the second view lies too high
};

// Brings both views into the geometry of the job, and the work images into the views' formats.
void kxRectifyWorkPair(KxDepthContext* ctx, KxColourViews* views);

// Rewrite a view of luma and two chroma bytes a pixel as NV21, in place; others stay.
ImageDesc* kxMainColourToNv21(KxColourViews* views);
ImageDesc* kxAuxColourToNv21(KxColourViews* views);

// Warps the job map in place. Not while a job runs.
void kxWarpMapInPlace(KxDepthContext* ctx);

// Like kxWarpPlane, for images of `mode` bytes a pixel. From 2 on pixels from outside become `fill`; but for 3 they are
// interpolated in floating point, and without `fill` stay as they are.
void kxWarpPerspectiveU8(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst,
                         int32_t dstPitch, int32_t dstW, int32_t dstH, const KxMatrix3* H, int32_t mode,
                         int32_t xOffset, int32_t yOffset, const uint8_t* fill);
