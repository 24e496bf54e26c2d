// The disc blur against sums taken pixel by pixel.
#include "render/optional/step_names.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace {

TEST(Aperture, DiscsCoverTheirPixels) {
    const struct {
        uint32_t radius, area;
    } cases[] = {{1, 5},   {2, 13},   {3, 37},    {4, 57},    {5, 97},   {6, 129},
                 {7, 145}, {12, 437}, {21, 1369}, {22, 1513}, {35, 3849}};
    // The areas don't follow pi * r * r: radius 6 covers 129 pixels, more than 113, and radius 7
    // covers 145, fewer than 154.
    for (const auto& c : cases) EXPECT_EQ(bokehBuildAperture(100, c.radius).area, c.area) << c.radius;
    EXPECT_EQ(bokehBuildApertureSet(45, 100).size(), 22u);
    EXPECT_EQ(bokehBuildApertureSet(45, 100).front().radius, 1u);
}

TEST(Aperture, BlocksAreFlatWhenNearlyEqual) {
    const uint8_t blur[] = {10, 10, 11, 12, 10, 10, 10, 13};
    uint8_t flags[2];
    // 0 stands for flat. Both blocks have the rounded mean 11; 12 is 1 away from it, but 13 is 2
    // away, which is too far. The edge version below is stricter and marks both.
    bokehReduceFlat(blur, 2, flags);
    EXPECT_TRUE(flags[0] == 0 && flags[1] == 255);
    bokehReduceEdge(blur, 2, flags);
    EXPECT_TRUE(flags[0] == 255 && flags[1] == 255);
}

TEST(Aperture, LevelsFollowTheBlurValue) {
    // Start 10, four discs, 2 blur values from one level to the next. 11 is half a level above the
    // start, so its fraction is half of 65536; 255 ends at the last disc, index 3.
    const BlurLevelTable t = bokehBlurLevelTable(10, 4, 2.0f);
    EXPECT_EQ(t.level[9], -2);   // just below the start
    EXPECT_EQ(t.level[10], -1);  // at the start: sharp when mixed
    EXPECT_EQ(t.fraction[10], 0);
    EXPECT_EQ(t.fraction[11], 32768);
    EXPECT_EQ(t.level[12], 0);
    EXPECT_EQ(t.level[255], 3);
}

// The reciprocal as Arm processors estimate it.
float estimatedReciprocal(float value) {
    uint32_t bits;
    std::memcpy(&bits, &value, 4);
    // Uses the top 8 bits of the mantissa: 1 gives a = 513, r = 511 and the result 511/512, a
    // little too small. The sign bit isn't masked off the exponent, so the value must be positive,
    // and not zero.
    const uint32_t a = 2 * (256 + (bits >> 15 & 255)) + 1, r = (524288 / a + 1) >> 1;
    bits = (253 - (bits >> 23)) << 23 | (r - 256) << 15;
    std::memcpy(&value, &bits, 4);
    return value;
}

// What a kernel does between two disc sizes and in flat blocks.
struct Kernel {
    const char* name;
    void (*blur)(const DiscBlurArgs&);
    int channels;
    // Whether a pixel between two disc sizes mixes both: never, where the blend mask is set, or
    // always. Without mixing it takes the smaller disc.
    enum Mixing { Never, Masked, Always } mixing;
    enum { Copied, Estimated, Exact } sharpBlocks;  // flat, between sharp and the smallest disc
    // How flat blocks divide from the smallest disc up: exactly, or by the estimated reciprocal.
    bool exactBlocks;
    int pixelBits, blockBits;
};

struct Scene {
    // blurMap and weights are larger than values by the number of channels along each axis: with
    // two channels, 2 x 2 of their elements belong to one pair.
    cv::Mat blurMap, weights, values, blendMask;
    std::vector<ApertureKernel> discs;
    BlurLevelTable levels;
};

