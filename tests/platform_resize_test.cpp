// Resizing by any and by fixed factors.
#include <cmath>

#include "platform/mcv/resize_centered.h"
#include "platform/optional/filter_names.h"
#include "platform/resize.h"
#include "platform_plane.h"

namespace {

// Resizes into a new plane. The matrices are headers over the planes' own memory, so the result
// lands in dst. The tables depend on both sizes and on the bytes per pixel and must be built
// first.
Plane resized(ParallelEngine* pool, Plane& src, int width, int height) {
    ResizeTables tables;
    EXPECT_EQ(imgBuildResizeTables(src.width, src.height, src.bytes, width, height, &tables), 0u);
    Plane dst(width, height, src.bytes, 77);
    cv::Mat from = src.mat(), to = dst.mat();
    EXPECT_EQ(imgResizeBilinearBands(pool, 8, &from, &to, &tables), 0u);
    return dst;
}

// Position and weight (in 128ths) of the next sample, as the tables are to hold them.
std::pair<int, int> position(int d, int size, int count) {
    // Maps pixel centres to pixel centres. Enlarging 2 samples to 4 gives -0.25, 0.25, 0.75 and
    // 1.25, which become {0, 0}, {0, 32}, {0, 96} and {1, 0}.
    const float s = float(size) / float(count) * (float(d) + 0.5f) - 0.5f;
    if (s < 0) return {0, 0};
    const int i = int(s);
    // At the last sample the weight is 0, so the neighbour beyond the border has no influence.
    if (i >= size - 1) return {size - 1, 0};
    // Rounding can give a weight of 128, which puts everything on the next sample.
    return {i, int((s - float(i)) * 128 + 0.5f)};
}

}  // namespace

// Tries each pair of sizes in both directions, with one and two bytes per pixel, against the blend
// computed directly.
TEST(BilinearResize, BlendsTheFourNearestSamples) {
    const cv::Size sizes[] = {{1, 1}, {2, 3}, {37, 20}, {100, 61}, {2300, 9}, {40, 75}};
    for (int bytes = 1; bytes <= 2; ++bytes)
        for (cv::Size from : sizes)
            for (cv::Size to : sizes) {
                Plane src = Plane::noise(from.width, from.height, bytes);
                withAndWithoutPool([&](ParallelEngine* pool) {
                    EXPECT_TRUE(resized(pool, src, to.width, to.height).is([&](int x, int y, int c) {
                        const auto [i, f] = position(x, from.width, to.width);
                        const auto [j, g] = position(y, from.height, to.height);
                        const int upper = src.at(i, j, c) * (128 - f) + src.at(i + 1, j, c) * f;
                        const int lower = src.at(i, j + 1, c) * (128 - f) + src.at(i + 1, j + 1, c) * f;
                        // The weights of the four samples add up to 128 * 128 = 2^14, and 8192 is
                        // half of that. Rounding happens once, here; upper and lower keep their
                        // full precision.
                        return (upper * (128 - g) + lower * g + 8192) >> 14;
                    }));
                });
            }
}

TEST(BilinearResize, NeedsTablesAndOneOrTwoChannels) {
    Plane src = Plane::noise(8, 8), dst(4, 4, 1, 77);
    cv::Mat from = src.mat(), to = dst.mat();
    ResizeTables tables;
    // Tables that were not built give 2. Tables for three bytes per pixel can be built, but the
    // resize refuses them with 3, and neither call may touch the output.
    EXPECT_EQ(imgResizeBilinearBands(nullptr, 8, &from, &to, &tables), 2u);
    ASSERT_EQ(imgBuildResizeTables(8, 8, 3, 4, 4, &tables), 0u);
    EXPECT_EQ(imgResizeBilinearBands(nullptr, 8, &from, &to, &tables), 3u);
    EXPECT_TRUE(dst.is([](int, int, int) { return 77; }));
}

TEST(FixedScales, ReduceByBlockMeans) {
    for (cv::Size size : kPlaneSizes) {
        // The source is three columns and one row larger than four times the smallest output, so
        // the reductions must cope with pixels left over at the right and at the bottom.
        Plane bytes = Plane::noise(size.width * 4 + 3, size.height * 4 + 1),
              pairs = Plane::noise(bytes.width, bytes.height, 2);
        // Mean of a 2 x 2 block with halves rounded up: 10, 10, 11 and 11 give (42 + 2) >> 2 = 11.
        auto mean = [](const Plane& p, int x, int y, int c) {
            return (p.at(x, y, c) + p.at(x + 1, y, c) + p.at(x, y + 1, c) + p.at(x + 1, y + 1, c) + 2) >> 2;
        };
        withAndWithoutPool([&](ParallelEngine* pool) {
            const cv::Mat byteMat = bytes.mat(), pairMat = pairs.mat();
            Plane half(size.width * 2 + 1, size.height * 2), quarter(size.width, size.height);
            imgDownscaleNV21Bands(pool, 8, bytes.data(), bytes.width, bytes.height, bytes.pitch, half.data(),
                                  half.width, half.height, half.pitch);
            EXPECT_TRUE(half.is([&](int x, int y, int) { return mean(bytes, 2 * x, 2 * y, 0); }));

            cv::Mat out = quarter.mat();
            imgDownscaleQuarterBands(pool, 8, &byteMat, &out);
            EXPECT_TRUE(quarter.is([&](int x, int y, int) {
                int sum = 0;
                // i % 4 is the column and i / 4 the row within the 4 x 4 block.
                for (int i = 0; i < 16; ++i) sum += bytes.at(4 * x + i % 4, 4 * y + i / 4);
                return std::lrint(sum / 16.0);  // ties to even
            }));

            Plane halfPairs(size.width * 2 + 1, size.height * 2, 2), quarterPairs(size.width, size.height, 2);
            out = halfPairs.mat();
            imgDownscaleHalfBands(pool, 8, &pairMat, &out);
            EXPECT_TRUE(halfPairs.is([&](int x, int y, int c) { return mean(pairs, 2 * x, 2 * y, c); }));
            out = quarterPairs.mat();
            imgDownscaleQuarterAltBands(pool, 8, &pairMat, &out);
            // This reduction reads just the middle 2 x 2 pixels of each 4 x 4 block: output column
            // 1 comes from source columns 5 and 6.
            EXPECT_TRUE(quarterPairs.is([&](int x, int y, int c) { return mean(pairs, 4 * x + 1, 4 * y + 1, c); }));
        });
    }
}

