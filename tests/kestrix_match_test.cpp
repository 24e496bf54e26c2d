// The matcher's stages against plain models of their definitions, and whole depth jobs.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <opencv2/core.hpp>

#include "kestrix/depth_map_estimator/census.h"
#include "kestrix/depth_map_estimator/cross_aggregation.h"
#include "kestrix/depth_map_estimator/depth_worker.h"
#include "kestrix/depth_map_estimator/network_depth.h"
#include "kestrix/depth_map_estimator/semi_global.h"
#include "kestrix/estimator.h"
#include "kestrix/optional/semi_global_two_pass.h"
#include "kestrix/remap_frame.h"
#include "kestrix_job.h"
#include "nets/net_runner.h"

namespace {

// Checks the matcher's stages on seeded random input against slow, direct computations: census
// codes, matching costs, means over regions, the four path passes and the choice of a disparity.
// TwoPlanes then runs whole jobs on a made-up pair of views and reads the levels from jobMap,
// where a larger disparity gives a lower level. RedPerson brings in a small network that finds a
// red figure instead. Tests with faces call kxPrepareJobFaces before they look at ctx.job or start
// the worker, since it decides which faces the job gets.
TEST(KestrixCensus, CodesSayWhichNeighboursReachTheMean) {
    // With a border of 3 pixels, 7 x 7 leaves a single pixel with a code and 6 x 9 none.
    for (const auto& [width, height] : {std::pair(41, 12), {7, 7}, {6, 9}, {540, 8}}) {
        const auto plane = randomValues<uint8_t>(size_t(width) * height, 256);
        // Starts at 99, so that a border pixel the transform leaves unwritten isn't taken for a 0.
        std::vector<uint32_t> codes(plane.size(), 99);
        KxDepthContext ctx;
        setUpJob(&ctx, width, height, 0, 16);
        kxCensusTransform(nullptr, plane.data(), width, height, 5, 5, ctx.mainOffsets, codes.data());
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                uint32_t expected = 0;
                // The window reaches only 2 pixels out, but the border without codes is 3 wide.
                if (x >= 3 && y >= 3 && x < width - 3 && y < height - 3) {
                    const uint8_t* centre = &plane[size_t(y) * width + x];
                    int sum = 0;
                    for (int o : ctx.mainOffsets) sum += centre[o];
                    // The first offset ends up in bit 24, the last in bit 0. The mean is rounded
                    // down and a value equal to it counts as reaching it, so a flat window gives
                    // 25 ones.
                    for (int o : ctx.mainOffsets) expected = expected << 1 | (centre[o] >= sum / 25);
                }
                ASSERT_EQ(codes[size_t(y) * width + x], expected) << x << ", " << y << " of " << width;
            }
    }
}

// Random codes, so that a candidate read from a wrong place shows.
TEST(KestrixCensus, CostsCountDifferingBitsOnThreeLines) {
    const int width = 46, height = 38;
    auto codes = [&](uint32_t seed) {
        auto c = randomValues<uint32_t>(width * height, 1 << 25, seed);
        // The border is 0, as the transform leaves it; the costs may count on that.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (x < 3 || y < 3 || x >= width - 3 || y >= height - 3) c[y * width + x] = 0;
        return c;
    };
    const auto main = codes(1), aux = codes(2);
    for (int orientation : {0, 1})
        for (const auto& [dmin, D] : {std::pair(-9, 48), {0, 16}, {-70, 64}, {5, 32}}) {
            KxDepthContext ctx;
            setUpJob(&ctx, width, height, dmin, D);
            ctx.job.quarterTurns = orientation;
            const int gridWidth = width / 2, gridHeight = height / 2;
            // The job covers the rows from 1 to gridHeight - 2. The 7 has to survive in the first
            // and the last row, which shows that a job stays within its share.
            std::vector<uint8_t> costs(size_t(gridWidth) * gridHeight * D, 7);
            const KxCostJob job = {&ctx, main.data(), aux.data(), costs.data(), 1, gridHeight - 1, 0};
            kxCensusMatchingCost(&job);
            // Row -1 is asked for when gy is 0. The largest row is 36 + 1 = 37, still inside a
            // height of 38, so there is no check for it.
            auto at = [&](int x, int y) { return x < 0 || x >= width || y < 0 ? 0 : aux[y * width + x]; };
            for (int gy = 0; gy < gridHeight; ++gy)
                for (int gx = 0; gx < gridWidth; ++gx)
                    for (int k = 0; k < D; ++k) {
                        // Costs run from the largest disparity down: for dmin = -9 and D = 48, k =
                        // 0 stands for 38 and k = 47 for -9.
                        const int x = 2 * gx, y = 2 * gy, d = dmin + D - 1 - k;
                        // A candidate beyond the view is replaced by the outermost one that has a
                        // code: x = 0 with d = 38 would be column -38 and becomes 3. Only the
                        // coordinate along the search is clamped.
                        const int column = std::clamp(x - d, 3, width - 4), row = std::clamp(y - d, 3, height - 4);
                        int apart[3], expected = 7;
                        for (int i = -1; i <= 1; ++i) {
                            // Three candidates side by side, across the direction of the search,
                            // are held against the same code of the main view.
                            const uint32_t code = orientation == 0 ? at(column, y + i) : at(x + i, row);
                            apart[i + 1] = __builtin_popcount(main[y * width + x] ^ code);
                        }
                        // The best of the three lines counts four times in all: 4, 10 and 12
                        // differing bits give 26 + 12 = 38. The most is 75 + 75 = 150, which fits
                        // a byte.
                        if (gy > 0 && gy < gridHeight - 1)
                            expected = apart[0] + apart[1] + apart[2] + 3 * *std::min_element(apart, apart + 3);
                        ASSERT_EQ(costs[(size_t(gy) * gridWidth + gx) * D + k], expected)
                            << gx << ", " << gy << " d " << d << " orientation " << orientation;
                    }
        }
}

