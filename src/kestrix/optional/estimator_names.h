// Further names for steps of the estimator.
#pragma once

#include "kestrix/epipolar_rectify/rectify_solve.h"
#include "kestrix/epipolar_rectify/row_model.h"
#include "kestrix/estimator.h"
#include "kestrix/map_warp.h"

inline constexpr auto& FMatrix_RANSAC_3_Point = kxFindRowInliers;
// Copies the homographies out; identities and false without a solution.
inline bool kxBuildRectifyMatrices(const KxRectifyWork* work, KxMatrix3* mainH, KxMatrix3* auxH) {
    *mainH = work->mainHomography;
    *auxH = work->auxHomography;
    return !work->matches.empty();
}
inline constexpr auto& kxDepthPostProcess = kxWarpMapToFrame;
inline int32_t kxDepthCheckDisparitySpread(const KxDepthContext* ctx, int32_t, int32_t) { return kxDepthVaries(ctx); }
