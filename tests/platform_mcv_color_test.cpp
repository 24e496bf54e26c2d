// Hue, saturation and lightness, differences and flow sums, colour tables and tones.
#include "platform/mcv/optional/color_table.h"
#include "platform/mcv/optional/differences.h"
#include "platform/mcv/optional/hsl.h"
#include "platform_plane.h"

namespace {

// Arguments go in as blue, green, red; the result comes back as hue, saturation, lightness.
cv::Vec3i hslOf(uint32_t b, uint32_t g, uint32_t r) {
    uint8_t out[3];
    mcvPixelBGRToHSL(b, g, r, out);
    return {out[0], out[1], out[2]};
}

}  // namespace

TEST(Hsl, MeasuresHueOnACircleCutAtRed) {
    using cv::Vec3i;
    // The circle has 256 steps, so green sits at 256 / 3 = 85 and blue at 170. Lightness is the
    // mean of the largest and smallest channel, 127.5 rounded up to 128.
    EXPECT_EQ(hslOf(0, 0, 255), Vec3i(0, 255, 128));
    EXPECT_EQ(hslOf(0, 255, 0), Vec3i(85, 255, 128));
    EXPECT_EQ(hslOf(255, 0, 0), Vec3i(170, 255, 128));
    // Grey has no hue; the expected 170 is a fixed fallback, paired with saturation 0.
    EXPECT_EQ(hslOf(77, 77, 77), Vec3i(170, 0, 77));
    // A trace of blue puts this red about 1.7 steps below zero. The hue is clamped to 0 and does
    // not wrap round to 254.
    EXPECT_EQ(hslOf(10, 0, 255)[0], 0);
    EXPECT_EQ(hslOf(0, 255, 255)[0], 43);
}

TEST(Hsl, ReadsItsFormats) {
    Plane bgr = Plane::noise(11, 4, 3), hsl(11, 4, 3);
    // Height comes before width in these calls: 4 rows of 11 pixels.
    EXPECT_EQ(mcvCvtBGR24ToHSL(bgr.data(), hsl.data(), 4, 11, bgr.pitch, hsl.pitch), 0);
    EXPECT_TRUE(hsl.is([&](int x, int y, int c) {
        return hslOf(uint32_t(bgr.at(x, y, 0)), uint32_t(bgr.at(x, y, 1)), uint32_t(bgr.at(x, y, 2)))[c];
    }));
    EXPECT_EQ(mcvCvtBGR24ToHSL(bgr.data(), hsl.data(), 4, 2, bgr.pitch, hsl.pitch), -2);

    // Five and six bit channels are shifted up with zeros below, so full red is 31 * 8 = 248 and
    // full green 63 * 4 = 252. The same word 0xF800 is red to one reader and blue to the other.
    const uint16_t words[9] = {0xFFFF, 0xF800, 0x07E0, 0x001F};
    uint8_t out[48];
    auto pixel = [&](int i) { return cv::Vec3i(out[3 * i], out[3 * i + 1], out[3 * i + 2]); };
    EXPECT_EQ(mcvCvtRGB565ToHSL(words, out, 3, 3, 6, 9), 0);
    EXPECT_EQ(pixel(0), hslOf(248, 252, 248));
    EXPECT_EQ(pixel(1), hslOf(0, 0, 248));
    EXPECT_EQ(mcvCvtBGR565ToHSL(words, out, 3, 3, 6, 9), 0);
    EXPECT_EQ(pixel(1), hslOf(248, 0, 0));
    EXPECT_EQ(pixel(2), hslOf(0, 252, 0));

    Plane y(4, 4, 1, 128), u(2, 2, 1, 128), v(2, 2, 1, 128);
    // This one V sample covers pixels 2 and 3 of the first two rows. Red is 128 + 140.3, clamped
    // to 255, green 128 - 71.4 = 56.6, rounded to 57, and blue stays 128.
    v.row(0)[1] = 228;  // red: 1.403 * 100 up, 0.714 * 100 down for green
    EXPECT_EQ(mcvCvtI420ToHSL(y.data(), u.data(), v.data(), 4, 4, out, y.pitch, u.pitch, 4 * 3), 0);
    EXPECT_EQ(pixel(0), cv::Vec3i(170, 0, 128));
    EXPECT_EQ(pixel(2), hslOf(128, 57, 255));
}

TEST(Differences, AreTakenPerPixel) {
    Plane a = Plane::noise(35, 6, 1, 1), b = Plane::noise(35, 6, 1, 2), c = Plane::noise(35, 6, 1, 3), dst(35, 6);
    EXPECT_EQ(mcvAbsDiff(a.data(), b.data(), 35, 6, a.pitch, dst.data()), 0);
    EXPECT_TRUE(dst.is([&](int x, int y, int) { return std::abs(a.at(x, y) - b.at(x, y)); }));
    // How far c is from the nearer of a and b: with 10, 50 and 42 the result is 8.
    auto smaller = [&](int x, int y) {
        return std::min(std::abs(a.at(x, y) - c.at(x, y)), std::abs(b.at(x, y) - c.at(x, y)));
    };
    EXPECT_EQ(mcvMinAbsDiff3(a.data(), a.pitch, b.data(), b.pitch, c.data(), c.pitch, 35, 6, dst.data(), dst.pitch), 0);
    EXPECT_TRUE(dst.is([&](int x, int y, int) { return smaller(x, y); }));
    // Left, top, right, bottom, with the last two inclusive, so 18 x 4 pixels. dst still holds the
    // whole-image result, and the zeros expected outside prove that the call clears what lies
    // there.
    const int32_t rect[] = {3, 1, 20, 4};
    EXPECT_EQ(
        mcvMinAbsDiff3Rect(a.data(), a.pitch, b.data(), b.pitch, c.data(), c.pitch, 35, 6, dst.data(), dst.pitch, rect),
        0);
    EXPECT_TRUE(dst.is([&](int x, int y, int) { return x >= 3 && x <= 20 && y >= 1 && y <= 4 ? smaller(x, y) : 0; }));
    EXPECT_EQ(mcvMinAbsDiff3(a.data(), a.pitch, b.data(), b.pitch, c.data(), c.pitch, 0, 6, dst.data(), dst.pitch), -2);
}