Scene makeScene(int width, int height, int channels) {
    cv::RNG rng(7);
    Scene s;
    // Ramps with flat stretches, and noise in every fourth row.
    s.blurMap.create(height * channels, width * channels, CV_8U);
    for (int y = 0; y < s.blurMap.rows; ++y)
        for (int x = 0; x < s.blurMap.cols; ++x)
            s.blurMap.at<uint8_t>(y, x) = uint8_t(y % 4 == 3 ? rng.uniform(0, 90) : 1 + x / 7 % 90);
    s.weights.create(s.blurMap.size(), CV_16S);
    rng.fill(s.weights, cv::RNG::UNIFORM, 0, 400);
    if (width > 100) s.weights.colRange(0, 30).setTo(0);  // discs without any weight
    s.values.create(height, width, CV_8UC(channels));
    rng.fill(s.values, cv::RNG::UNIFORM, 0, 256);
    s.blendMask.create(height, width, CV_8U);
    rng.fill(s.blendMask, cv::RNG::UNIFORM, 0, 2);
    s.discs = bokehBuildApertureSet(19, discRowElements(19));
    s.levels = bokehBlurLevelTable(5, int(s.discs.size()), 7.3f);
    double most;
    cv::minMaxLoc(s.blurMap, nullptr, &most);
    s.levels.level[size_t(most)] = -2;  // the second of two passes can leave sharp what the first has blurred
    return s;
}

uint32_t pairWeight(const Scene& s, int x, int y) {
    const int16_t *p = s.weights.ptr<int16_t>(2 * y) + 2 * x, *q = s.weights.ptr<int16_t>(2 * y + 1) + 2 * x;
    return uint32_t(p[0] + p[1] + q[0] + q[1] + 2) >> 2;
}

bool isFlat(const uint8_t* v) {
    // The rounded mean makes the test lopsided: 10, 10, 10, 12 has the mean 11 and is flat; 10,
    // 12, 12, 12 has the mean 12 and isn't, as 10 is 2 below.
    const int mean = (v[0] + v[1] + v[2] + v[3] + 2) >> 2;
    return *std::max_element(v, v + 4) - mean < 2 && mean - *std::min_element(v, v + 4) < 2;
}

int discMean(const Scene& s, int x, int y, int channel, int disc, bool exact) {
    uint32_t weight = 0, sum = 0;
    const std::vector<int32_t>& r = s.discs[size_t(disc)].rects;
    // A rectangle is four offsets from the pixel: first and end row, first and end column, ends
    // excluded. Overlapping rectangles would count pixels twice.
    for (size_t i = 0; i < r.size(); i += 4)
        for (int v = y + r[i]; v < y + r[i + 1]; ++v)
            for (int u = x + r[i + 2]; u < x + r[i + 3]; ++u) {
                int py = v, px = u;
                if (s.values.channels() == 2) {
                    // Chroma mirrors the picture at its borders without repeating the edge pixel,
                    // so -1 reads 1; luma leaves outside pixels out of both sums.
                    py = cv::borderInterpolate(v, s.values.rows, cv::BORDER_REFLECT_101);
                    px = cv::borderInterpolate(u, s.values.cols, cv::BORDER_REFLECT_101);
                } else if (v < 0 || u < 0 || v >= s.values.rows || u >= s.values.cols) {
                    continue;
                }
                const uint32_t w =
                    s.values.channels() == 1 ? uint32_t(s.weights.at<int16_t>(py, px)) : pairWeight(s, px, py);
                weight += w;
                sum += w * s.values.ptr(py)[px * s.values.channels() + channel];
            }
    if (!weight) return 0;
    if (s.values.channels() == 2) return int((sum + weight / 2) / weight);
    // Luma rounds down where chroma rounds to nearest. The estimate can lose one more: 7 / 1
    // becomes 6.99 and then 6.
    return int(exact ? sum / weight : uint32_t(float(sum) * estimatedReciprocal(float(weight))));
}

