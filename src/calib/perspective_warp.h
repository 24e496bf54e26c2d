// The working memory of the warp by a homography.
#pragma once

#include "calib/rectification.h"

// Bytes of working memory to reserve for one warp.
int32_t caliWarpWorkSize(int32_t width, int32_t height);
