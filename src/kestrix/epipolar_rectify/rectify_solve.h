// Finds the turn of each view that puts every match on one row, without any calibration: the quasi-Euclidean method.
#pragma once

#include <cstdint>
#include <vector>

#include "calib/self_model.h"
#include "kestrix/depth_context.h"
#include "kestrix/epipolar_rectify/point_match.h"

struct KxRectifyWork {
    std::vector<SelfCalibMatch> matches;
    int32_t width = 0, height = 0;
    double initialResidual = 0, finalResidual = 0;  // root mean square, pixels
    VecD parameters = VecD::Zero(6);                // of RectifyModelSharedFocal
    KxMatrix3 mainHomography = KxMatrix3::Identity(), auxHomography = KxMatrix3::Identity();
};

// 0: rejected. 1: accepted. 2: accepted and better than *keptScore, which becomes the new residual.
int32_t kxEstimateRectifyRotation(KxRectifyWork* work, const KxPointMatch* matches, int32_t n, int32_t W, int32_t H,
                                  float* keptScore);