int expected(const Scene& s, const Kernel& k, int x, int y, int channel) {
    // The blur map is judged eight bytes at a time, in two blocks of four. With one channel, x =
    // 13 is in group 8 and block 12.
    const int c = k.channels, group = x / (8 / c) * (8 / c), block = x / (4 / c) * (4 / c);
    const uint8_t* row = s.blurMap.ptr(y * c) + group * c;
    // Both blocks must be flat and the group whole: of 413 columns the last 5 go pixel by pixel.
    // The width is checked first, so isFlat doesn't read beyond the row.
    const bool flat = group + 8 / c <= s.values.cols && isFlat(row) && isFlat(row + 4);
    // A flat block takes its level and fraction from its first pixel.
    const int from = flat ? block : x;
    const uint8_t blur = s.blurMap.at<uint8_t>(y * c, from * c);
    const int level = s.levels.level[blur], bits = flat ? k.blockBits : k.pixelBits;
    const int f = s.levels.fraction[blur] >> (16 - bits);
    const uint8_t* mask = s.blendMask.ptr(y);
    // Under a mask, the first and fourth pixel decide for a flat block; one set between them has
    // no effect.
    bool mixed = k.mixing == Kernel::Always || (k.mixing == Kernel::Masked && (mask[from] || (flat && mask[from + 3])));
    const int source = s.values.ptr(y)[x * c + channel];
    if (level <= -2 || (level == -1 && (!mixed || (flat && k.sharpBlocks == Kernel::Copied)))) return source;
    const bool exact = !flat || (level < 0 ? k.sharpBlocks == Kernel::Exact : k.exactBlocks);
    // Between sharp and the smallest disc, the source pixel takes the place of the smaller disc.
    const int near = level < 0 ? source : discMean(s, x, y, channel, level, exact);
    if (!mixed || level + 1 == int(s.discs.size())) return near;
    const int far = discMean(s, x, y, channel, level + 1, exact);
    // The shares add up to 1 << bits, and half of that is added to round: with 14 bits and f =
    // 8192, 10 and 13 give 12.
    return int((int64_t((1 << bits) - f) * near + int64_t(f) * far + (1 << (bits - 1))) >> bits);
}

class DiscBlur : public testing::TestWithParam<Kernel> {};

TEST_P(DiscBlur, EqualsSumsOverEveryPixelOfTheDisc) {
    const Kernel& k = GetParam();
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    // Wider than a tile, with an unfinished group at the end; and smaller than its discs.
    for (const cv::Size size : {cv::Size(413, 37), cv::Size(6, 4)}) {
        const Scene s = makeScene(size.width, size.height, k.channels);
        cv::Mat out(size, s.values.type());
        k.blur({pool.get(), nullptr, s.blurMap, s.weights, s.values, s.values, out,
                k.mixing == Kernel::Masked ? &s.blendMask : nullptr, s.discs, s.levels});
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x)
                for (int c = 0; c < k.channels; ++c)
                    ASSERT_EQ(out.ptr(y)[x * k.channels + c], expected(s, k, x, y, c)) << x << ", " << y << ", " << c;
    }
}

INSTANTIATE_TEST_SUITE_P(
    All, DiscBlur,
    testing::Values(Kernel{"Table", bokehTableBlur, 1, Kernel::Masked, Kernel::Copied, false, 14, 14},
                    Kernel{"TablePlain", bokehTableBlurPlain, 1, Kernel::Always, Kernel::Exact, false, 14, 14},
                    Kernel{"TableChroma", bokehTableBlurChroma, 2, Kernel::Never, Kernel::Copied, false, 14, 14},
                    Kernel{"Aperture", bokehApertureBlur, 1, Kernel::Masked, Kernel::Exact, true, 16, 16},
                    Kernel{"AperturePlain", bokehApertureBlurPlain, 1, Kernel::Always, Kernel::Estimated, false, 16,
                           14},
                    Kernel{"Type2", bokehTableBlurType2, 1, Kernel::Never, Kernel::Copied, false, 14, 14}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
