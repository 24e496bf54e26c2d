// The filters of the depth map against plain models of their definitions.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "kestrix/depth_map_estimator/median.h"
#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/depth_map_estimator/temporal_blend.h"
#include "kestrix/optional/edge_filter_variants.h"
#include "kestrix/optional/resample.h"
#include "kestrix_job.h"

namespace {

using Plane = std::vector<uint8_t>;

// The model numbers regions from 1 in the order in which reading row by row first meets them,
// joining equal pixels that share a side. The labels are compared as they are, so the filter must
// give the same numbers and not merely the same division. It returns the next number to be given
// out.
TEST(KestrixRegions, LabelsAreThoseOfAFloodFill) {
    // The 120000 pixels of the largest map leave room for more regions than there are numbers. The
    // others cover a single pixel and a single column.
    for (const auto& [width, height, levels] : {std::tuple(61, 47, 3), {1, 1, 1}, {400, 300, 250}, {1, 9, 2}}) {
        const auto map = randomValues<uint8_t>(size_t(width) * height, levels);
        std::vector<uint32_t> labels(map.size()), expected(map.size());
        const uint32_t end = kxLabelRegions(nullptr, map.data(), labels.data(), width, height);
        uint32_t next = 1;
        for (int i = 0; i < width * height; ++i) {
            if (expected[i]) continue;
            std::vector<int> open = {i};
            expected[i] = next;
            while (!open.empty()) {
                const int at = open.back(), x = at % width;
                open.pop_back();
                // Sideways steps are checked by column, since the pixel before a row's first
                // belongs to the row above. Steps up and down are caught by the range check below.
                for (int to : {x > 0 ? at - 1 : -1, x + 1 < width ? at + 1 : -1, at - width, at + width})
                    if (to >= 0 && to < width * height && !expected[to] && map[to] == map[at]) {
                        // Numbered when pushed rather than when popped, so a pixel enters the
                        // stack once.
                        expected[to] = next;
                        open.push_back(to);
                    }
            }
            next = std::min(next + 1, 99998u);  // the last number is shared
        }
        EXPECT_EQ(end, next);
        EXPECT_EQ(labels, expected);
    }
}

TEST(KestrixRegions, DoubtfulOnesTakeTheirNeighboursDepth) {
    constexpr int kWidth = 40, kHeight = 20, D = 64;
    Plane gray(kWidth * kHeight, 100), confidence(kWidth * kHeight, 200), map(kWidth * kHeight, 30);
    // Fills a rectangle whose right and lower bounds are excluded.
    auto fill = [&](int x0, int y0, int x1, int y1, uint8_t value) {
        for (int y = y0; y < y1; ++y) std::fill(&map[y * kWidth + x0], &map[y * kWidth + x1], value);
    };
    fill(20, 0, 40, 20, 20);
    fill(5, 5, 6, 6, 50);     // an island
    fill(25, 0, 30, 20, 55);  // at the edge of the range; 54 would stay
    fill(33, 0, 36, 20, 54);
    // Copied before filtering, so whatever isn't changed in the next two steps has to survive, the
    // stripe of 54 included. The island takes the 30 around it and the stripe of 55 the 20 on both
    // its sides.
    Plane expected = map;
    expected[5 * kWidth + 5] = 30;
    for (int y = 0; y < kHeight; ++y) std::fill(&expected[y * kWidth + 25], &expected[y * kWidth + 30], uint8_t(20));
    kxRegionFilter(nullptr, gray.data(), map.data(), confidence.data(), kWidth, kHeight, D);
    EXPECT_EQ(map, expected);

    // Too many regions: a checkerboard stays as it is.
    for (int i = 0; i < kWidth * kHeight; ++i) map[i] = (i / kWidth + i % kWidth) % 2 ? 0 : 30;
    Plane big(50 * 40);
    // Corners don't join regions, so this makes 2000 regions of one pixel.
    for (int i = 0; i < 50 * 40; ++i) big[i] = (i / 50 + i % 50) % 2 ? 0 : 30;
    const Plane before = big;
    kxRegionFilter(nullptr, Plane(2000, 9).data(), big.data(), Plane(2000, 9).data(), 50, 40, D);
    EXPECT_EQ(big, before);
}

TEST(KestrixTemporalBlend, TakesTheColourWeightedMeanOfWhereItWas) {
    constexpr int kWidth = 37, kHeight = 11;
    const auto colour = randomValues<uint8_t>(kWidth * kHeight * 3, 40, 1);
    const auto oldColour = randomValues<uint8_t>(kWidth * kHeight * 3, 40, 2);
    const auto map = randomValues<uint8_t>(kWidth * kHeight, 256, 3);
    const auto old = randomValues<uint8_t>(kWidth * kHeight, 256, 4);
    for (const auto& [shiftX, shiftY, keep] :
         {std::tuple(0.f, 0.f, 0.2f), {1.7f, -0.4f, 0.f}, {-3.2f, 2.9f, 0.9f}, {500.f, 0.f, 0.f}, {2.f, 1.f, 1.f}}) {
        Plane result = map;
        kxTemporalBlend(result.data(), colour.data(), old.data(), oldColour.data(), kWidth, kHeight, shiftX, shiftY,
                        keep);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                double weights = 0, values = 0;
                // The window is three by three around the old place. The shift is cut towards
                // zero, so 1.7 counts as 1, -0.4 as 0 and -3.2 as -3.
                for (int v = y - int(shiftY) - 1; v <= y - int(shiftY) + 1; ++v)
                    for (int u = x - int(shiftX) - 1; u <= x - int(shiftX) + 1; ++u) {
                        if (u < 0 || v < 0 || u >= kWidth || v >= kHeight) continue;
                        // Starting at 15 keeps the weight finite when the colours are equal.
                        int apart = 15;
                        for (int c = 0; c < 3; ++c)
                            apart += std::abs(colour[(y * kWidth + x) * 3 + c] - oldColour[(v * kWidth + u) * 3 + c]);
                        weights += 1.0 / apart;
                        values += 1.0 / apart * old[v * kWidth + u];
                    }
                const double own = map[y * kWidth + x];
                // The old map counts only if the weights exceed those of nine pixels at 55 each,
                // which is a colour difference of 40 on top of the 15. Otherwise the pixel keeps
                // its own value, as it does with the shift of 500, where no weight is gathered and
                // nothing is divided. With keep 0.2, own 100 and a mean of 150, the result is 140.
                const double expected = weights > 9.0 / 55 ? own + (1 - double(keep)) * (values / weights - own) : own;
                // Half a level for rounding, and a little for the filter's own arithmetic.
                ASSERT_NEAR(result[y * kWidth + x], expected, 0.501) << x << ", " << y << " shift " << shiftX;
            }
    }
}

