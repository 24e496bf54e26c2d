// How much working memory a run of the matcher is to be granted, for callers that bring their own.
#pragma once

#include <cstdint>

#include "stereo/level_params.h"

// Bytes of working memory to reserve for a stage on H rows x W columns.
uint32_t stereoQueryWorkSize(int32_t H, int32_t W, const StereoLevelParams* p);

// Bytes of working memory to reserve for a run; QVX_BAD_ARGUMENT for cost modes and levels (4 included) without such a
// figure.
uint32_t stereoKernelWorkSize(int32_t height, int32_t width, const StereoLevelParams* params, uint32_t* bytes);
