// Finds a rectification model's parameters from matches.
#pragma once

#include "calib/self_model.h"

// Damped least squares (Levenberg-Marquardt): changes params so that the model's residuals come as close to targets as
// they can, and returns what is left as a root mean square. Ends at once when that is within tolerance already.
double caliLsqSolvePlain(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                         double tolerance);

// The same for the shared-focal model, whose parameters nothing else holds back: no angle may exceed 0.2, and the focal
// exponent changes by a tenth at most.
double caliLsqSolve(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                    double tolerance);

struct SharedFocalFit {
    float rmsBefore, rmsAfter;  // pixels
};

// Fits the shared-focal model and gives its homographies. The caller judges the fit.
void caliSolveSharedFocal(int32_t width, int32_t height, const SelfCalibMatch* matches, int32_t n,
                          SharedFocalFit* fit, Mat3& H1, Mat3& H2, float focal);
