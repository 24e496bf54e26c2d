// Finds a rectification model's parameters from matches.
#pragma once

#include "calib/self_model.h"

// Damped least squares (Levenberg-Marquardt): changes params so that the model's residuals come as close to targets as
// they can, and returns what is left as a root mean square. Ends at once when that is within tolerance already.
double caliLsqSolvePlain(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                         double tolerance);
