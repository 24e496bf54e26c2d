// The solver of the quasi-Euclidean rectification. It is damped least squares with a few brakes of its own: the roll of
// the main view is pulled back to 0, and late steps that gain little but turn a view far are refused.
#include "kestrix/epipolar_rectify/rectify_solve.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

constexpr int kIterations = 100;
constexpr double kTolerance = 0.1;  // pixels

// Whether a step turns a view far, and much further than it was turned.
bool turnsFar(const VecD& trial, const VecD& p) {
    const VecD turn = trial.head<5>().cwiseAbs(), before = p.head<5>().cwiseAbs();
    return ((turn.array() > 0.1) && (turn.array() - before.array() > 0.025)).any();
}

void kxRectifyLevenbergMarquardt(KxRectifyWork* work, int maxIterations, double tau) {
    const int n = static_cast<int>(work->matches.size());
    const RectifyModelSharedFocal model(work->matches.data(), n, work->width, work->height);
    VecD p = VecD::Zero(6), residuals(n), gradient, reduced, step;
    MatD jacobian(n, 6), normal;
    std::vector<uint32_t> dropped;

    auto costAt = [&](const VecD& at) {
        model.residuals(at, residuals);
        return residuals.squaredNorm();
    };
    auto linearise = [&] {
        model.jacobian(p, jacobian);
        normal = MatD(jacobian.transpose() * jacobian);
        gradient.noalias() = jacobian.transpose() * residuals;
        reduced = VecD(gradient);
        caliDropWeakParams(normal, reduced, dropped);
    };
    double cost = costAt(p);
    work->initialResidual = std::sqrt(cost / n);
    linearise();
    double damping = normal.size() ? 0.1 * std::max(normal.diagonal().maxCoeff(), 0.0) : 0;
    double growth = 0.1;
    bool close = false;  // near the solution: steps have to earn their keep
    for (int i = 0; i < maxIterations; ++i) {
        if (cost < tau * tau * n || gradient.squaredNorm() < 1e-15) break;
        MatD damped = normal;
        damped.diagonal().array() += damping;
        caliSolveLinear(damped, reduced, step);  // a singular system leaves the gradient, which is a fair step too
        caliExpandStep(dropped, step);
        VecD trial = p - step;
        trial[1] -= 0.2 * p[1];
        if (step.squaredNorm() < (p[5] * p[5] + 1e-5) * 1e-5) break;

        const double trialCost = costAt(trial), gain = cost - trialCost;
        if (std::abs(gain) < (cost + 1e-5) * 1e-5) break;
        const double expected = 0.5 * step.dot(gradient + damping * step);
        const double ratio = gain / expected;
        if (!(ratio > 0)) {
            damping *= growth;
            growth *= 2;
            continue;
        }
        if (!close) {
            close = trialCost <= 2 * n / 3;
        } else {
            const double little = 0.1 * std::max(trialCost, double(n));
            if (std::abs(std::trunc(gain)) <= 0.001 * n || (gain < little && turnsFar(trial, p))) {
                cost = trialCost;
                break;
            }
        }
        p = trial;
        cost = trialCost;
        linearise();
        damping *= std::max(1 - std::pow(2 * ratio - 1, 3), 0.3333);
        growth = 2;
    }
    work->parameters = p;
    work->finalResidual = std::sqrt(cost / n);
}

void kxRectifyHomographies(KxRectifyWork* work) {
    kxRectifyLevenbergMarquardt(work, kIterations, kTolerance);
    const RectifyModelSharedFocal model(work->matches.data(), static_cast<int32_t>(work->matches.size()), work->width,
                                        work->height);
    rectifyTurnViews(model, work->parameters, work->mainHomography, work->auxHomography);
    caliCentreRectification(model, work->mainHomography, work->auxHomography, work->parameters);
}

}  // namespace

int32_t kxEstimateRectifyRotation(KxRectifyWork* work, const KxPointMatch* matches, int32_t n, int32_t W, int32_t H,
                                  float* keptScore) {
    if (!work || n < 7 || W < 1 || H < 1) return 0;
    work->matches.clear();
    for (int i = 0; i < n; ++i) work->matches.push_back({matches[i].x1, matches[i].y1, matches[i].x2, matches[i].y2});
    work->width = W;
    work->height = H;
    kxRectifyHomographies(work);

    const double roll = std::abs(work->parameters[1]), focal = std::abs(work->parameters[5]);
    if (!(roll <= 0.1 && focal <= 0.4)) {
        // Text and way out are fixed, spelling included.
        std::puts("Rotatin angle is too big, maybe error!");
        return 0;
    }
    if (focal < 0.1 && roll < 0.1 && work->finalResidual < *keptScore) {
        *keptScore = static_cast<float>(work->finalResidual);
        return 2;
    }
    return 1;
}
