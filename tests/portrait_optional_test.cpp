// What only other refinements of a mask use: regions, lines, curves, the colour test and the solver.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "platform_plane.h"
#include "portrait/optional/bilateral_mask.h"
#include "portrait/optional/blobs.h"
#include "portrait/optional/colour_test.h"
#include "portrait/optional/mask_arithmetic.h"
#include "portrait/optional/mask_tools.h"
#include "tv/mat.h"

namespace {

// Calls the single mask operations directly on small planes whose results can be worked out by
// hand. grayOf() wraps a plane's memory without copying, so what an operation writes to the
// descriptor shows up in the plane, which has to outlive it. paint() builds the regions, and the
// heavier operations run both with and without a thread pool and must meet the same expectations.
ImageDesc grayOf(Plane& p) { return {PIXFMT_GRAY, p.width, p.height, {p.data()}, {p.pitch}}; }

// Nothing is clipped, so the rectangle has to lie inside the plane. x counts bytes, which fits
// planes of one channel only.
void paint(Plane& p, int x, int y, int width, int height, uint8_t value) {
    for (int row = y; row < y + height; ++row) std::fill_n(p.row(row) + x, width, value);
}

}  // namespace

TEST(PortraitOptional, RegionsAreKeptBySize) {
    Plane mask(100, 50);
    paint(mask, 0, 0, 25, 20, 255);   // 10 %
    paint(mask, 30, 0, 15, 10, 255);  // 3 %
    paint(mask, 60, 0, 5, 5, 255);    // 0.5 %
    paint(mask, 10, 10, 2, 2, 0);     // a hole
    Plane kept(100, 50), cleaned = mask;
    EXPECT_EQ(pmaskKeepMainBlobs(nullptr, mask.data(), 100, 50, mask.pitch, 0, kept.data(), kept.pitch), 0u);
    // Of the three regions only the middle one, with 150 pixels, is dropped. The smallest one and
    // the hole stay.
    EXPECT_TRUE(kept.is([&](int x, int y, int) { return x >= 30 && x < 45 ? 0 : mask.at(x, y); }));
    EXPECT_EQ(pmaskRemoveSmallRegions(nullptr, cleaned.data(), 100, 50, cleaned.pitch, 4, 150, 4), 0u);
    // Here the regions of 150 and 25 pixels go and the hole of 4 is filled, which leaves the full
    // rectangle of 500.
    EXPECT_TRUE(cleaned.is([](int x, int y, int) { return x < 25 && y < 20 ? 255 : 0; }));
}

TEST(PortraitOptional, LinesAndConfidence) {
    Plane lines(20, 10);
    const uint8_t white = 255;
    EXPECT_EQ(pmaskDrawLine(lines.data(), 20, 10, lines.pitch, 1, 0, 0, 3, 1, &white, 1), 0u);
    // From (0, 0) to (3, 1) there is one pixel for each of the four columns.
    EXPECT_EQ(cv::countNonZero(lines.mat()), 4);
    // Both ends lie outside the 20 columns, so the line has to be cut. A thickness of 3 around row
    // 5 covers rows 4 to 6.
    EXPECT_EQ(pmaskDrawLine(lines.data(), 20, 10, lines.pitch, 1, -5, 5, 40, 5, &white, 3), 0u);
    EXPECT_EQ(lines.at(10, 4) + lines.at(10, 5) + lines.at(10, 6), 3 * 255);
    EXPECT_EQ(pmaskDrawLine(lines.data(), 20, 10, lines.pitch, 1, 0, 0, 3, 1, &white, 0), 2u);

    // The values fit 255 * ((level - 128) / 128)² cut to a whole number, but at least 1: level 64
    // gives 63.75, so 63, and 255 gives 251. Levels near the middle get 1 and not 0.
    const int expected[][2] = {{0, 255}, {255, 251}, {64, 63}, {128, 1}, {120, 1}, {137, 1}};
    for (const auto& [level, confidence] : expected) {
        Plane mask(7, 5, 1, uint8_t(level)), out(7, 5);
        EXPECT_EQ(pmaskConfidenceMap(nullptr, mask.data(), 7, 5, mask.pitch, 0, out.data()), 0u);
        // Before C++20 a lambda can't capture a structured binding by name, so it takes a copy.
        EXPECT_TRUE(out.is([c = confidence](int, int, int) { return c; }));
    }
    Plane dot(9, 9, 1, 255);
    dot.row(0)[4] = 0;
    // Source and output are the same plane. The black dot may grow by one pixel only; reading
    // pixels already written would spread it further. At the upper edge this leaves 3 x 2 pixels.
    EXPECT_EQ(pmaskMorphology(nullptr, dot.data(), 9, 9, dot.pitch, 1, dot.data(), 1, 0), 0u);
    EXPECT_TRUE(dot.is([](int x, int y, int) { return y < 2 && std::abs(x - 4) < 2 ? 0 : 255; }));
}