TEST(KestrixMedian, IsThatOfEachWholeWindow) {
    // The map two pixels wide has no place for a whole window and must come back unchanged.
    for (const auto& [width, height, window] : {std::tuple(600, 5, 3), {17, 9, 3}, {23, 14, 5}, {2, 9, 3}}) {
        const auto before = randomValues<uint8_t>(size_t(width) * height, 256);
        Plane plane = before;
        kxMedianFilterInPlace(nullptr, plane.data(), window, width, height);
        const int r = window / 2;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // Pixels nearer to the rim than half a window keep their value. The model reads
                // the untouched copy, so a filter working in place has to keep old pixels until no
                // window needs them.
                uint8_t expected = before[y * width + x];
                if (x >= r && y >= r && x < width - r && y < height - r) {
                    Plane pixels;
                    for (int v = y - r; v <= y + r; ++v)
                        for (int u = x - r; u <= x + r; ++u) pixels.push_back(before[v * width + u]);
                    std::sort(pixels.begin(), pixels.end());
                    expected = pixels[pixels.size() / 2];
                }
                ASSERT_EQ(plane[y * width + x], expected) << x << ", " << y;
            }
    }
}

// Smooth patches of colour, so that weights of all sizes occur.
Plane patches(int width, int height, int bytes) {
    // Patches are nine pixels wide and seven rows high. The remainder by 9990 leaves room to add
    // the channel without passing the 10000 values. Dividing by 4 and adding a ripple of 0 to 4
    // keeps results from 0 to 67, so differences stay small enough to matter as weights.
    const auto values = randomValues<uint8_t>(10000, 256);
    Plane image;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width * bytes; ++x)
            image.push_back(uint8_t(values[(y / 7 * 50 + x / bytes / 9) % 9990 + x % bytes] / 4 + (x + y) % 5));
    return image;
}

