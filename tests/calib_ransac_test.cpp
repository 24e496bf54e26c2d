// The search for the matches that fit one pair of cameras.
#include "calib/fundamental_matrix.h"

#include <gtest/gtest.h>

#include <Eigen/LU>
#include <random>

namespace {

constexpr float kPixel = 1 / 873.f;  // of a 1008 x 756 view in the search's coordinates, about 1 in size

// What two cameras see, the second one turned a little and shifted by 10 to the side; the first `wrong` matches are
// off by `miss` in y.
std::vector<SelfCalibMatch> makeMatches(int count, int wrong, float miss) {
    const Mat3 turn = rodrigues({0.004, -0.01, 0.012});
    std::mt19937 random(4);
    std::uniform_real_distribution<double> side(-0.5, 0.5), depth(300, 3000);
    std::vector<SelfCalibMatch> matches;
    for (int i = 0; i < count; ++i) {
        const double z = depth(random), f = 0.84;
        const Vec3 p{side(random) * z / f, side(random) * z / f, z}, q = turn * p - Vec3(10, 0, 0);
        matches.push_back({float(f * p[0] / z), float(f * p[1] / z), float(f * q[0] / q[2]), float(f * q[1] / q[2])});
        if (i < wrong) matches.back().y2 += i % 2 ? miss : -miss;
    }
    return matches;
}

TEST(Ransac, FindsExactlyTheGoodMatches) {
    const std::vector<SelfCalibMatch> matches = makeMatches(140, 40, 20 * kPixel);
    std::vector<int32_t> good(100);
    for (int i = 0; i < 100; ++i) good[i] = 40 + i;
    for (uint32_t workers : {0, 1, 3}) {
        const TaskPool pool(workers ? parallelEngineCreate(nullptr, workers) : nullptr);
        std::vector<int32_t> inliers(140);
        int32_t count = 0;
        MatF f;
        ASSERT_EQ(
            caliFindFundamentalRansac(matches.data(), 140, 300, inliers.data(), &count, f, 1.5f * kPixel, pool.get()),
            0u);
        inliers.resize(count);
        EXPECT_EQ(inliers, good);
        EXPECT_NEAR(f.determinant(), 0, 1e-6);
        static const MatF first = f;
        EXPECT_EQ(f, first);
    }
}

TEST(Ransac, NeedsNineMatches) {
    const std::vector<SelfCalibMatch> matches = makeMatches(9, 0, 0);
    int32_t inliers[9], count = 77;
    MatF f;
    EXPECT_EQ(caliFindFundamentalRansac(matches.data(), 8, 300, inliers, &count, f, 1.5f * kPixel), 2u);
    EXPECT_EQ(count, 77);
    EXPECT_EQ(caliFindFundamentalRansac(matches.data(), 9, 300, inliers, &count, f, 1.5f * kPixel), 0u);
    EXPECT_EQ(count, 9);
    const std::vector<SelfCalibMatch> nowhere(20, {NAN, 0, 0, 0});
    int32_t none[20];
    EXPECT_EQ(caliFindFundamentalRansac(nowhere.data(), 20, 300, none, &count, f, 1.5f * kPixel), 0u);
    EXPECT_EQ(count, 0);
}

}  // namespace
