// The least-squares solver of the rectification models.
#include "calib/self_solver.h"

#include <cmath>

// Repeats one cycle: solve the damped normal equations for a step, judge the trial, then keep it
// and linearise anew, or raise the damping and try again from the same place. params changes only
// when a trial is accepted, and refused trials count as iterations too.
double caliLsqSolvePlain(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                         double tolerance) {
    const auto m = targets.size(), n = params.size();
    VecD error(m), trialError(m), right, step;
    MatD jacobian(m, n), normal;
    auto evaluate = [&](const VecD& p, VecD& out) {
        model.residuals(p, out);
        out = targets - out;
        return out.squaredNorm();
    };
    auto linearise = [&] {
        model.jacobian(params, jacobian);
        normal = MatD(jacobian.transpose() * jacobian);
        right = VecD(jacobian.transpose() * error);
        caliDropWeakParams(normal, right, model.droppedParams);
    };

    double squared = evaluate(params, error);
    linearise();
    double damping = model.initialDamping;
    // The limit for the sum of squares: a tolerance of 0.5 over 100 residuals gives 25.
    const double enough = tolerance * tolerance * static_cast<double>(m);
    for (model.iterations = 0; model.iterations < maxIterations && squared > enough; ++model.iterations) {
        MatD damped = normal;
        // Scaling the diagonal instead of adding to it suits parameters of different units.
        damped.diagonal() *= 1 + damping;
        caliSolveLinear(damped, right, step);  // a singular system leaves `right`: the test below judges that too
        caliExpandStep(model.droppedParams, step);
        const VecD trial = params + step;
        if (model.allowed && !model.allowed(trial)) {
            damping *= model.dampingFactor;
            continue;
        }
        const double trialSquared = evaluate(trial, trialError);
        // Ends before the trial is taken over, even if it was slightly better.
        if (std::abs(trialSquared - squared) <= model.relTolerance * squared) break;
        if (trialSquared <= squared) {
            params = trial;
            error.swap(trialError);
            squared = trialSquared;
            damping /= model.dampingFactor;
            // Needs the new params and error, so it comes after both are replaced.
            linearise();
        } else {
            damping *= model.dampingFactor;
        }
    }
    return std::sqrt(squared / static_cast<double>(m));
}