// Weights are in 4096ths: equal colours give 4096, a difference of 12 gives 1506 and one of 99
// gives 1. From 100 on the value would be cut to 0 anyway.
uint32_t edgeWeight(const uint8_t* p, const uint8_t* q) {
    const int apart = std::abs(p[0] - q[0]) + std::abs(p[1] - q[1]) + std::abs(p[2] - q[2]);
    return apart < 100 ? uint32_t(4096 * std::exp(-apart / 12.0)) : 0;
}

TEST(KestrixEdgeFilter, ColourGuideSweepsDownAndUp) {
    // The small sizes leave out sweeps: 20 columns are too few for the one down, four rows too few
    // for the one up, and 40 by 3 has neither and stays as it is.
    for (const auto& [width, height] : {std::pair(75, 31), {33, 4}, {20, 9}, {40, 3}, {1, 1}}) {
        const auto image = patches(width, height, 3);
        const ImageDesc guide = {PIXFMT_BGR24, width, height, {const_cast<uint8_t*>(image.data())}, {3 * width}};
        Plane map = randomValues<uint8_t>(size_t(width) * height, 256);
        std::vector<uint32_t> m(map.begin(), map.end());
        // Two more bits are carried through both sweeps and dropped at the end, so rounding
        // doesn't add up from row to row.
        for (uint32_t& v : m) v *= 4;
        auto mix = [&](int x, int y, int up) {  // from the row up and the pixel beside that
            const int a = (y + up) * width + x, b = a + up, here = y * width + x;
            const uint32_t wa = edgeWeight(&image[here * 3], &image[a * 3]);
            const uint32_t wb = edgeWeight(&image[here * 3], &image[b * 3]);
            // Written in place, so later rows take in values already mixed, and the order of the
            // sweeps is part of the result. On equal colours, own 400 and two neighbours of 800
            // give 7168000 / 9728 = 736. The fixed 1536 keeps the divisor above zero.
            m[here] = (1536 * m[here] + wa * m[a] + wb * m[b]) / (1536 + wa + wb);
        };
        // The sweep starts at row 3 and column 32, while the one back up starts four pixels short
        // of the right and lower ends. Pixels outside still serve as neighbours.
        for (int y = 3; y < height; ++y)
            for (int x = 32; x < width; ++x) mix(x, y, -1);
        for (int y = height - 5; y >= 0; --y)
            for (int x = width - 5; x >= 0; --x) mix(x, y, 1);
        kxRecursiveEdgeFilterB(nullptr, &guide, map.data());
        for (size_t i = 0; i < map.size(); ++i) ASSERT_EQ(map[i], m[i] / 4) << i % width << ", " << i / width;
    }
}

TEST(KestrixEdgeFilter, GrayGuideKeepsEdgesAndSmoothsBetweenThem) {
    constexpr int kWidth = 80, kHeight = 40;
    Plane image(kWidth * kHeight), map(kWidth * kHeight);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        image[i] = i % kWidth < 50 ? 40 : 200;
        // One pixel in thirteen is 40 too high, about 3 on average. That is why smoothed halves
        // are expected near 63 and 163.
        map[i] = uint8_t((i % kWidth < 50 ? 60 : 160) + (i * 7 % 13 == 0 ? 40 : 0));
    }
    const ImageDesc guide = {PIXFMT_GRAY, kWidth, kHeight, {image.data()}, {kWidth}};
    kxRecursiveEdgeFilterA(nullptr, &guide, map.data());
    // The columns right beside the step are checked as well, so the two halves must not run into
    // each other. The outer pixels are left out.
    for (int y = 8; y < kHeight - 8; ++y)
        for (int x = 36; x < kWidth - 8; ++x) EXPECT_NEAR(map[y * kWidth + x], x < 50 ? 63 : 163, 6) << x << ", " << y;
}

