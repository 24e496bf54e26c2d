// Costs, region means, scan lines and selection against their definitions, for the plain chain and for the one that
// photographs take.
#include <gtest/gtest.h>

#include <cmath>

#include "stereo/photo_costs.h"
#include "stereo/photo_scanlines.h"
#include "stereo/regions.h"
#include "stereo/scanlines.h"
#include "stereo_fixture.h"

namespace {

using Costs = std::vector<int>;  // rows x cols x D

struct Scene {
    int rows, cols;
    DisparityRange range;
    StereoGrid grid;
    MatchFeatures features;
    SupportArms arms;
    cv::Mat_<uint8_t> gray;
    size_t cell(int y, int x) const { return (size_t(y) * cols + x) * range.D; }
};

// Random bits, arms and gray steps. reach: the longest arm.
Scene makeScene(int rows, int cols, DisparityRange range, int reach, bool fullArms) {
    std::mt19937 random(static_cast<uint32_t>(rows * cols + range.D));
    Scene s = {rows, cols, range, {}, {}, {}, cv::Mat_<uint8_t>(rows, cols)};
    s.grid = stereoBuildGridTables(2 * rows, cols, levelParams(3, range.dmin, range.D));
    s.features.origin = std::max(range.dmax(), 0);
    const int width = s.features.origin + cols + std::max(-range.dmin, 0);
    for (int i = 0; i < 3; ++i) {
        s.features.main.bits.emplace_back(rows, cols);
        s.features.second.bits.emplace_back(rows, width);
        for (uint8_t& v : s.features.main.bits[i]) v = static_cast<uint8_t>(random());
        for (uint8_t& v : s.features.second.bits[i]) v = static_cast<uint8_t>(random());
    }
    for (uint8_t& v : s.gray) v = static_cast<uint8_t>(100 + random() % 25);
    for (auto* plane : {&s.arms.left, &s.arms.right, &s.arms.up, &s.arms.down}) plane->create(rows, cols);
    auto arm = [&](int room) {
        return static_cast<uint8_t>(fullArms ? std::min(room, reach) : random() % (std::min(room, reach) + 1));
    };
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x) {
            s.arms.left(y, x) = arm(x);
            s.arms.right(y, x) = arm(cols - 1 - x);
            s.arms.up(y, x) = arm(y);
            s.arms.down(y, x) = arm(rows - 1 - y);
        }
    return s;
}

Costs plainCosts(const Scene& s) {
    Costs costs;
    for (int y = 0; y < s.rows; ++y)
        for (int x = 0; x < s.cols; ++x)
            for (int d = s.range.dmax(); d >= s.range.dmin; --d) {
                int bits = 0;
                for (int i = 0; i < 3; ++i)
                    bits += __builtin_popcount(s.features.main.bits[i](y, x) ^
                                               s.features.second.bits[i](y, x - d + s.features.origin));
                costs.push_back(bits);
            }
    return costs;
}

Costs plainRegionMeans(const Scene& s, const Costs& costs) {
    Costs means(costs.size());
    for (int y = 0; y < s.rows; ++y)
        for (int x = 0; x < s.cols; ++x) {
            Costs sums(s.range.D);
            int n = 0;
            for (int c = x - s.arms.left(y, x); c <= x + s.arms.right(y, x); ++c)
                for (int r = y - s.arms.up(y, c); r <= y + s.arms.down(y, c); ++r, ++n)
                    for (int j = 0; j < s.range.D; ++j) sums[j] += costs[s.cell(r, c) + j];
            for (int j = 0; j < s.range.D; ++j) means[s.cell(y, x) + j] = (sums[j] + n / 2) / n;
        }
    return means;
}

