// Bytes of working memory to reserve, for callers that bring their own.
#pragma once

#include "calib/corner_detector.h"

// For a corner search in a view of this size.
int32_t caliCornerWorkSize(int32_t height, int32_t width, const CornerDetectParams* params);
// For one warp.
int32_t caliWarpWorkSize(int32_t width, int32_t height);
// For the corner search and the alignment of two views together.
int32_t caliAlignWorkSize(int32_t width, int32_t height, bool withChroma);