TEST(FlowSums, WeighMismatchByGradient) {
    Plane I = Plane::noise(4, 4);
    // A constant J makes the result independent of the fractions 77 and 200, since blending equal
    // values gives 100 again. Its fifth row leaves room for a neighbour below the 4 x 4 patch.
    const std::vector<uint8_t> J(size_t(I.pitch) * 5, 100);
    std::vector<int32_t> grad(4 * 8);
    // Gradients alternate x and y, here 1 and 2 at every pixel. Over 16 pixels the tensor is then
    // 16, 32 and 64, and by is twice bx. Mismatches carry a factor of 256.
    for (size_t i = 0; i < grad.size(); ++i) grad[i] = i % 2 ? 2 : 1;
    int32_t bx, by, gxx, gxy, gyy, sum = 0;
    for (int i = 0; i < 16; ++i) sum += (I.at(i % 4, i / 4) - 100) * 256;
    EXPECT_EQ(
        mcvFlowMismatchTensor(I.data(), J.data(), I.pitch, 4, 4, grad.data(), 8, 77, 200, &bx, &by, &gxx, &gxy, &gyy),
        0);
    EXPECT_EQ(cv::Vec4i(bx, by, gxx, gxy), cv::Vec4i(sum, 2 * sum, 16, 32));
    EXPECT_EQ(gyy, 64);
    // 256 puts the full weight on the pixel itself, so an image compared with itself has no
    // mismatch.
    EXPECT_EQ(mcvFlowMismatch(I.data(), I.data(), I.pitch, 3, 3, grad.data(), 8, 256, 256, &bx, &by), 0);
    EXPECT_EQ(bx, 0);
    EXPECT_EQ(mcvFlowMismatch(I.data(), nullptr, I.pitch, 3, 3, grad.data(), 8, 256, 256, &bx, &by), -1);
}

TEST(ColorTable, IsIndexedByTheTopBits) {
    Plane y = Plane::noise(10, 4, 1, 1), u = Plane::noise(5, 4, 1, 2), v = Plane::noise(5, 4, 1, 3), out(10, 4, 1, 77);
    ImageDesc image = {
        PIXFMT_I422H, 10, 4, {y.data(), u.data(), v.data(), out.data()}, {y.pitch, u.pitch, v.pitch, out.pitch}};
    std::vector<uint64_t> table(8192);
    // The index takes 3 bits of Y and 5 each of U and V, 8192 entries in all. Y 200, U 100, V 50
    // give (6 * 32 + 12) * 32 + 6 = 6534. The set bits above the low byte check that only that
    // byte reaches the output.
    for (size_t i = 0; i < table.size(); ++i) table[i] = 0xABC00 + (i * 37 & 255);
    auto entry = [&](int x, int r) {
        return ((y.at(x, r) / 32 * 32 + u.at(x / 2, r) / 8) * 32 + v.at(x / 2, r) / 8) * 37 & 255;
    };
    const int32_t rect[] = {1, 1, 8, 2};
    EXPECT_EQ(mcvLutMapI422H(&image, table.data(), rect), 0);
    EXPECT_TRUE(out.is([&](int x, int r, int) { return x >= 1 && x <= 8 && (r == 1 || r == 2) ? entry(x, r) : 0; }));
    EXPECT_EQ(mcvLutMapI422HHalf(&image, table.data()), 0);
    // The half version looks up one pixel per 2 x 2 block, the upper left, and writes its value to
    // all four.
    EXPECT_TRUE(out.is([&](int x, int r, int) { return entry(x & ~1, r & ~1); }));
    image.format = PIXFMT_I420;
    EXPECT_EQ(mcvLutMapI422H(&image, table.data(), nullptr), -1);
}

TEST(MaskedTone, FollowsTheMask) {
    std::vector<uint8_t> image(8 * 6, 100), mask(8 * 4, 0);
    std::vector<uint32_t> tones(256, 200);
    // Bytes 0 to 31 are luma, and the chroma pairs follow with V first.
    for (size_t i = 32; i < 48; i += 2) image[i] = 160;  // V; U is 100
    // The mask covers columns 2 and 3 of rows 0 and 1, one whole chroma block, whose pair is bytes
    // 34 and 35. Full mask brings luma to 199, one short of the table's 200.
    mask[2] = mask[3] = mask[10] = mask[11] = 255;
    const std::vector<uint8_t> before = image;
    const McvToneImage tone = {8, 4, 8, 8, image.data()};
    EXPECT_EQ(mcvMaskedToneNV21(&tone, mask.data(), 8, tones.data(), 256), 0);
    for (size_t i = 0; i < 32; ++i) EXPECT_EQ(image[i], mask[i] ? 199 : 100) << i;
    for (size_t i = 32; i < 48; ++i) {
        const int change = image[i] - before[i];
        if (i == 34 || i == 35)
            EXPECT_TRUE(change > 0 && change <= 9) << i;
        else
            EXPECT_EQ(change, 0) << i;
    }
}