TEST(KestrixDomainTransform, AveragesWhatIsNearInPlaceAndValue) {
    constexpr int kWidth = 230, kHeight = 61;
    Plane map = patches(kWidth, kHeight, 1);
    const Plane before = map;
    std::vector<int> values(before.begin(), before.end());
    // One pass along rows or columns: step leads to the next pixel of a line, lineStep to the next
    // line.
    auto pass = [&](int radius, int step, int count, int lineStep, int lines) {
        std::vector<int> result(values.size());
        for (int l = 0; l < lines; ++l) {
            std::vector<int> at(count, 1);
            // Places along the line are stretched by differences in value. Two neighbours 8 apart
            // in value end up 97 apart, outside the first radius of 93. Distances come from the
            // unfiltered map in all passes, not from the values smoothed so far.
            for (int i = 1; i < count; ++i)
                at[i] = at[i - 1] + 1 +
                        12 * std::abs(before[l * lineStep + i * step] - before[l * lineStep + (i - 1) * step]);
            for (int i = 0; i < count; ++i) {
                int sum = 0, n = 0;
                for (int j = 0; j < count; ++j)
                    if (at[j] >= at[i] - radius && at[j] < at[i] + radius) sum += values[l * lineStep + j * step], ++n;
                // The mean is taken with a reciprocal that is cut off, so it can fall short by
                // one: three values of 100 give 300 * 10922 >> 15 = 99. A pixel always lies in its
                // own window, so n is at least 1.
                result[l * lineStep + i * step] = sum * (32768 / n) >> 15;
            }
        }
        values = result;
    };
    // The order counts: rows before columns, the wide radius before the narrow one, each pass
    // working on the result of the last.
    for (int radius : {93, 46}) {
        pass(radius, 1, kWidth, kWidth, kHeight);
        pass(radius, kWidth, kHeight, 1, kWidth);
    }
    EXPECT_EQ(kxDomainTransformFilter(nullptr, map.data(), kWidth, kHeight, 2, nullptr, 60, 5), 0);
    for (size_t i = 0; i < map.size(); ++i) ASSERT_EQ(map[i], values[i]) << i % kWidth << ", " << i / kWidth;
}

TEST(KestrixDownscale, SamplesEachBlockInItsOwnPattern) {
    // Which pixels of a block count, by factor.
    const std::vector<std::vector<int>> patterns = {
        {}, {}, {0, 1, 2, 3}, {0, 2, 6, 8}, {5, 7, 8, 10}, {}, {0, 2, 4, 12, 14, 16, 24, 26, 28}};
    for (int b : {2, 3, 4, 6})
        for (int i = 0; i < b * b; ++i)
            for (int channels : {1, 2, 3}) {
                // A block of its own, right of a dark one, and a column that is left over.
                const int width = 2 * b + 1;
                Plane src(size_t(width) * b * channels), dst(2 * channels + 1, 77);
                // A single bright pixel in the second block, in its last channel. It shows whether
                // that pixel counts and whether blocks or channels leak into one another.
                src[(i / b * width + b + i % b) * channels + channels - 1] = 200;
                DownScale_Area(nullptr, src.data(), dst.data(), width, b, b, channels);
                Plane expected(2 * channels + 1, 0);
                const auto& pattern = patterns[b];
                const bool counts = std::find(pattern.begin(), pattern.end(), i) != pattern.end();
                // Four samples give 200 / 4 = 50. Nine are divided by a rounded-down factor: 200 *
                // 455 >> 12 = 22.
                expected[2 * channels - 1] = counts ? (b == 6 ? 200 * (4096 / 9) >> 12 : 50) : 0;
                // The spare byte after the output must stay untouched, even though the source has
                // a column left over.
                expected.back() = 77;
                EXPECT_EQ(dst, expected) << b << " pixel " << i;
            }
}