// The model adds up a region the slow way: up and down from the cell along its own vertical arms,
// and in each row reached as far as that row's horizontal arms go. The aggregation has to come to
// the same rounded mean.
TEST(KestrixAggregation, CostsBecomeMeansOfTheirRegions) {
    // Colours that change every few blocks give arms of all lengths, one colour the longest ones.
    for (const auto& [width, height, D, levels] : {std::tuple(37, 29, 16, 40), {270, 140, 16, 1}, {9, 5, 64, 256}}) {
        KxDepthContext ctx;
        // The context is twice as large as the grid, since a block stands for 2 x 2 pixels of the
        // job.
        setUpJob(&ctx, 2 * width, 2 * height, 0, D);
        const size_t blocks = size_t(width) * height;
        const auto colour = randomValues<uint8_t>(blocks * 3, levels);
        const auto raw = randomValues<uint8_t>(blocks * D, 151);
        // Aggregation works in place, so the model needs the untouched costs in raw.
        auto costs = raw;
        kxCrossAggregate(&ctx, costs.data(), colour.data(), 256);

        // Counts the steps to the last cell that still belongs to the region. Colours are compared
        // with the starting cell, not with the one before, so a slow gradient ends an arm as well.
        // An arm ends at 127 cells, at the edge, or before a cell where one channel differs by
        // more than 12.
        auto arm = [&](int x, int y, int dx, int dy) {
            int n = 0;
            for (; n < 127; ++n) {
                const int u = x + (n + 1) * dx, v = y + (n + 1) * dy;
                if (u < 0 || v < 0 || u >= width || v >= height) break;
                const uint8_t *p = &colour[(size_t(y) * width + x) * 3], *q = &colour[(size_t(v) * width + u) * 3];
                if (std::max({std::abs(p[0] - q[0]), std::abs(p[1] - q[1]), std::abs(p[2] - q[2])}) > 12) break;
            }
            return n;
        };
        // Summing up whole regions is slow, so only some cells are looked at, with one disparity
        // for each: on 270 x 140, every tenth column of every fifth row.
        for (int y = 0; y < height; y += 1 + height / 30)
            for (int x = 0; x < width; x += 1 + width / 30) {
                uint32_t sum = 0, count = 0;
                const int k = (x + y) % D;
                for (int v = y - arm(x, y, 0, -1), end = y + arm(x, y, 0, 1); v <= end; ++v)
                    for (int u = x - arm(x, v, -1, 0), last = x + arm(x, v, 1, 0); u <= last; ++u, ++count)
                        sum += raw[(size_t(v) * width + u) * D + k];
                // Division by a rounded 16 bit reciprocal, which isn't the same as sum / count:
                // for 3 cells the scale is 21845, and a sum of 9 gives 196605 >> 16 = 2, not 3.
                const auto scale = uint32_t(65536.0 / count + 0.5);
                ASSERT_EQ(costs[(size_t(y) * width + x) * D + k], sum * scale >> 16) << x << ", " << y << " k " << k;
            }
    }
}

// Each pass as the way it goes, cell by cell.
std::vector<std::pair<int, int>> wayOf(int pass, int width, int height) {
    std::vector<std::pair<int, int>> way;
    const bool rows = pass % 2 == 0;
    // Lines go in pairs, there and back, so an odd last one is left out: of 9 rows 8 are walked,
    // of a single row none, and the way is empty.
    const int lines = (rows ? height : width) & ~1, length = rows ? width : height;
    for (int i = 0; i < lines; ++i)
        for (int j = 0; j < length; ++j) {
            // Every other line runs backwards, so that a step always leads to a neighbour: after
            // (11, 0) of a 12 wide row comes (11, 1). Passes 0 and 1 begin at the first row or
            // column, 2 and 3 at the last one that is walked.
            const int line = pass < 2 ? i : lines - 1 - i, at = i % 2 ? length - 1 - j : j;
            way.push_back(rows ? std::pair(at, line) : std::pair(line, at));
        }
    return way;
}