// Adds the path costs of one direction.
void plainPaths(const Scene& s, const Costs& costs, int dy, int dx, Costs* sums) {
    const int D = s.range.D;
    Costs path(costs.size());
    for (int i = 0; i < s.rows * s.cols; ++i) {
        const int at = dy + dx > 0 ? i : s.rows * s.cols - 1 - i, y = at / s.cols, x = at % s.cols;
        const bool first = y - dy < 0 || y - dy >= s.rows || x - dx < 0 || x - dx >= s.cols;
        const int* before = first ? nullptr : &path[s.cell(y - dy, x - dx)];
        const int least = first ? 0 : *std::min_element(before, before + D);
        const int step = first ? 0 : std::abs(s.gray(y, x) - s.gray(y - dy, x - dx));
        const int jump = step < 3 ? 12 : step < 8 ? 10 : step < 20 ? 8 : 6;
        for (int j = 0; j < D; ++j) {
            int best = first ? 0 : std::min(before[j], least + jump);
            if (!first && j > 0) best = std::min(best, before[j - 1] + 4);
            if (!first && j + 1 < D) best = std::min(best, before[j + 1] + 4);
            path[s.cell(y, x) + j] = costs[s.cell(y, x) + j] + best - least;
            (*sums)[s.cell(y, x) + j] += path[s.cell(y, x) + j];
        }
    }
}

DisparityPlanes plainSelection(const Scene& s, const Costs& sums) {
    const int D = s.range.D, dmin = s.range.dmin, dmax = s.range.dmax();
    DisparityPlanes out(s.rows, s.cols);
    for (int y = 0; y < s.rows; ++y) {
        std::vector<int> left(s.cols), right(s.cols);
        for (int x = 0; x < s.cols; ++x) {
            const int* c = &sums[s.cell(y, x)];
            const int best = static_cast<int>(std::min_element(c, c + D) - c);
            int second = 255;
            for (int j = 0; j < D; ++j)
                if (std::abs(j - best) > 1) second = std::min(second, c[j]);
            left[x] = dmax - best;
            out.raw(y, x) = static_cast<int16_t>(16 * left[x]);
            out.confidence(y, x) =
                static_cast<uint16_t>(c[best] && second ? std::min((second - c[best]) * 16384 / c[best], 16384) : 0);
            right[x] = dmin - 1;
            int lowest = 255;
            for (int d = dmax; d >= dmin; --d)
                if (x + d >= 0 && x + d < s.cols && sums[s.cell(y, x + d) + dmax - d] < lowest) {
                    lowest = sums[s.cell(y, x + d) + dmax - d];
                    right[x] = d;
                }
        }
        for (int x = 0; x < s.cols; ++x) {
            const int other = x - left[x];
            int value = 16 * left[x];
            if (other < 0 || other >= s.cols) {
                value = 16 * (dmin - 2);
            } else if (std::abs(right[other] - left[x]) > 1) {
                value = 16 * (dmin - 2);
                for (int d = dmin; d <= dmax; ++d)
                    if (x - d >= 0 && x - d < s.cols && right[x - d] == d) value = 16 * (dmin - 3);
            }
            out.checked(y, x) = static_cast<int16_t>(value);
        }
    }
    return out;
}

// The winners, moved towards the cheaper of their neighbours.
void plainRefinement(const Scene& s, const Costs& costs, cv::Mat_<int16_t>* winners) {
    const int D = s.range.D;
    for (int y = 0; D > 1 && y < s.rows; ++y)
        for (int x = 0; x < s.cols; ++x) {
            int16_t& winner = (*winners)(y, x);
            const int *c = &costs[s.cell(y, x)], best = s.range.dmax() - winner / 16;
            const int before = c[best ? best - 1 : 1], after = c[best < D - 1 ? best + 1 : D - 2];
            const int rise = std::max(before, after) - c[best];
            if (rise <= 0) continue;
            const double shift = std::clamp(std::trunc(128.0 * (after - before) / rise), -128.0, 128.0);
            winner = static_cast<int16_t>(winner + std::floor((shift + 15) / 16));
        }
}

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::countNonZero(a != b) == 0; }