TEST(FixedScales, QuarterTiesGoToEven) {
    Plane src(12, 4), dst(3, 1);
    const int sums[] = {40, 24, 25};
    // One pixel per block carries the whole sum, so the means are 2.5, 1.5 and 1.5625. All must
    // give 2; rounding halves up would turn the first into 3, and rounding down the others into 1.
    for (int x = 0; x < 3; ++x) src.row(1)[4 * x + 2] = uint8_t(sums[x]);
    const cv::Mat from = src.mat();
    cv::Mat to = dst.mat();
    imgDownscaleQuarterBands(nullptr, 1, &from, &to);
    EXPECT_TRUE(dst.is([](int, int, int) { return 2; }));
}

TEST(FixedScales, DoubleAtQuarterPixelOffsets) {
    for (cv::Size size : kPlaneSizes)
        for (int extra = 0; extra < 2; ++extra) {
            Plane src = Plane::noise(size.width, size.height);
            withAndWithoutPool([&](ParallelEngine* pool) {
                // With extra the output has one column and one row more than twice the source, and
                // these repeat the last ones.
                Plane dst(2 * size.width + extra, 2 * size.height + extra, 1, 77);
                imgByteFilterBands(pool, 8, src.data(), src.width, src.height, src.pitch, dst.data(), dst.width,
                                   dst.height, dst.pitch);
                EXPECT_TRUE(dst.is([&](int x, int y, int) {
                    x = std::min(x, 2 * src.width - 1);
                    y = std::min(y, 2 * src.height - 1);
                    // Each output pixel lies a quarter pixel off its nearest source pixel, towards
                    // the far one. Column 4 has near 2 and far 1, column 5 near 2 and far 3.
                    const int nearX = x / 2, farX = x % 2 ? nearX + 1 : nearX - 1;
                    const int nearY = y / 2, farY = y % 2 ? nearY + 1 : nearY - 1;
                    // The weights are 3 and 1 in each direction, multiplied 9, 3, 3 and 1, 16
                    // together. Beyond the border at() repeats the edge.
                    return (9 * src.at(nearX, nearY) + 3 * src.at(farX, nearY) + 3 * src.at(nearX, farY) +
                            src.at(farX, farY) + 8) >>
                           4;
                }));
            });
        }
}

TEST(McvResizeGray, RoundsDown) {
    // 3000 bytes, ten for each of up to 300 output columns. Four columns thus need 40, and 39 are
    // refused with -2. Elements of 16 bits give the byte buffer their alignment.
    std::vector<uint16_t> memory(5 * 300);
    auto* buffer = reinterpret_cast<uint8_t*>(memory.data());
    Plane src(2, 1), dst(4, 1);
    src.row(0)[0] = 10;
    src.row(0)[1] = 20;
    EXPECT_EQ(mcvResizeGray(buffer, 40, src.data(), 2, 1, src.pitch, dst.data(), 4, 1, dst.pitch), 0);
    // The exact values are 10, 12.5, 17.5 and 20; the halves are cut off.
    const int expected[] = {10, 12, 17, 20};
    EXPECT_TRUE(dst.is([&](int x, int, int) { return expected[x]; }));
    EXPECT_EQ(mcvResizeGray(buffer, 39, src.data(), 2, 1, src.pitch, dst.data(), 4, 1, dst.pitch), -2);
    EXPECT_EQ(mcvResizeGray(buffer, 40, nullptr, 2, 1, src.pitch, dst.data(), 4, 1, dst.pitch), -1);

    Plane noise = Plane::noise(300, 41), half(150, 20), same(300, 41);
    EXPECT_EQ(mcvResizeGray(buffer, 3000, noise.data(), 300, 40, noise.pitch, half.data(), 150, 20, half.pitch), 0);
    // Halving equals the plain mean of four pixels, without the rounding term the other reductions
    // add.
    EXPECT_TRUE(half.is([&](int x, int y, int) {
        return (noise.at(2 * x, 2 * y) + noise.at(2 * x + 1, 2 * y) + noise.at(2 * x, 2 * y + 1) +
                noise.at(2 * x + 1, 2 * y + 1)) /
               4;
    }));
    // With equal sizes every pixel comes through unchanged.
    EXPECT_EQ(mcvResizeGray(buffer, 3000, noise.data(), 300, 41, noise.pitch, same.data(), 300, 41, same.pitch), 0);
    EXPECT_TRUE(same.is([&](int x, int y, int) { return noise.at(x, y); }));
}