// Rebuilds each pass with single path steps along wayOf, then checks that kxSgmMatch picks from
// the sum of the four passes.
TEST(KestrixSemiGlobal, PathsAndSelectionFollowTheirDefinition) {
    for (const auto& [width, height, D] :
         {std::tuple(12, 9, 64), {9, 12, 48}, {7, 7, 32}, {1, 6, 16}, {6, 1, 16}, {20, 14, 64}}) {
        const size_t blocks = size_t(width) * height;
        const auto costs = randomValues<uint8_t>(blocks * D, 151);
        auto guide = randomValues<uint8_t>(blocks, 256);
        std::vector<uint8_t> horizontal(blocks), vertical(blocks), paths[4];
        kxGradientPlanes(guide.data(), horizontal.data(), vertical.data(), width, height);
        void (*const passes[])(const KxSgmPassJob*) = {kxSgmPass0, kxSgmPass1, kxSgmPass2, kxSgmPass3};
        for (int pass = 0; pass < 4; ++pass) {
            // The first cell of the way, and cells of an odd last line, keep their plain costs.
            std::vector<uint8_t> expected = costs;
            paths[pass].resize(blocks * D);
            const auto way = wayOf(pass, width, height);
            for (size_t i = 1; i < way.size(); ++i) {
                const size_t from = way[i - 1].second * width + way[i - 1].first;
                const size_t to = way[i].second * width + way[i].first;
                // The price of a jump falls from 100 to 10 as the guide changes more: a change of
                // 30 makes it 70, one of 200 still 10. Depth may so break more easily where the
                // picture has an edge.
                const int change = std::abs(guide[from] - guide[to]);
                kxSgmPathStep(&expected[from * D], &costs[to * D], &expected[to * D], D, 20,
                              100 - std::min(change, 90));
            }
            const KxSgmPassJob job = {
                costs.data(), paths[pass].data(), horizontal.data(), vertical.data(), width, height, D};
            passes[pass](&job);
            ASSERT_EQ(paths[pass], expected) << "pass " << pass << " of " << width << " x " << height;
        }

        std::vector<uint8_t> disparity(blocks), confidence(blocks);
        kxSgmMatch(nullptr, costs.data(), width, height, D, guide.data(), disparity.data(), confidence.data());
        for (size_t i = 0; i < blocks; ++i) {
            std::vector<int> sums(D);
            for (int k = 0; k < D; ++k)
                for (const auto& path : paths) sums[k] += path[i * D + k];
            const auto best = std::min_element(sums.begin(), sums.end());
            // The index is turned round, because costs start with the largest disparity: with D =
            // 64, k = 10 gives 53. Among equal sums the first wins, which is the larger disparity.
            EXPECT_EQ(disparity[i], D - 1 - (best - sums.begin()));
            const int least = *best;
            // This puts the second smallest sum at index 1. It also moves what best points to, so
            // the smallest one had to be copied before.
            std::nth_element(sums.begin(), sums.begin() + 1, sums.end());
            const float lead = float(sums[1] - least) / (float(least) + 0.0001f);
            // Confidence is how far the second sum lies above the smallest, full from 80 percent
            // on: 120 against 100 is 0.2 and gives 63. Two equal smallest sums give 0. The 0.0001
            // keeps a sum of 0 from being divided by.
            EXPECT_NEAR(confidence[i], lead > 0.8f ? 255 : int(lead * 255 / 0.8f), 1);
        }
    }
}

// Beginning from the zeros at 0 and 4, staying costs only the 5, a step to the neighbour 20 more
// and a jump 100 more. Index 2 is two away from both zeros, so the jump, 105, beats going through
// a neighbour at 240.
TEST(KestrixSemiGlobal, PathStepTakesTheCheapestWay) {
    std::vector<uint8_t> previous(16, 240), costs(16, 5), next(16);
    previous[0] = previous[4] = 0;
    kxSgmPathStep(previous.data(), costs.data(), next.data(), 16, 20, 100);
    EXPECT_EQ(std::vector<uint8_t>(next.begin(), next.begin() + 6), (std::vector<uint8_t>{5, 25, 105, 25, 5, 25}));
}

// A background at one shift and a square in front of it at another one.
struct TwoPlanes : testing::Test {
    static constexpr int kWidth = 320, kHeight = 240, kLeft = 110, kTop = 70, kSide = 100;
    KxDepthContext ctx;

