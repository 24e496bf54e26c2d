// The seven-point algorithm of Hartley and Zisserman under RANSAC.
#include "kestrix/optional/fundamental_ransac.h"

#include <algorithm>
#include <cmath>

#include "kestrix/epipolar_rectify/sampler.h"

namespace {

constexpr int kIterations = 100, kFewestIterations = 7, kDraws = 100;
constexpr double kEpsilon = 2.220446049250313e-16;

// Real roots of c3 x^3 + c2 x^2 + c1 x + c0; how many.
int solveCubic(double c3, double c2, double c1, double c0, double roots[3]) {
    // With x = t - a / 3 the square term vanishes, and the sign of Q^3 - R^2 tells three real
    // roots from one. For x^3 - 6x^2 + 11x - 6, Q is 1/3 and R is 0, so the angle is pi / 2 and
    // the roots come out as 1, 3, 2.
    if (c3 != 0) {
        const double a = c2 / c3, b = c1 / c3, c = c0 / c3;
        const double Q = (a * a - 3 * b) / 9, R = (2 * a * a * a - 9 * a * b + 27 * c) / 54;
        const double left = Q * Q * Q - R * R;
        if (left >= 0) {
            const double angle = Q > 0 ? std::acos(std::clamp(R / std::sqrt(Q * Q * Q), -1.0, 1.0)) : 0;
            for (int k = 0; k < 3; ++k)
                roots[k] = -2 * std::sqrt(std::max(Q, 0.0)) * std::cos((angle + k * 2 * M_PI) / 3) - a / 3;
            return 3;
        }
        // left is below 0 here, so A is above 0 until its sign is set and Q / A never divides by
        // zero.
        double A = std::pow(std::sqrt(-left) + std::abs(R), 1.0 / 3);  // std::cbrt rounds differently on Arm and x86
        if (R > 0) A = -A;
        roots[0] = A + Q / A - a / 3;
        return 1;
    }
    if (c2 != 0) {
        const double D = c1 * c1 - 4 * c2 * c0;
        if (!(D >= 0)) return 0;
        // Both terms of q have the same sign, so no digits cancel; the second root follows from
        // the product of the roots, c0 / c2. For x^2 - 3x + 2, q is 2 and the roots are 2 and 1. D
        // == 0 returns before the division because q can then be 0.
        const double q = ((c1 < 0 ? -1 : 1) * -std::sqrt(D) - c1) / 2;
        roots[0] = q / c2;
        if (D == 0) return 1;
        roots[1] = c0 / q;
        return 2;
    }
    if (c1 == 0) return 0;
    roots[0] = -c0 / c1;
    return 1;
}

// The up to three matrices through seven matches.
std::vector<KxMatrix3> fitSeven(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1,
                                const int (&sample)[7]) {
    // Seven matches fill seven of the nine rows. The two rows of zeros make the matrix square, and
    // the solutions are read from the last two columns of v.
    Eigen::Matrix<double, 9, 9, Eigen::RowMajor> a, v;
    a.setZero();
    for (int i = 0; i < 7; ++i) {
        const cv::Point2d &p = m0[sample[i]], &q = m1[sample[i]];
        a.row(i) << q.x * p.x, q.x * p.y, q.x, q.y * p.x, q.y * p.y, q.y, p.x, p.y, 1;
    }
    double w[9];
    svdInPlace(a.data(), 9, 9, w, v.data());
    const Eigen::Matrix<double, 9, 1> f1 = v.col(7), f2 = v.col(8);
    const KxMatrix3 F1 = Eigen::Map<const KxMatrix3>(f1.data()), F2 = Eigen::Map<const KxMatrix3>(f2.data());

    // A fundamental matrix is singular: det(x * G + F2) = 0.
    const KxMatrix3 G = F1 - F2;
    auto determinant = [&](double x) { return KxMatrix3(x * G + F2).determinant(); };
    // The determinant is a cubic in x, so its values at 0, 1 and -1 together with its leading
    // coefficient det(G) fix all four coefficients.
    const double c0 = F2.determinant(), c3 = G.determinant(), plus = determinant(1), minus = determinant(-1);
    const double c2 = (plus + minus) / 2 - c0, c1 = (plus - minus) / 2 - c3;
    double roots[3];
    std::vector<KxMatrix3> models;
    const int count = solveCubic(c3, c2, c1, c0, roots);
    for (int k = 0; k < count; ++k) {
        KxMatrix3 F = roots[k] * G + F2;
        const bool scalable = std::abs(F(2, 2)) > kEpsilon;
        if (scalable) F /= F(2, 2);
        F(2, 2) = scalable;
        models.push_back(F);
    }
    return models;
}

// Squared distances of both points from the lines that the other ones give.
double lineError(const KxMatrix3& F, const cv::Point2d& p, const cv::Point2d& q) {
    const Vec3 m0(p.x, p.y, 1), m1(q.x, q.y, 1);
    const Vec3 a = F * m0, b = F.transpose() * m1;
    const double e = m1.dot(a);
    // A line without a direction makes a divisor 0. The infinity or NaN that follows fails the
    // caller's <= test, so such a match doesn't count as a follower.
    return e * e / (a[0] * a[0] + a[1] * a[1]) + e * e / (b[0] * b[0] + b[1] * b[1]);
}

}  // namespace

std::vector<uint8_t> FMatrix_RANSAC(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1,
                                    KxMatrix3* fmatrix, double threshold, double passRatio) {
    const int n = static_cast<int>(m0.size());
    std::vector<uint8_t> best(n, 0), inlier(n);
    int most = 6, iterations = kIterations;
    KxSampler sampler(n);
    for (int k = 0; k < iterations; ++k) {
        int sample[7] = {};
        if (!sampler.draw(sample, 7, kDraws)) continue;
        const std::vector<KxMatrix3> models = fitSeven(m0, m1, sample);
        for (const KxMatrix3& F : models) {
            int count = 0;
            for (int i = 0; i < n; ++i) {
                inlier[i] = lineError(F, m0[i], m1[i]) <= threshold * threshold;
                count += inlier[i];
            }
            if (count <= most) continue;
            most = count;
            best = inlier;
            *fmatrix = F;
            // Enough samples to have had a clean one among them.
            const double missed =
                std::clamp(1 - std::pow(double(count) / n, 7), 1.1920928955078125e-07, 0.9999998807907104);
            // missed is the chance that a sample contains a wrong match. With 80% followers and a
            // passRatio of 0.99 it is 1 - 0.8^7 = 0.79, and 20 rounds are enough. The clamp above
            // keeps its logarithm finite and below 0.
            const double need = std::floor(std::log(1 - passRatio) / std::log(missed) + 0.5);
            if (need < iterations) iterations = static_cast<int>(need);
        }
        if (k + 1 >= kFewestIterations && !models.empty() && most > 2 * n / 3) break;
    }
    return best;
}
