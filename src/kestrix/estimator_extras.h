// Further operations on an estimator and its images, for callers that link it. The video engine needs none of them.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"

// Bytes of memory to set aside for an estimator with maps of this size.
int32_t kxDepthMemorySize(int32_t width, int32_t height);

// How many levels a quality mode has: 3 for mode 2, 2 for mode 1, else 1.
void kxModeToLevels(int32_t mode, int32_t* a, int32_t* b);

// Each pixel takes what lies k times its distance from the centre further right and down. Three bytes a pixel.
void kxRadialShiftImage(ImageDesc* image, float k);

// Blends a fifth of out with the mean of values over 7 x 7 pixels, weighted by how alike ref and guide are.
void kxJointSmoothMap(uint8_t* out, const uint8_t* ref, const uint8_t* values, const uint8_t* guide, int32_t width,
                      int32_t height);

// The disparity map as bytes (kind 0) or as 16-bit values (kind 1). The record stays the estimator's.
KxDepthOutput* kxDepthGetOutput(KxDepthContext* ctx, int32_t kind);

// Rewrite a rectified colour image of luma and two chroma bytes a pixel as NV21, in place; others stay.
ImageDesc* kxMainColourToNv21(KxDepthContext* ctx);
ImageDesc* kxAuxColourToNv21(KxDepthContext* ctx);