    void SetUp() override {
        // The range runs from -9 to 38 and holds both shifts, 4 and 20.
        setUpJob(&ctx, kWidth, kHeight, -9, 48);
        const auto back = blocks(1), front = blocks(2);
        auto inSquare = [](int x, int y) { return x >= kLeft && x < kLeft + kSide && y >= kTop && y < kTop + kSide; };
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int at = y * kWidth + x;
                ctx.mainJobPlane[at] = inSquare(x, y) ? front(x, y) : back(x, y);
                // What the main view has at x lies at x - 20 here inside the square and at x - 4
                // in the background. These are the disparities 20 and 4, as a candidate is read at
                // x - d.
                ctx.auxJobPlane[at] = inSquare(x + 20, y) ? front(x + 20, y) : back(x + 4, y);
                std::fill_n(&ctx.mainWorkColourPixels[at * 3], 3, ctx.mainJobPlane[at]);
            }
    }
    // Texture of 4 x 4 pixel cells with values from 40 to 199; another seed gives an unrelated
    // one. The 100 x 100 cells reach 400 pixels, enough for x + 4 at the right edge. The values
    // are kept inside the returned function, which outlives this call.
    static std::function<uint8_t(int, int)> blocks(uint32_t seed) {
        return [values = randomValues<uint8_t>(100 * 100, 160, seed)](int x, int y) {
            return uint8_t(40 + values[y / 4 * 100 + x / 4]);
        };
    }
    // The smallest and the largest value well inside the square, or in the background right of it.
    std::pair<int, int> range(bool square) const {
        // Both patches are 50 x 50 pixels and keep away from the square's edges: columns 135 to
        // 184 inside it, 240 to 289 beside it.
        const int left = square ? kLeft + 25 : kLeft + kSide + 30;
        std::pair<int, int> r = {255, 0};
        for (int y = kTop + 25; y < kTop + kSide - 25; ++y)
            for (int x = left; x < left + 50; ++x) {
                const int v = ctx.jobMap[y * kWidth + x];
                r = {std::min(r.first, v), std::max(r.second, v)};
            }
        return r;
    }
    void expectBothDepths() {
        // Disparity 4 lands around 186 and 20 around 108, so what is nearer is darker.
        EXPECT_GE(range(false).first, 184);
        EXPECT_LE(range(false).second, 187);
        EXPECT_GE(range(true).first, 107);
        EXPECT_LE(range(true).second, 109);
    }
    void run() {
        // Cleared first, so that the 1 can only come from this run. The worker has to report the
        // end of a job also when it leaves the map as it was.
        ctx.jobFinished = 0;
        kxDepthWorker(&ctx);
        EXPECT_EQ(ctx.jobFinished, 1u);
    }
};

TEST_F(TwoPlanes, GetTheirDepths) {
    run();
    expectBothDepths();
}

TEST_F(TwoPlanes, GetTheirDepthsWhenTheViewsAreTurned) {
    // Swaps rows and columns, so that the shift between the views goes along y. It needs a copy to
    // read from, as the plane is overwritten while it goes.
    auto turn = [](std::vector<uint8_t>& plane, int bytes) {
        const std::vector<uint8_t> from = plane;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                std::copy_n(&from[(y * kWidth + x) * bytes], bytes, &plane[(x * kHeight + y) * bytes]);
    };
    KxDepthContext turned;
    setUpJob(&turned, kHeight, kWidth, -9, 48);
    turned.mainJobPlane = ctx.mainJobPlane;
    turned.auxJobPlane = ctx.auxJobPlane;
    // Copied into the buffer that is already there, because mainWorkColour holds its address.
    std::copy(ctx.mainWorkColourPixels.begin(), ctx.mainWorkColourPixels.end(), turned.mainWorkColourPixels.begin());
    turn(turned.mainJobPlane, 1);
    turn(turned.auxJobPlane, 1);
    turn(turned.mainWorkColourPixels, 3);
    turned.job.quarterTurns = 3;
    kxDepthWorker(&turned);
    // Swapped back into ctx, where expectBothDepths looks.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) ctx.jobMap[y * kWidth + x] = turned.jobMap[x * kHeight + y];
    expectBothDepths();
}

