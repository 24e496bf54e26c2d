/*
 * Fits two homographies that bring matched points onto common rows, with one focal length for both
 * views. The outermost function removes a vertical offset and a scale from the second view's
 * points, runs the bounded least-squares fit on them, and repeats that for neighbouring scales.
 * The best scale and the offset are finally folded into the second homography, so that it applies
 * to the original points.
 */
#include "calib/optional/shared_focal.h"

#include <algorithm>
#include <cmath>

namespace {

using Matches = std::vector<SelfCalibMatch>;

// How much larger the first view shows the scene, from the heights between pairs of points; at most 1.08.
float verticalScale(const Matches& matches) {
    float sum = 0;
    int points = 0;
    for (const SelfCalibMatch& a : matches) {
        float ratios = 0;
        int pairs = 0;
        for (const SelfCalibMatch& b : matches) {
            const float in1 = std::abs(a.y1 - b.y1), in2 = std::abs(a.y2 - b.y2);
            // Heights of 15 to 31 pixels count, which also leaves out a point paired with itself.
            // The lower bound on in2 keeps the division finite.
            if (!(in1 >= 15 && in1 <= 31 && in2 >= 1e-5f)) continue;
            ratios += in1 / in2;
            ++pairs;
        }
        // Averaging per point first keeps points with many partners from outweighing the others.
        if (pairs) sum += ratios / pairs, ++points;
    }
    return std::min(points ? sum / points : 0.f, 1.08f);
}

}  // namespace

double caliLsqSolve(RectifyLsqModel& model, VecD& params, const VecD& targets, int32_t maxIterations,
                    double tolerance) {
    const double focal = params[5], focalReach = 0.1 * std::abs(focal);
    // The limits are captured by value, so they stay around the starting focal exponent while
    // params changes. A start of 0.5 may move between 0.45 and 0.55.
    model.allowed = [=](const VecD& p) {
        return !(std::abs(p[5] - focal) > focalReach) && !(p.head<5>().cwiseAbs().array() > 0.2).any();
    };
    const double error = caliLsqSolvePlain(model, params, targets, maxIterations, tolerance);
    // The model belongs to the caller, so the restriction is taken off again once the solver
    // returns.
    model.allowed = nullptr;
    return error;
}

void caliSolveSharedFocal(int32_t width, int32_t height, const SelfCalibMatch* matches, int32_t n, SharedFocalFit* fit,
                          Mat3& H1, Mat3& H2, float focal) {
    RectifyModelSharedFocal model(matches, n, width, height);
    VecD params = VecD::Zero(6), before(n);
    params[5] = rectifyFocalExponent(focal, width, height);
    model.residuals(params, before);
    // The error before is taken with all angles at zero and the given focal length. n must be at
    // least 1.
    fit->rmsBefore = static_cast<float>(std::sqrt(before.squaredNorm() / n));
    fit->rmsAfter = static_cast<float>(caliLsqSolve(model, params, VecD::Zero(n), 300, 0.1));
    rectifyTurnViews(model, params, H1, H2);
    caliCentreRectification(model, H1, H2, params);
}

// Tries scales around the measured one.
float caliFitSharedFocal(const Matches& matches, int32_t width, int32_t height, float focal, Mat3& H1, Mat3& H2) {
    const auto n = static_cast<int32_t>(matches.size());
    const auto cx = static_cast<float>(width / 2), cy = static_cast<float>(height / 2);
    float offset = 0;
    for (const SelfCalibMatch& m : matches) offset += m.y2 - m.y1;
    // Half of the mean row difference: if the second view lies 8 pixels lower on average, offset
    // is 4.
    offset *= 0.5f / n;

    Matches adjusted(matches.size());
    auto fitAt = [&](float scale, Mat3& h1, Mat3& h2) {
        for (int i = 0; i < n; ++i) {
            const SelfCalibMatch& m = matches[i];
            adjusted[i] = {m.x1, m.y1, (m.x2 - cx) * scale + cx, (m.y2 - offset - cy) * scale + cy};
        }
        SharedFocalFit fit;
        caliSolveSharedFocal(width, height, adjusted.data(), n, &fit, h1, h2, focal);
        return fit.rmsAfter;
    };
    float scale = verticalScale(matches), step = 0.01f;
    float error = fitAt(scale, H1, H2);
    // Walks in steps of 0.01 while the error does not grow. Only a failed first trial turns the
    // direction round. From 1.02, a worse 1.03 leads to 1.01; if that is better and 1.00 is worse,
    // 1.01 stays.
    for (int trial = 0; trial < 5; ++trial) {
        Mat3 h1, h2;
        const float trialError = fitAt(scale + step, h1, h2);
        // Written as a negation so that a NaN error counts as a failed trial.
        if (!(trialError <= error)) {
            if (trial > 0) break;
            step = -step;
            continue;
        }
        H1 = h1, H2 = h2;
        error = trialError;
        scale += step;
    }

    Mat3 enlarge, shift;
    enlarge << scale, 0, (1 - scale) * cx, 0, scale, (1 - scale) * cy, 0, 0, 1;
    shift << 1, 0, 0, 0, 1, -offset, 0, 0, 1;
    // Applied right to left, this repeats what fitAt did to the second view's points: first the
    // offset, then the scale about the centre.
    H2 = H2 * enlarge * shift;
    return error;
}
