// Further operations on an estimator and its images, for callers that link it. The video engine needs none of them.
#pragma once

#include <cstdint>
#include <vector>

#include "kestrix/depth_context.h"

struct KxVersionInfo {
    int32_t codebase, major, minor, build;
    const char *version, *buildDate, *notice;
};
KxVersionInfo kxGetVersion();

// Bytes of memory to set aside for an estimator with maps of this size.
int32_t kxDepthMemorySize(int32_t width, int32_t height);

// How many levels a quality mode has: 3 for mode 2, 2 for mode 1, else 1.
void kxModeToLevels(int32_t mode, int32_t* a, int32_t* b);

// Each pixel takes what lies k times its distance from the centre further right and down. Three bytes a pixel.
void kxRadialShiftImage(ImageDesc* image, float k);

// Blends a fifth of out with the mean of values over 7 x 7 pixels, weighted by how alike ref and guide are.
void kxJointSmoothMap(uint8_t* out, const uint8_t* ref, const uint8_t* values, const uint8_t* guide, int32_t width,
                      int32_t height);

// Smooths the finished map once more and makes the output from the carried one. Not while a job runs. 0.
int32_t kxDepthRefineOnly(KxDepthContext* ctx);

struct KxDepthOutput {
    int32_t width, height;
    std::vector<uint8_t> map;
    std::vector<uint16_t> map16;
};
// A copy of the disparity map as bytes (kind 0) or as 16-bit values (kind 1).
KxDepthOutput kxDepthGetOutput(const KxDepthContext* ctx, int32_t kind);