TEST(StereoAggregation, EqualsTheDefinition) {
    const TaskPool pool(parallelEngineCreate(nullptr, 3));
    struct Case {
        int rows, cols, dmin, D, reach;
        bool fullArms;
    };
    for (const Case& c : {Case{7, 9, -3, 33, 33, false}, Case{21, 50, 0, 16, 5, false}, Case{19, 70, -29, 48, 9, false},
                          Case{17, 40, -60, 32, 33, false},  // the second view lies to the right only
                          Case{5, 30, -15, 128, 3, false}, Case{3, 20, -1, 3, 2, false}, Case{1, 1, 0, 1, 0, false},
                          Case{70, 75, -2, 18, 33, true}}) {  // regions whose sums need more than 16 bits
        SCOPED_TRACE(testing::Message() << c.rows << " x " << c.cols << ", D " << c.D);
        const Scene s = makeScene(c.rows, c.cols, {c.dmin, c.D}, c.reach, c.fullArms);
        const Costs costs = plainCosts(s), means = plainRegionMeans(s, costs);
        Costs sums(costs.size());
        for (const auto& direction : {cv::Point(1, 0), cv::Point(-1, 0), cv::Point(0, 1), cv::Point(0, -1)})
            plainPaths(s, means, direction.y, direction.x, &sums);
        DisparityPlanes expected = plainSelection(s, sums);
        plainRefinement(s, means, &expected.raw);

        for (ParallelEngine* engine : {static_cast<ParallelEngine*>(nullptr), pool.get()}) {
            DisparityPlanes out(c.rows, c.cols);
            auto check = [&](const char* chain) {
                EXPECT_TRUE(same(out.raw, expected.raw)) << chain;
                EXPECT_TRUE(same(out.checked, expected.checked)) << chain;
                EXPECT_TRUE(same(out.confidence, expected.confidence)) << chain;
                out = DisparityPlanes(c.rows, c.cols);
            };
            Buffer<uint8_t> volume = stereoCostVolume(engine, s.features, s.grid, s.range);
            EXPECT_TRUE(std::equal(costs.begin(), costs.end(), volume.begin()));
            stereoCrossAggregate(engine, volume, s.arms, c.D);
            EXPECT_TRUE(std::equal(means.begin(), means.end(), volume.begin()));
            const Buffer<int16_t> aggregated = stereoScanlineSums(engine, volume, s.gray, c.D, {4, 12});
            EXPECT_TRUE(std::equal(sums.begin(), sums.end(), aggregated.begin()));
            stereoSelectAggregated(engine, aggregated, s.grid, s.range, 255, &out);
            stereoRefineWinners(engine, volume, s.range, &out);
            check("plain chain");

            const stripes::Volume photo = stereoPhotoCosts(engine, s.features, s.arms, s.range);
            bool equal = true;
            for (int y = 0; y < c.rows; ++y)
                for (int x = 0; x < c.cols; ++x)
                    for (int j = 0; j < c.D; ++j)
                        equal &= photo.at(y, j % photo.N, x)[j / photo.N] == means[s.cell(y, x) + j];
            EXPECT_TRUE(equal);
            stereoScanline4(engine, photo, s.gray, s.grid, s.range, {4, 12}, &out);
            check("photograph");
        }
    }
}

// 1100 columns of regions of 67 rows: running numbers of cells pass 65536.
TEST(StereoAggregation, EvenCostsStayEven) {
    Scene s = makeScene(70, 1100, {0, 16}, 33, true);
    for (auto& plane : s.features.main.bits) plane = 255;
    for (auto& plane : s.features.second.bits) plane = 0;
    const stripes::Volume volume = stereoPhotoCosts(nullptr, s.features, s.arms, s.range);
    for (int y = 0; y < s.rows; ++y)
        for (int x = 0; x < s.cols; ++x)
            for (int j = 0; j < 16; ++j) ASSERT_EQ(volume.at(y, j % volume.N, x)[j / volume.N], 24);
}

}  // namespace