// As where the cameras are turned against each other: matches beyond the second view's end are wrong.
TEST_F(TwoPlanes, GoOnWhereTheSecondViewEnds) {
    constexpr int kEnd = kWidth - 50;
    ctx.auxWidth = kEnd, ctx.auxHeight = kHeight + 1;
    // Says where in the second view a job pixel was taken from. X goes up to 319.5 but the view
    // ends at 270, while y stays below 241.
    for (int i = 0; i < kWidth * kHeight; ++i) {
        ctx.auxJobX.push_back(float(i % kWidth) + 0.5f);
        ctx.auxJobY.push_back(float(i / kWidth) + 0.5f);
        // Pixel i - 1 has already been filled, so the value of column 269 is drawn out to the
        // right edge, as beyond the end of a real view.
        if (i % kWidth >= kEnd) ctx.auxJobPlane[i] = ctx.auxJobPlane[i - 1];
    }
    run();
    // Column 305 would match at 301, beyond the end, and still has to get the level of the
    // background.
    for (int y = 20; y < kHeight - 20; ++y) EXPECT_NEAR(ctx.jobMap[y * kWidth + kWidth - 15], 186, 4) << y;
}

TEST_F(TwoPlanes, BlendOnlyWithWhatAJobHasLeft) {
    // A job that begins anew must not see the blocks of the one before it.
    ctx.job.newMapShare = 0.2f;
    run();
    const auto first = ctx.jobMap;
    // Zeros would pull the map down if this run took anything from them. They are written again
    // before the third run, which is meant to use them.
    std::fill(ctx.previousBlockMap.begin(), ctx.previousBlockMap.end(), uint8_t(0));
    run();
    EXPECT_EQ(ctx.jobMap, first);
    std::fill(ctx.previousBlockMap.begin(), ctx.previousBlockMap.end(), uint8_t(0));
    ctx.job.restart = false;
    run();
    // A fifth of the new level and four fifths of 0: about 186 * 0.2 = 37.
    EXPECT_LT(range(false).second, 60);
}

TEST_F(TwoPlanes, KeepTheOldMapWhenTheRangeIsNoRange) {
    const auto before = ctx.jobMap;
    // Leaves 8 disparities, fewer than the worker takes.
    ctx.job.disparityMax = ctx.job.disparityMin + 7;
    run();
    EXPECT_EQ(ctx.jobMap, before);
}

TEST_F(TwoPlanes, AreMatchedWhenTheNetworkFails) {
    // No network was ever loaded into this runner, so looking for the person has to fail and the
    // job has to fall back to matching.
    NetRunner broken;
    ctx.personNet = &broken;
    ctx.mainWidth = ctx.workWidth = ctx.rectifiedWidth = kWidth;
    ctx.mainHeight = ctx.workHeight = ctx.rectifiedHeight = kHeight;
    ctx.faceCount = 1;
    ctx.faces[0] = {10, 10, 50, 60};
    ctx.faceValues[0] = 1;
    kxPrepareJobFaces(&ctx);
    ASSERT_EQ(ctx.job.faceCount, 1);
    run();
    expectBothDepths();
    EXPECT_EQ(ctx.job.faceCount, 0) << "the map of all would go with the face";
}

// Ranges far beyond small views; a sanitizer sees what is read from outside.
TEST(KestrixDepthWorker, TakesAnySizeAndRange) {
    // Sizes below 7 have no pixel with a census code, and 1 x 7 has not even a whole block across.
    for (const auto& [width, height] : {std::pair(9, 9), {10, 60}, {61, 11}, {33, 35}, {2, 2}, {1, 7}})
        for (int orientation : {0, 1})
            for (const auto& [dmin, D] : {std::pair(-31, 64), {40, 16}, {-100, 48}}) {
                KxDepthContext ctx;
                setUpJob(&ctx, width, height, dmin, D);
                ctx.job.quarterTurns = orientation;
                ctx.mainJobPlane = randomValues<uint8_t>(size_t(width) * height, 256, 1);
                ctx.auxJobPlane = randomValues<uint8_t>(size_t(width) * height, 256, 2);
                ctx.jobFinished = 0;
                kxDepthWorker(&ctx);
                EXPECT_EQ(ctx.jobFinished, 1u);
            }
}

TEST(KestrixJobFaces, GoToTheNetworkOnlyWhenAllAreSmall) {
    NetRunner runner;
    struct Case {
        int count, right, bottom;
        bool network;
        int rectifiedWidth = 400;
        uint32_t format = PIXFMT_YUV24;
    };
    // The cases lie in pairs on both sides of a limit: a bottom of 119 passes and 120 doesn't, a
    // rectified width of 371 passes and 370 doesn't. The first face is tiny, so the second one
    // decides.
    for (const Case& c : {Case{2, 120, 119, true},
                          {2, 120, 119, true, 371},
                          {2, 120, 119, false, 370},
                          {2, 120, 120, false},
                          {0, 9, 9, false},
                          {-1, 9, 9, false},
                          {2, 9, 9, false, 400, PIXFMT_GRAY}}) {
        KxDepthContext ctx;
        ctx.personNet = &runner;
        ctx.mainWidth = ctx.workWidth = ctx.jobWidth = 400;
        ctx.mainHeight = ctx.workHeight = ctx.rectifiedHeight = ctx.jobHeight = 300;
        ctx.rectifiedWidth = c.rectifiedWidth;
        ctx.faceCount = c.count;
        ctx.faces[0] = {0, 0, 5, 5};
        ctx.faces[1] = {0, 0, c.right, c.bottom};
        ctx.mainWorkColour.format = c.format;
        kxPrepareJobFaces(&ctx);
        EXPECT_EQ(ctx.job.faceCount, c.network ? c.count : 0) << c.count << " " << c.right << " " << c.bottom;
    }
}

