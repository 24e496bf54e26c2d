// The row model by random samples of three matches.
#include "kestrix/epipolar_rectify/row_model.h"

#include <cmath>

#include "kestrix/epipolar_rectify/sampler.h"
#include "kestrix/matrix3.h"

namespace {

constexpr int kIterations = 100, kFewestIterations = 22, kDraws = 300;
constexpr double kTolerance = 0.5;  // pixels

// y2 = a * x1 + b * y1 + c through three matches, by their normal equations.
KxVector3f fitRows(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1, const int (&sample)[3]) {
    KxMatrix3f normal = KxMatrix3f::Zero();
    KxVector3f right = KxVector3f::Zero();
    for (const int i : sample) {
        const double position[3] = {m0[i].x, m0[i].y, 1};
        for (int r = 0; r < 3; ++r) {
            for (int c = 0; c < 3; ++c) normal(r, c) = static_cast<float>(normal(r, c) + position[r] * position[c]);
            right[r] = static_cast<float>(right[r] + position[r] * m1[i].y);
        }
    }
    KxMatrix3f inverse;
    kxMatrix3fInverse(&normal, &inverse);
    return inverse * right;
}

}  // namespace

std::vector<uint8_t> kxFindRowInliers(const std::vector<cv::Point2d>& m0, const std::vector<cv::Point2d>& m1) {
    const int n = static_cast<int>(m0.size()), target = 2 * n / 3;
    std::vector<uint8_t> best(n, 0), inlier(n);
    int most = 0;
    KxSampler sampler(n);
    for (int iteration = 0; iteration < kIterations; ++iteration) {
        int sample[3] = {};
        if (!sampler.draw(sample, 3, kDraws)) continue;
        const KxVector3f row = fitRows(m0, m1, sample);
        int count = 0;
        for (int i = 0; i < n; ++i) {
            const double miss = row[2] + (row[0] * m0[i].x + row[1] * m0[i].y) - m1[i].y;
            inlier[i] = std::abs(static_cast<float>(miss)) < kTolerance;
            count += inlier[i];
        }
        if (count > most) {
            most = count;
            best = inlier;
        }
        if (iteration + 1 >= kFewestIterations && most > target) break;
    }
    return best;
}
