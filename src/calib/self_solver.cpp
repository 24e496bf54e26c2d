// The least-squares solver of the rectification models.
#include "calib/self_solver.h"

#include <cmath>

namespace {

// allowed(trial) may refuse a step before it is tried out.
template <class Allowed>
double solve(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations, double tolerance,
             Allowed&& allowed) {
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
    const double enough = tolerance * tolerance * static_cast<double>(m);
    for (model.iterations = 0; model.iterations < maxIterations && squared > enough; ++model.iterations) {
        MatD damped = normal;
        damped.diagonal() *= 1 + damping;
        caliSolveLinear(damped, right, step);  // a singular system leaves `right`: the test below judges that too
        caliExpandStep(model.droppedParams, step);
        const VecD trial = params + step;
        if (!allowed(trial)) {
            damping *= model.dampingFactor;
            continue;
        }
        const double trialSquared = evaluate(trial, trialError);
        if (std::abs(trialSquared - squared) <= model.relTolerance * squared) break;
        if (trialSquared <= squared) {
            params = trial;
            error.swap(trialError);
            squared = trialSquared;
            damping /= model.dampingFactor;
            linearise();
        } else {
            damping *= model.dampingFactor;
        }
    }
    return std::sqrt(squared / static_cast<double>(m));
}

}  // namespace

double caliLsqSolvePlain(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                         double tolerance) {
    return solve(model, params, targets, maxIterations, tolerance, [](const VecD&) { return true; });
}

double caliLsqSolve(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                    double tolerance) {
    const double focal = params[5], focalReach = 0.1 * std::abs(focal);
    return solve(model, params, targets, maxIterations, tolerance, [=](const VecD& p) {
        return !(std::abs(p[5] - focal) > focalReach) && !(p.head<5>().cwiseAbs().array() > 0.2).any();
    });
}

void caliSolveSharedFocal(int32_t width, int32_t height, const SelfCalibMatch* matches, int32_t n,
                          SharedFocalFit* fit, Mat3& H1, Mat3& H2, float focal) {
    RectifyModelSharedFocal model(matches, n, width, height);
    VecD params = VecD::Zero(6), before(n);
    params[5] = rectifyFocalExponent(focal, width, height);
    model.residuals(params, before);
    fit->rmsBefore = static_cast<float>(std::sqrt(before.squaredNorm() / n));
    fit->rmsAfter = static_cast<float>(caliLsqSolve(model, params, VecD::Zero(n), 300, 0.1));
    rectifyTurnViews(model, params, H1, H2);
    caliCentreRectification(model, H1, H2, params);
}