// Where the cameras are rolled against each other, the job sees the frame a little turned. The map of people will go
// with the first face: the one in focus.
TEST(KestrixJobFaces, LieWhereTheJobSeesThem) {
    NetRunner runner;
    KxDepthContext ctx;
    ctx.personNet = &runner;
    ctx.mainWorkColour.format = PIXFMT_YUV24;
    ctx.mainWidth = ctx.workWidth = ctx.rectifiedWidth = ctx.jobWidth = 400;
    ctx.mainHeight = ctx.workHeight = ctx.rectifiedHeight = ctx.jobHeight = 300;
    // Leads from the frame to the job: the corner (120, 60) goes to x = 120 - 3.75 - 12 = 104.25
    // and y = 7.5 + 60 - 4 = 63.5, and fractions are cut off. The focus (140, 80) becomes (123,
    // 84.75).
    ctx.mainHomography << 1, -0.0625, -12, 0.0625, 1, -4, 0, 0, 1;
    ctx.faceCount = 3;
    ctx.faces[0] = {420, 100, 460, 140};  // beside the frame
    ctx.faces[1] = {220, 60, 260, 100};
    ctx.faces[2] = {120, 60, 160, 100};
    kxDepthSetFocus(&ctx, 140, 80);
    kxPrepareJobFaces(&ctx);
    // The face beside the frame is dropped, and the last one comes first since the focus lies in
    // it.
    ASSERT_EQ(ctx.job.faceCount, 2);
    const FaceRect& face = ctx.job.faces[0];
    EXPECT_EQ(std::vector({face.left, face.top, face.right, face.bottom}), std::vector({104, 63, 141, 106}));
    EXPECT_EQ(std::pair(ctx.job.focusX, ctx.job.focusY), std::pair(123, 84));
}

// Takes for the person what is much more red than green.
uint32_t loadRedNet(NetRunner* runner) {
    // Static, because the picture's description keeps only pointers to them.
    static constexpr float mean[] = {128, 128, 128}, scale[] = {1, 1, 1};
    // Two outputs for each pixel: one is 0, the other red - green - 100. Pure red gives 155 and
    // wins, the grey of the frame gives -100 and loses.
    NetWriter net(NetForm::Cpu, std::vector<float>{0, 0, 0, 1, -1, 0, 0, -100});
    net.output("out", net.convolve(net.input("data", 3, kKxNetworkSide), 1, 2));
    DeviceNetInput picture = {};
    std::strcpy(picture.szImgName, "data");
    picture.enPixelFormat = PIXEL_BGR;
    picture.iIsSubMean = 1;
    picture.pfMean = mean;
    picture.pfNorm = scale;
    std::strcpy(runner->inputName[0], "data");
    std::strcpy(runner->outputName, "out");
    runner->net = createCpuNet(net.finish(), {picture});
    return QVX_OK;
}

struct RedPerson : testing::Test {
    static constexpr int kSize = 320;
    std::vector<uint8_t> frame = std::vector<uint8_t>(kSize * kSize * 3, 100);
    NetRunner* runner = nullptr;

    void SetUp() override {
        auto isPerson = [](int x, int y) {
            // A grey gap in the head, which the finished map has to close.
            const bool behindGlasses = x >= 140 && x < 160 && y >= 80 && y < 90;
            return x >= 120 && x < 180 && y >= 60 && y < 200 && !behindGlasses;
        };
        for (int i = 0; i < kSize * kSize; ++i)
            if (isPerson(i % kSize, i / kSize)) frame[3 * i] = frame[3 * i + 1] = 0, frame[3 * i + 2] = 255;
        ASSERT_EQ(netRunnerCreate(nullptr, kVideoPersonNet, loadRedNet, &runner), uint32_t(QVX_OK));
    }
    ~RedPerson() { netRunnerDestroy(&runner); }

