// The rectification models and their solver.
#include <gtest/gtest.h>

#include <random>

#include "calib/optional/shared_focal.h"

namespace {

constexpr int kWidth = 1008, kHeight = 756, kMatches = 300;
constexpr float kFocal = 730;

VecD vec(std::initializer_list<double> values) {
    VecD v(values.size());
    std::copy(values.begin(), values.end(), v.data());
    return v;
}

// Matches that a pair turned by the shared model's five angles sees, exactly on common rows once turned back.
std::vector<SelfCalibMatch> makeMatches(const VecD& angles) {
    // The points are made in the rectified views and turned back by the transposes, which are the
    // inverses of the rotations. Applying the same angles again therefore puts both points of a
    // match on one row.
    const Mat3 back1 = caliRotFromAngles2(angles).transpose(), back2 = caliRotFromAngles3(angles).transpose();
    // The fixed seed gives each test the same matches for the same angles.
    std::mt19937 random(8);
    std::uniform_real_distribution<double> unit(0, 1);
    auto look = [](const Eigen::Vector3d& ray, float& x, float& y) {
        x = static_cast<float>(kWidth / 2.0 + kFocal * ray[0] / ray[2]);
        y = static_cast<float>(kHeight / 2.0 + kFocal * ray[1] / ray[2]);
    };
    std::vector<SelfCalibMatch> matches(kMatches);
    for (SelfCalibMatch& m : matches) {
        // The factor 0.9 keeps the points off the edges: x lies within 453.6 of the centre.
        const double x = (unit(random) - 0.5) * 0.9 * kWidth, y = (unit(random) - 0.5) * 0.9 * kHeight;
        look(back1 * Eigen::Vector3d(x, y, kFocal), m.x1, m.y1);
        // The second point has the same y and lies up to 60 pixels further left, so the views
        // differ in columns but not in rows.
        look(back2 * Eigen::Vector3d(x - 60 * unit(random), y, kFocal), m.x2, m.y2);
    }
    return matches;
}

double worstRowError(const std::vector<SelfCalibMatch>& matches, const Mat3& H1, const Mat3& H2) {
    double worst = 0;
    for (const SelfCalibMatch& m : matches) {
        // caliMapPointH overwrites the coordinates it is given, so it works on copies.
        double x1 = m.x1, y1 = m.y1, x2 = m.x2, y2 = m.y2;
        caliMapPointH(H1, x1, y1);
        caliMapPointH(H2, x2, y2);
        worst = std::max(worst, std::abs(y1 - y2));
    }
    return worst;
}

const VecD kAngles = vec({0.01, -0.006, 0.008, -0.012, 0.005});
// The models take the focal length in this form: as parameter 5, and for the two-focal model also
// as parameter 6.
const double kExponent = rectifyFocalExponent(kFocal, kWidth, kHeight);

// Compares each Jacobian column with a central difference, (r(p + h) - r(p - h)) / 2h with h =
// 1e-5. The parameters lie away from the solution, and the two-focal model gets nine different
// weights, so that a swapped column or row shows.
TEST(RectifyModels, JacobiansAreTheSlopesOfTheResiduals) {
    const std::vector<SelfCalibMatch> matches = makeMatches(kAngles);
    const RectifyModelSharedFocal shared(matches.data(), kMatches, kWidth, kHeight);
    const RectifyModelTwoFocal two(matches.data(), kMatches, kWidth, kHeight, vec({1, 2, 3, 4, 5, 6, 7, 8, 9}), kFocal,
                                   700);
    const std::pair<const RectifyLsqModel*, VecD> cases[] = {
        {&shared, vec({0.05, -0.03, 0.02, 0.06, -0.04, kExponent + 0.1})},
        {&two, vec({0.05, -0.03, 0.02, 0.06, -0.04, kExponent + 0.1, kExponent - 0.05, 1.1, 0.93})}};
    for (const auto& [model, params] : cases) {
        // The two-focal model adds one row for each of its nine parameters, which makes 309 rows.
        const int n = static_cast<int>(params.size()), rows = kMatches + (n == 9 ? 9 : 0);
        MatD jacobian(rows, n);
        model->jacobian(params, jacobian);
        for (int k = 0; k < n; ++k) {
            VecD higher = params, lower = params, above(rows), below(rows);
            higher[k] += 1e-5;
            lower[k] -= 1e-5;
            model->residuals(higher, above);
            model->residuals(lower, below);
            const VecD slope = (above - below) / 2e-5;
            // The tolerance grows with the column's largest slope, since the error of the
            // difference does too.
            EXPECT_LT((jacobian.col(k) - slope).cwiseAbs().maxCoeff(), 1e-4 * (1 + slope.cwiseAbs().maxCoeff()))
                << "parameter " << k << " of " << n;
        }
    }
}

// Parameters 0 and 3 are the turns about y, which the two models count in opposite directions.
// With those signs reversed and equal focal lengths, the first 300 residuals must agree.
TEST(RectifyModels, BothMeasureTheSameWithOppositeTurnsAboutY) {
    const std::vector<SelfCalibMatch> matches = makeMatches(kAngles);
    const RectifyModelSharedFocal shared(matches.data(), kMatches, kWidth, kHeight);
    const RectifyModelTwoFocal two(matches.data(), kMatches, kWidth, kHeight, VecD::Constant(9, 100), kFocal, kFocal);
    VecD a(kMatches), b(kMatches + 9);
    shared.residuals(vec({0.1, 0.02, -0.03, 0.04, 0.05, kExponent}), a);
    two.residuals(vec({-0.1, 0.02, -0.03, -0.04, 0.05, kExponent, kExponent, 1, 1}), b);
    EXPECT_LT((a - b.head(kMatches)).cwiseAbs().maxCoeff(), 1e-9);
    // The first added row is the weight times the parameter: 100 * -0.1 = -10.
    EXPECT_NEAR(b[kMatches], -10, 1e-12);

    // Without any turn a match misses by its difference in rows, seen from both points.
    shared.residuals(vec({0, 0, 0, 0, 0, 0.3}), a);
    // The focal parameter 0.3 has no influence here, because without a turn the focal length
    // cancels out.
    EXPECT_NEAR(a[7], (matches[7].y2 - matches[7].y1) / std::sqrt(2.0), 1e-9);
}

TEST(RectifyModels, SolvingPutsMatchesOnOneRowAndTheViewInTheMiddle) {
    const std::vector<SelfCalibMatch> matches = makeMatches(kAngles);
    // Makes sure that the matches start out misaligned, as the limits below would otherwise prove
    // nothing.
    ASSERT_GT(worstRowError(matches, Mat3::Identity(), Mat3::Identity()), 10);

    Mat3 H1[2], H2[2];
    RectifyModelTwoFocal model(matches.data(), kMatches, kWidth, kHeight, VecD::Constant(9, 1), kFocal, kFocal);
    VecD params = vec({0, 0, 0, 0, 0, kExponent, kExponent, 1, 1});
    EXPECT_LT(caliLsqSolvePlain(model, params, VecD::Zero(kMatches + 9), 300, 0.01), 0.05);
    EXPECT_GT(model.iterations, 0);
    // The turned views come first, since the centring adjusts the H1 and H2 made here.
    // caliSolveSharedFocal hands back its pair in a single call.
    rectifyTurnViews(model, params, H1[0], H2[0]);
    caliCentreRectificationTwoFocal(model, H1[0], H2[0], params);

    SharedFocalFit fit;
    caliSolveSharedFocal(kWidth, kHeight, matches.data(), kMatches, &fit, H1[1], H2[1], kFocal);
    EXPECT_GT(fit.rmsBefore, 3);
    EXPECT_LT(fit.rmsAfter, 0.1);

    for (int i = 0; i < 2; ++i) {
        EXPECT_LT(worstRowError(matches, H1[i], H2[i]), 0.2);
        double x = kWidth / 2.0, y = kHeight / 2.0;
        caliMapPointH(H1[i], x, y);
        EXPECT_NEAR(x, kWidth / 2.0, 1e-6);
        EXPECT_NEAR(y, kHeight / 2.0, 1e-6);
        x = kWidth / 2.0, y = kHeight / 2.0;
        caliMapPointH(H2[i], x, y);
        // Only x is checked for the second view. Its rows have to follow those of the first, so
        // its centre need not stay at the same height.
        EXPECT_NEAR(x, kWidth / 2.0, 1e-6);
    }
}

// r = (p0 - 3, 2 * p0 * p1 - 12), with a third parameter that changes nothing.
struct Toy : RectifyLsqModel {
    // Eigen's comma initialiser does not resize, so the solver must pass in a vector of 2 and a
    // matrix of 2 x 3.
    void residuals(const VecD& p, VecD& out) const override { out << p[0] - 3, 2 * p[0] * p[1] - 12; }
    void jacobian(const VecD& p, MatD& out) const override { out << 1, 0, 0, 2 * p[1], 2 * p[0], 0; }
};

// The solution is (3, 2), where 2 * 3 * 2 = 12. The third parameter's column is zero, so the
// solver has to drop it and leave its 5 alone.
TEST(RectifySolver, StopsWhereItShould) {
    Toy model;
    VecD p = vec({1, 1, 5});
    EXPECT_LT(caliLsqSolvePlain(model, p, VecD::Zero(2), 100, 1e-6), 1e-6);
    EXPECT_NEAR(p[0], 3, 1e-5);
    EXPECT_NEAR(p[1], 2, 1e-5);
    EXPECT_EQ(p[2], 5);
    EXPECT_EQ(model.droppedParams, std::vector<uint32_t>{2});

    const VecD start = vec({1, 1, 5});
    p = start;
    // With no iterations the result is the root mean square at the start: the residuals are -2 and
    // -10, and (4 + 100) / 2 = 52.
    EXPECT_NEAR(caliLsqSolvePlain(model, p, VecD::Zero(2), 0, 0.1), std::sqrt(52.0), 1e-12);
    EXPECT_EQ(p, start);
    // The last argument is the error that is good enough. The start has 7.21, already below 8, so
    // no step is taken.
    EXPECT_NEAR(caliLsqSolvePlain(model, p, VecD::Zero(2), 100, 8), std::sqrt(52.0), 1e-12);
    EXPECT_EQ(p, start);
    EXPECT_EQ(model.iterations, 0);
    p[0] = NAN;
    EXPECT_TRUE(std::isnan(caliLsqSolvePlain(model, p, VecD::Zero(2), 100, 0.1)));
}

TEST(RectifySolver, SharedFocalStaysWithinItsLimits) {
    const std::vector<SelfCalibMatch> matches = makeMatches(vec({0, 0, 0.4, 0, 0.3}));  // more than it may turn
    RectifyModelSharedFocal model(matches.data(), kMatches, kWidth, kHeight);
    VecD params = vec({0, 0, 0, 0, 0, kExponent});
    // Unlike caliLsqSolvePlain above, this call is expected to hold each angle within 0.2 and the
    // focal parameter within a tenth of its start.
    caliLsqSolve(model, params, VecD::Zero(kMatches), 300, 0.1);
    EXPECT_LE(params.head(5).cwiseAbs().maxCoeff(), 0.2);
    // Shows that the solver did move, as parameters left at zero would keep to the limits too.
    EXPECT_GT(params.head(5).cwiseAbs().maxCoeff(), 0.05);
    EXPECT_NEAR(params[5], kExponent, 0.1 * std::abs(kExponent));
}

}  // namespace
