// RANSAC with samples drawn from a fixed table of random numbers.
#include "calib/fundamental_matrix.h"

#include <Eigen/LU>
#include <Eigen/QR>
#include <Eigen/SVD>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <random>

#include "platform/status.h"

namespace {

constexpr int kSample = 8;

// Whoever changes these numbers changes results: the generator and its seed are fixed by the C++ standard.
const std::array<uint32_t, kRansacMaxIterations * kSample>& sampleTable() {
    static const auto table = [] {
        std::array<uint32_t, kRansacMaxIterations * kSample> numbers;
        std::mt19937 generator;
        for (uint32_t& number : numbers) number = static_cast<uint32_t>(generator());
        return numbers;
    }();
    return table;
}

// Eight different indices below n, rising.
void drawSample(int iteration, int n, int32_t chosen[kSample]) {
    const uint32_t* random = &sampleTable()[static_cast<size_t>(iteration) * kSample];
    for (int j = 0; j < kSample; ++j) {
        // The v-th of the indices that are still free.
        auto v = static_cast<int32_t>((random[j] >> 3) % static_cast<uint32_t>(n - j));
        int at = 0;
        for (; at < j && v >= chosen[at]; ++at) ++v;
        std::copy_backward(chosen + at, chosen + j, chosen + j + 1);
        chosen[at] = v;
    }
}

// The matches as separate rows of numbers, for vector code.
struct MatchColumns {
    std::vector<float> x1, y1, x2, y2;
    MatchColumns(const SelfCalibMatch* matches, int n) : x1(n), y1(n), x2(n), y2(n) {
        for (int i = 0; i < n; ++i) {
            x1[i] = matches[i].x1, y1[i] = matches[i].y1;
            x2[i] = matches[i].x2, y2[i] = matches[i].y2;
        }
    }
};

// Calls use(i, inlier) for every match.
template <class Use>
void judge(const MatchColumns& m, const MatF& f, float threshold2, Use&& use) {
    const float f0 = f(0, 0), f1 = f(0, 1), f2 = f(0, 2), f3 = f(1, 0), f4 = f(1, 1), f5 = f(1, 2);
    const float f6 = f(2, 0), f7 = f(2, 1), f8 = f(2, 2);
    const float *x1 = m.x1.data(), *y1 = m.y1.data(), *x2 = m.x2.data(), *y2 = m.y2.data();
    const int n = static_cast<int>(m.x1.size());
    for (int i = 0; i < n; ++i) {
        const float a = f0 * x1[i] + f1 * y1[i] + f2;
        const float b = f3 * x1[i] + f4 * y1[i] + f5;
        const float c = f6 * x1[i] + f7 * y1[i] + f8;
        const float d = a * x2[i] + b * y2[i] + c;
        use(i, d * d / (a * a + b * b) < threshold2);
    }
}

}  // namespace

void caliFitFundamental8(const SelfCalibMatch* matches, const int32_t sample[kSample], MatF& F) {
    // Transposed: a column for each match. What is orthogonal to all eight columns solves the system, and that is
    // the last column of Q.
    Eigen::Matrix<double, 9, kSample> a;
    for (int s = 0; s < kSample; ++s) {
        const SelfCalibMatch& m = matches[sample[s]];
        a.col(s) << m.x2 * m.x1, m.x2 * m.y1, m.x2, m.y2 * m.x1, m.y2 * m.y1, m.y2, m.x1, m.y1, 1.f;
    }
    const Eigen::HouseholderQR<Eigen::Matrix<double, 9, kSample>> qr(a);
    Eigen::Matrix<double, 9, 1> f = Eigen::Matrix<double, 9, 1>::Unit(8);
    f.applyOnTheLeft(qr.householderQ());
    const Eigen::Matrix3d full = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(f.data());
    if (!full.allFinite()) {
        F.setConstant(std::numeric_limits<float>::quiet_NaN());
        return;
    }
    // A fundamental matrix has rank 2: take the smallest singular value out.
    const Eigen::JacobiSVD<Eigen::Matrix3d> svd(full, Eigen::ComputeFullV);
    const Eigen::Vector3d weakest = svd.matrixV().col(2);
    F = (full - (full * weakest) * weakest.transpose()).cast<float>();
}

uint32_t caliFindFundamentalRansac(const SelfCalibMatch* matches, int32_t n, int32_t iterations, int32_t* inlierIdx,
                                   int32_t* inlierCount, MatF& F, float threshold, ParallelEngine* pool) {
    if (n < kSample + 1 || iterations > kRansacMaxIterations) return QVX_BAD_ARGUMENT;
    return guarded([&] {
        const MatchColumns columns(matches, n);
        const float threshold2 = threshold * threshold;
        struct Best {
            int count = 0;
            MatF model;
        };
        // Each band keeps its first best model, so the first band with the highest count has the overall one.
        std::vector<Best> best(freeBands(pool, iterations));
        runBands(pool, static_cast<int>(best.size()), iterations, 1, [&](int band, int first, int end) {
            for (int it = first; it < end; ++it) {
                int32_t sample[kSample];
                drawSample(it, n, sample);
                MatF model;
                caliFitFundamental8(matches, sample, model);
                int count = 0;
                judge(columns, model, threshold2, [&](int, bool inlier) { count += inlier; });
                if (count > best[band].count) best[band] = {count, model};
            }
        });
        const Best& winner =
            *std::max_element(best.begin(), best.end(), [](const Best& a, const Best& b) { return a.count < b.count; });
        *inlierCount = winner.count;
        if (winner.count == 0) return uint32_t{QVX_OK};
        F = winner.model;
        judge(columns, winner.model, threshold2, [&](int i, bool inlier) {
            if (inlier) *inlierIdx++ = i;
        });
        return uint32_t{QVX_OK};
    });
}

std::vector<int32_t> findMatchesOnRows(const std::vector<SelfCalibMatch>& matches, float threshold) {
    const auto n = static_cast<int32_t>(matches.size());
    const MatchColumns m(matches.data(), n);
    auto onRow = [&](const Eigen::Vector3f& model, int i) {
        return std::abs(model[0] * m.x1[i] + model[1] * m.y1[i] + model[2] - m.y2[i]) < threshold;
    };
    int most = 0;
    Eigen::Vector3f best(0, 1, 0);  // level
    // Of each sample of eight, eight threes: where one match in eight is right, a clean one is still likely to be met.
    for (int trial = 0; trial < kRansacMaxIterations * kSample; ++trial) {
        int32_t sample[kSample];
        drawSample(trial / kSample, n, sample);
        Eigen::Matrix3d points;
        Eigen::Vector3d rows;
        for (int k = 0; k < 3; ++k) {
            const SelfCalibMatch& match = matches[sample[(trial + 3 * k) % kSample]];
            points.row(k) << match.x1, match.y1, 1;
            rows[k] = match.y2;
        }
        const Eigen::Vector3f model = (points.inverse() * rows).cast<float>();  // not finite for three in a line
        int count = 0;
        for (int i = 0; i < n; ++i) count += onRow(model, i);
        if (count > most) most = count, best = model;
    }
    std::vector<int32_t> found;
    for (int i = 0; i < n; ++i)
        if (onRow(best, i)) found.push_back(i);
    return found;
}