    void prepare(KxDepthContext& ctx, std::vector<FaceRect> faces, int faceValue) {
        // Goes first, as it blanks the pixels and sets their description. With all sizes equal,
        // faces need no scaling on their way to the job.
        setUpJob(&ctx, kSize, kSize, 0, 16);
        std::copy(frame.begin(), frame.end(), ctx.mainWorkColourPixels.begin());
        ctx.mainWidth = ctx.workWidth = ctx.rectifiedWidth = kSize;
        ctx.mainHeight = ctx.workHeight = ctx.rectifiedHeight = kSize;
        ctx.personNet = runner;
        std::vector<int32_t> values(faces.size(), faceValue);
        const KxFaceList list = {faces.data(), values.data(), int32_t(faces.size())};
        kxDepthSetFaces(&ctx, &list);
    }
    // 160 x 160; empty when the person isn't found.
    std::vector<uint8_t> find(KxDepthContext& ctx) {
        // Must come before the search, which goes by the faces of the job.
        kxPrepareJobFaces(&ctx);
        std::vector<uint8_t> blocks(kSize / 2 * kSize / 2);
        if (!kxFindPerson(ctx, blocks.data(), kSize / 2, kSize / 2)) blocks.clear();
        return blocks;
    }
};

// The person stays where it is however the head is turned, with a whole face, and the ground slopes towards its feet.
TEST_F(RedPerson, StandsOnASlope) {
    constexpr int kMiddle = kSize / 2;
    struct Case {
        int face, feetX, feetY;  // the direction of the feet
    };
    for (const Case& c : {Case{1, 0, 1}, {2, 1, 0}, {3, -1, 0}, {4, 0, -1}}) {
        KxDepthContext ctx;
        prepare(ctx, {{130, 70, 170, 110}}, c.face);
        ctx.previousBlocksSeeded = true;
        kxPrepareJobFaces(&ctx);
        kxDepthWorker(&ctx);
        EXPECT_FALSE(ctx.previousBlocksSeeded) << "a later match would bring back where the person stood before";
        auto at = [&](int x, int y) { return int(ctx.jobMap[y * kSize + x]); };
        EXPECT_NEAR(at(150, 130), 100, 3) << "face " << c.face;
        // Inside the gap left for the glasses.
        EXPECT_NEAR(at(150, 85), 100, 3) << "face " << c.face;
        EXPECT_GT(at(90, 130), 140);
        EXPECT_GT(at(210, 130), 140);
        EXPECT_GT(at(150, 230), 140);
        // The ground falls from about 198 behind the head to 152 beyond the feet, measured 150
        // pixels from the middle, so it comes nearer towards the feet.
        EXPECT_NEAR(at(kMiddle + 150 * c.feetX, kMiddle + 150 * c.feetY), 152, 5) << "face " << c.face;
        EXPECT_NEAR(at(kMiddle - 150 * c.feetX, kMiddle - 150 * c.feetY), 198, 4) << "face " << c.face;
    }
}

TEST_F(RedPerson, CountsOnlyWithAllFacesInView) {
    const FaceRect on = {122, 70, 138, 90}, beside = {182, 70, 198, 90}, outside = {900, -90, 950, -40};
    struct Case {
        std::vector<FaceRect> faces;
        bool mirrored, found;  // mirrored: what is matched shows the frame's right side on the left
    };
    for (const Case& c : {Case{{on}, false, true},
                          {{beside}, false, false},
                          {{on, beside}, false, false},
                          {{on, outside}, false, true},
                          {{outside}, false, false},
                          {{{10, 100, 50, 140}, {50, 100, 90, 140}}, false, false},
                          {{on}, true, true},
                          {{beside}, true, false}}) {
        KxDepthContext ctx;
        prepare(ctx, c.faces, 1);
        ctx.hasOwnShape = c.mirrored;
        for (int i = 0; i < kSize * kSize; ++i) {
            // The mirrored figure covers columns 140 to 199 of the view. Without this way back,
            // the face at 122 to 138 would miss it and the one at 182 to 198 would hit it, and
            // both mirrored cases would turn round.
            ctx.warpX.push_back(float(kSize - 1 - i % kSize));
            ctx.warpY.push_back(float(i / kSize));
        }
        if (c.mirrored) {
            cv::Mat view(kSize, kSize, CV_8UC3, ctx.mainWorkColourPixels.data());
            // The Mat lies on the context's own pixels, so the flip changes what the job sees.
            cv::flip(view, view, 1);
        }
        EXPECT_EQ(!find(ctx).empty(), c.found)
            << c.faces.size() << " faces, the first at " << c.faces[0].left << (c.mirrored ? ", mirrored" : "");
    }
}

