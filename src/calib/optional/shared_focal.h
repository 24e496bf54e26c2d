// Brings a pair row to row whose cameras nobody calibrated: with one focal length for both.
#pragma once

#include "calib/self_calibration.h"
#include "calib/self_solver.h"

// caliLsqSolvePlain for the shared-focal model, whose parameters nothing else holds back: no angle may exceed 0.2, and
// the focal exponent changes by a tenth at most.
double caliLsqSolve(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations, double tolerance);

struct SharedFocalFit {
    float rmsBefore, rmsAfter;  // pixels
};

// Fits the shared-focal model and gives its homographies. The caller judges the fit.
void caliSolveSharedFocal(int32_t width, int32_t height, const SelfCalibMatch* matches, int32_t n, SharedFocalFit* fit,
                          Mat3& H1, Mat3& H2, float focal);

// For SelfCalibArgs::fit. The second view may also show things larger or smaller.
float caliFitSharedFocal(const std::vector<SelfCalibMatch>& matches, int32_t width, int32_t height, float focal,
                         Mat3& H1, Mat3& H2);