TEST(KestrixResizeImage, ReadsEveryFormatsOwnSamples) {
    constexpr int kSize = 16;
    // Planes of constant values: Y 100, then the chroma bytes 90 and 200; the packed ones repeat four bytes.
    Plane luma(kSize * kSize, 100), pairs, first(64, 90), second(64, 200), packed, bgr;
    for (int i = 0; i < 64; ++i) pairs.insert(pairs.end(), {90, 200});
    for (int i = 0; i < kSize * kSize / 2; ++i) packed.insert(packed.end(), {10, 90, 100, 200});
    for (int i = 0; i < kSize * kSize; ++i) bgr.insert(bgr.end(), {100, 90, 200});
    const ImageDesc semiPlanar = {0, kSize, kSize, {luma.data(), pairs.data()}, {kSize, kSize}};
    const ImageDesc planar = {0, kSize, kSize, {luma.data(), first.data(), second.data()}, {kSize, 8, 8}};
    const ImageDesc groups = {0, kSize, kSize, {packed.data()}, {2 * kSize}};
    const ImageDesc triples = {0, kSize, kSize, {bgr.data()}, {3 * kSize}};
    // NV12 and NV21 share this result, so both read the chroma pair in the same order here.
    const Plane converted = {34, 75, 198};
    struct Case {
        uint32_t format;
        ImageDesc image;
        Plane expected;
    };
    // Where no conversion takes place, the samples come out as stored or with 128 taken off the
    // chroma: 90 becomes 218 by wrapping around, and 200 becomes 72.
    for (Case c : {Case{PIXFMT_NV12, semiPlanar, converted},
                   {PIXFMT_NV21, semiPlanar, converted},
                   {PIXFMT_YV12, planar, {100, 90, 200}},
                   {PIXFMT_I420, planar, {100, 218, 72}},
                   {PIXFMT_BGR24, triples, {100, 90, 200}},
                   {PIXFMT_YUV24, triples, converted},
                   {PIXFMT_YUYV, groups, {100, 90, 200}},
                   {PIXFMT_YVYU, groups, {228, 102, 47}},
                   {0x505, groups, {10, 218, 72}},
                   {0x506, groups, {10, 72, 218}}}) {
        c.image.format = c.format;
        Plane out(4 * 4 * 3 + 1, 7);
        const ImageDesc dst = {PIXFMT_BGR24, 4, 4, {out.data()}, {12}};
        ASSERT_EQ(kxResizeImage(&c.image, &dst, 4, 4), QVX_OK);
        // Planes are constant, so the place a sample is taken from can't matter, just which bytes
        // the format reads.
        for (int i = 0; i < 48; ++i) ASSERT_EQ(out[i], c.expected[i % 3]) << std::hex << c.format << " byte " << i;
        EXPECT_EQ(out[48], 7);
        // Further out than the source reaches.
        ASSERT_EQ(kxResizeImage(&c.image, &dst, 40, 40), QVX_OK);
    }
    const ImageDesc gray = {PIXFMT_GRAY, kSize, kSize, {luma.data()}, {kSize}};
    const ImageDesc dst = {PIXFMT_BGR24, 4, 4, {bgr.data()}, {12}}, wide = {PIXFMT_BGR24, 17, 4, {bgr.data()}, {51}};
    EXPECT_EQ(kxResizeImage(&gray, &dst, 4, 4), QVX_UNSUPPORTED);
    // The target is one pixel wider than the source. The source is gray here too, so the sizes
    // must be checked before the format.
    EXPECT_EQ(kxResizeImage(&gray, &wide, 1, 4), QVX_BAD_ARGUMENT);
}

}  // namespace