// What is beside the person may be held there: in the person's map it would be ground.
TEST_F(RedPerson, CountsOnlyInFocus) {
    cv::Mat(kSize, kSize, CV_8UC3, frame.data())(cv::Rect(240, 60, 60, 140)) = cv::Scalar(0, 0, 255);  // another one
    const FaceRect one = {130, 70, 170, 110}, other = {250, 70, 290, 110};
    struct Case {
        std::vector<FaceRect> faces;
        int focusX;
        bool found;
    };
    // The figure ends at column 180: a focus at 175 is on it, at 185 just beside it. At 270 it is
    // on the second figure, which counts only once that one has a face too.
    for (const Case& c : {Case{{one}, 150, true},
                          {{one}, 175, true},
                          {{one}, 185, false},
                          {{one}, 270, false},
                          {{one}, kSize, true},  // outside the frame: nothing is in focus
                          {{one, other}, 270, true}}) {
        KxDepthContext ctx;
        prepare(ctx, c.faces, 1);
        kxDepthSetFocus(&ctx, c.focusX, 150);
        EXPECT_EQ(!find(ctx).empty(), c.found) << c.faces.size() << " faces, focus at " << c.focusX;
    }
}

TEST_F(RedPerson, IsSeenInEveryFormat) {
    // U 100 with V 220 is a strong red. With the two mixed up it would be bluish and no person
    // would be found, so this tells the orders of the planes apart.
    std::vector<uint8_t> luma(kSize * kSize, 90), u(kSize * kSize / 4, 100), v(u.size(), 220), uv, vu;
    for (size_t i = 0; i < u.size(); ++i) {
        uv.insert(uv.end(), {100, 220});
        vu.insert(vu.end(), {220, 100});
    }
    std::vector<float> x, y;
    for (int i = 0; i < kSize * kSize; ++i) x.push_back(float(i % kSize)), y.push_back(float(i / kSize));
    for (const ImageDesc& red :
         {ImageDesc{PIXFMT_NV12, kSize, kSize, {luma.data(), uv.data()}, {kSize, kSize}},
          {PIXFMT_NV21, kSize, kSize, {luma.data(), vu.data()}, {kSize, kSize}},
          {PIXFMT_YV12, kSize, kSize, {luma.data(), v.data(), u.data()}, {kSize, kSize / 2, kSize / 2}}}) {
        KxDepthContext ctx;
        prepare(ctx, {{130, 70, 170, 110}}, 1);
        ctx.mainWorkColour.format = PIXFMT_YUV24;
        ctx.mainJobPlane = luma;
        kxRemapImage(&red, &ctx.mainWorkColour, x.data(), y.data());
        EXPECT_FALSE(find(ctx).empty()) << std::hex << red.format;
    }
}

// One half as wide as what a pixel of the network covers when it sees the whole frame.
TEST_F(RedPerson, KeepsAThinLeg) {
    // Red leads by 194 here, so the leg has to fill more than 100 / 194, about 52 percent, of a
    // network pixel. With the whole frame in view it fills half: 97 - 100 is below 0, and the leg
    // would be lost.
    for (int y = 200; y < 215; ++y) {
        uint8_t* pixel = &frame[(y * kSize + 150) * 3];
        pixel[0] = pixel[1] = 53, pixel[2] = 247;
    }
    KxDepthContext ctx;
    prepare(ctx, {{130, 70, 170, 110}}, 1);
    const std::vector<uint8_t> blocks = find(ctx);
    ASSERT_FALSE(blocks.empty());
    // Block row 103 covers the pixel rows 206 and 207. Block 75 holds the leg at column 150, while
    // 72 and 78 are ground on either side.
    const uint8_t* row = &blocks[103 * kSize / 2];
    EXPECT_EQ(row[75], 100);
    EXPECT_EQ(row[72], 200);
    EXPECT_EQ(row[78], 200);
}

// While a job runs people walk on.
TEST(KestrixJobFaces, MapOfPeopleGoesWithTheFirstFace) {
    struct Case {
        FaceRect now;
        int count;
        bool follows;
        float dx = 0, dy = 0;
    };
    for (const Case& c : {Case{{240, 100, 280, 140}, 1, true, 20, 0},
                          {{200, 80, 240, 120}, 2, true, 0, -10},
                          {{500, 100, 540, 140}, 1, false},  // another one
                          {{}, 0, false}}) {
        KxDepthContext ctx;
        ctx.mainWidth = 800, ctx.mainHeight = 600;
        ctx.workWidth = 400, ctx.workHeight = 300;
        ctx.jobWidth = 400, ctx.jobHeight = 300;
        ctx.faces[c.count / 2] = c.now;  // of two the second one
        ctx.faceCount = c.count;
        float dx = 0, dy = 0;
        EXPECT_FALSE(kxFaceHasGone(ctx, &dx, &dy)) << "the map was matched";
        // In a picture half the size of the frame: the face now at 240, 100 is 120, 50 there,
        // which makes a move of 20, 0. The one at 500 would be 150 away, too far for a face 20
        // wide.
        ctx.mapFrameFace = {100, 50, 120, 70};
        EXPECT_EQ(kxFaceHasGone(ctx, &dx, &dy), c.follows);
        EXPECT_EQ(dx, c.dx);
        EXPECT_EQ(dy, c.dy);
    }
}

}  // namespace
