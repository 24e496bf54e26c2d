// Support arms against their definition.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "core/support_arms.h"

namespace {

// Compares the four arms grown around each pixel with a plain walk that applies the rule step by
// step. The walk goes outward until the image ends, the length is used up, a neighbouring pair
// differs too much, or a pixel strays too far from the starting one. Random images cover all
// directions with and without worker threads, and short rows then pin each limit at the exact
// value where it takes effect.
constexpr SupportArmRule kRule = {20, 20, 8, 17, 34};

int distance(const cv::Mat_<uint8_t> c[3], cv::Point a, cv::Point b) {
    int most = 0;
    for (int i = 0; i < 3; ++i) most = std::max(most, std::abs(c[i](a) - c[i](b)));
    return most;
}

int plainArm(const cv::Mat_<uint8_t> c[3], cv::Point p, cv::Point step, const SupportArmRule& rule) {
    const cv::Rect image(0, 0, c[0].cols, c[0].rows);
    int n = 0;
    // n counts accepted pixels without the starting one, so a length of 34 allows an arm of at
    // most 33.
    for (cv::Point q = p + step; n < rule.length - 1 && image.contains(q); q += step, ++n) {
        // The pixel under test is number n + 1, so with a near length of 17 the stricter far limit
        // begins at the 18th.
        const int limit = n + 1 <= rule.nearLength ? rule.near : rule.far;
        if (distance(c, q, q - step) >= rule.edge || distance(c, q, p) >= limit) break;
    }
    return n;
}

TEST(SupportArms, EqualTheDefinition) {
    std::mt19937 random(1);
    const TaskPool pool(parallelEngineCreate(nullptr, 3));
    struct Case {
        int rows, cols, contrast;
        SupportArmRule rule;
    };
    // In the last case the limit of 256 cannot be reached by bytes, and the length of 128 allows
    // arms of up to 127.
    for (const Case& c : {Case{50, 101, 12, kRule}, Case{10, 33, 30, kRule}, Case{1, 70, 9, kRule},
                          Case{70, 1, 9, kRule}, Case{40, 200, 16, {256, 13, 13, 127, 128}}}) {
        cv::Mat_<uint8_t> channels[3];
        for (auto& channel : channels) {
            channel.create(c.rows, c.cols);
            for (uint8_t& v : channel) v = static_cast<uint8_t>(100 + random() % c.contrast);
        }
        for (ParallelEngine* engine : {static_cast<ParallelEngine*>(nullptr), pool.get()}) {
            SupportArms arms = growSupportArms(engine, channels, c.rule);
            for (int y = 0; y < c.rows; ++y)
                for (int x = 0; x < c.cols; ++x) {
                    const cv::Point p(x, y);
                    ASSERT_EQ(arms.left(p), plainArm(channels, p, {-1, 0}, c.rule)) << p;
                    ASSERT_EQ(arms.right(p), plainArm(channels, p, {1, 0}, c.rule)) << p;
                    ASSERT_EQ(arms.up(p), plainArm(channels, p, {0, -1}, c.rule)) << p;
                    ASSERT_EQ(arms.down(p), plainArm(channels, p, {0, 1}, c.rule)) << p;
                }
        }
    }
}

// The right arm of the first pixel of a gray row.
TEST(SupportArms, StopAtTheirLimits) {
    struct Case {
        const char* what;
        std::vector<uint8_t> row;
        int arm;
    };
    std::vector<uint8_t> even(60, 100), ramp(60), nearLimit(60, 100), farPasses(60, 100), farStops(60, 100);
    for (int i = 0; i < 60; ++i) ramp[i] = static_cast<uint8_t>(i);
    // Two steps of 10 stay below the edge limit of 20, but the 120 at index 5 is 20 away from the
    // start, so the arm ends at 4.
    for (int i = 1; i < 5; ++i) nearLimit[i] = 110;
    nearLimit[5] = 120;
    farPasses[20] = 107;
    farStops[20] = 108;
    // The ramp stops at 17 because the 18th pixel differs by 18 and the far limit is 8. In the
    // edge row the last step is 20, although that pixel is only 10 from the first.
    for (const Case& c :
         {Case{"even", even, 33}, Case{"ramp", ramp, 17}, Case{"edge", {100, 100, 90, 110}, 2},
          Case{"near limit", nearLimit, 4}, Case{"far, below", farPasses, 33}, Case{"far limit", farStops, 19}}) {
        // The matrix only refers to the bytes of the vector, which must outlive it. The cast is
        // needed because the constructor takes a writable pointer.
        const cv::Mat_<uint8_t> row(1, static_cast<int>(c.row.size()), const_cast<uint8_t*>(c.row.data()));
        const cv::Mat_<uint8_t> channels[3] = {row, row, row};
        EXPECT_EQ(growSupportArms(nullptr, channels, kRule).right(0, 0), c.arm) << c.what;
    }
}

}  // namespace