TEST(PortraitOptional, Arithmetic) {
    withAndWithoutPool([](ParallelEngine* pool) {
        Plane a = Plane::noise(40, 9, 1, 1), b = Plane::noise(40, 9, 1, 2), old = Plane::noise(40, 9, 1, 3);
        // Makes sure that zeros occur in the second operand, where pmaskMinWhere has to leave the
        // output alone.
        for (int x = 0; x < 40; x += 3) b.row(4)[x] = 0;
        const ImageDesc p = grayOf(a), q = grayOf(b);
        const auto run = [&](auto operation, auto expected) {
            // Each operation starts from a fresh copy of old, because some pixels keep what the
            // output held before.
            Plane result = old;
            ImageDesc out = grayOf(result);
            EXPECT_EQ(operation(&out), 0u);
            EXPECT_TRUE(result.is([&](int x, int y, int) { return expected(a.at(x, y), b.at(x, y), old.at(x, y)); }));
        };
        run([&](ImageDesc* out) { return pmaskSubtractPositive(pool, &p, &q, out); },
            [](int u, int v, int before) { return u > v ? u - v : before; });
        run([&](ImageDesc* out) { return pmaskMinWhere(pool, &p, &q, out); },
            [](int u, int v, int before) { return v ? std::min(u, before) : before; });
        // Works in place, and 102 itself already counts as white.
        run([&](ImageDesc* out) { return pmaskThreshold(pool, out, 102); },
            [](int, int, int before) { return before < 102 ? 0 : 255; });
        run([&](ImageDesc* out) { return pmaskSigmoid(nullptr, pool, 24, out); },
            [](int, int, int before) {
                // The cast cuts off the fraction: 128 gives 127.5 and so 127, and 255 ends at 254.
                return int(255.0f * (1 / (1 + std::exp(-(float((before - 128) * 24) / 255.0f)))));
            });
    });
}

// In an unsure mask, a pixel that differs from the colour around it becomes background.
TEST(PortraitOptional, ColourTellsBackgroundFromSubject) {
    const struct { int spread, expected; } cases[] = {{0, 100}, {10, 100}, {11, 137}, {108, 240}, {180, 240}};
    for (const auto& c : cases) {
        Plane guide(200, 200, 3, 50), mask(200, 200, 1, 100);
        // Byte 300 is the first channel of pixel 100. A difference of up to 10 changes nothing, 11
        // already moves the mask from 100 to 137, and 240 is the ceiling.
        guide.row(100)[300] = uint8_t(50 + c.spread);
        Plane result = mask;
        const ImageDesc colours = {PIXFMT_BGR24, 200, 200, {guide.data()}, {guide.pitch}}, source = grayOf(mask);
        ImageDesc out = grayOf(result);
        EXPECT_EQ(pmaskGuidedCombine(nullptr, nullptr, &colours, &source, &out), 0u);
        EXPECT_EQ(result.at(100, 100), c.expected) << c.spread;
        // The neighbour keeps its value although the odd pixel lies right beside it.
        EXPECT_EQ(result.at(101, 100), 100);
    }
}

TEST(PortraitOptional, SolverFollowsTheGuidesColours) {
    constexpr int width = 100, height = 60;
    Plane guide(width, height, 3, 40), target(width, height, 1, 128), confidence(width, height, 1, 1);
    // Byte 150 is column 50, where the colour changes. The target is known only in the outer 20
    // columns on each side; between them it is 128 with a confidence of 1.
    for (int y = 0; y < height; ++y) std::fill_n(guide.row(y) + 150, 150, 220);  // another colour on the right
    paint(target, 0, 0, 20, height, 0);
    paint(target, 80, 0, 20, height, 255);
    paint(confidence, 0, 0, 20, height, 255);
    paint(confidence, 80, 0, 20, height, 255);
    const PortraitSolveParam param;
    withAndWithoutPool([&](ParallelEngine* pool) {
        Plane out(width, height);
        EXPECT_EQ(pmaskBilateralSolve(pool, guide.data(), width, height, guide.pitch, target.data(), target.pitch,
                                      confidence.data(), confidence.pitch, &param, out.data(), out.pitch),
                  0u);
        EXPECT_TRUE(out.is([&](int x, int y, int) { return out.at(x, y); }));  // nothing beside the pixels
        // The known 0 and 255 have to spread across the unsure middle and meet at the colour edge,
        // with only columns 49 and 50 between the two checks.
        EXPECT_LT(out.at(48, 30), 70);
        EXPECT_GT(out.at(51, 30), 185);
    });
    Plane unsure(width, height, 1, 0), out(width, height, 1, 9);
    pmaskBilateralSolve(nullptr, guide.data(), width, height, guide.pitch, target.data(), target.pitch, unsure.data(),
                        unsure.pitch, &param, out.data(), out.pitch);
    // Without any confidence the result is 0, neither the target's value nor the 9 that was there.
    EXPECT_TRUE(out.is([](int, int, int) { return 0; }));
}

TEST(PortraitOptional, TvMemoryComesFromAManager) {
    std::vector<uint8_t> block(10000);
    const MHandle memory = MMemMgrCreate(block.data(), block.size());
    pmaskAttachTvMemory(memory);
    {
        // The block ends the matrix before its memory is detached and the manager destroyed; the
        // other way round it would release memory to a manager that is gone.
        const tv::Mat m(20, 20, tv::makeType(tv::kU8, 1));
        EXPECT_TRUE(m.data > block.data() && m.data < block.data() + block.size());
    }
    pmaskDetachTvMemory();
    MMemMgrDestroy(memory);
}
