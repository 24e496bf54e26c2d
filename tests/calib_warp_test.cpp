// Warps by a homography, and the alignment of both views before matching.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "calib/optional/geometry_tools.h"
#include "calib/optional/work_sizes.h"
#include "calib/perspective_warp.h"
#include "support/scene.h"

namespace {

// Checks warps of gray, two-plane and 32-bit images by a 3 x 3 homography, and the joint alignment
// of two views, against results worked out in the tests. Images are filled with reproducible noise
// or a ramp, warped into a second image, and then compared through matrix views that share the
// image memory. A homography given to the forward warp takes source positions to result positions,
// while the by-inverse variants take the opposite direction. Guard bytes around the results show
// whether a call wrote outside its planes. Return codes are part of what is pinned: 0 for success,
// other numbers for refused input.
scene::Image randomImage(uint32_t format, int width, int height) {
    const int bytes = format == PIXFMT_GRAY32 ? 4 : 1;
    scene::Image image(format == PIXFMT_GRAY32 ? uint32_t(PIXFMT_GRAY) : format, width * bytes, height);
    image.desc.format = format;
    image.desc.width = width;
    std::mt19937 random(width);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width * bytes; ++x) {
            image.desc.plane[0][y * image.desc.pitch[0] + x] = uint8_t(random() >> 24);
            if (y < height / 2 && image.desc.plane[1])
                image.desc.plane[1][y * image.desc.pitch[1] + x] = uint8_t(random() >> 24);
        }
    return image;
}

cv::Mat homography(double a, double b, double c, double d, double e, double f, double g = 0, double h = 0) {
    return (cv::Mat_<double>(3, 3) << a, b, c, d, e, f, g, h, 1);
}

// Wraps the image memory without copying, so assigning a number to the returned matrix fills the
// image itself. Widths are in bytes: a 32-bit pixel counts as four columns. Index 1 halves the
// rows but keeps the row length, since a chroma row holds interleaved pairs at half the horizontal
// resolution.
cv::Mat plane(const scene::Image& image, int index = 0) {
    const int bytes = image.desc.format == PIXFMT_GRAY32 ? 4 : 1;
    return {image.desc.height >> index, image.desc.width * bytes, CV_8U, image.desc.plane[index],
            size_t(image.desc.pitch[index])};
}

// The comparison yields a one-channel byte mask for one-channel input, which countNonZero
// requires, so the result counts differing bytes rather than pixels.
int different(const cv::Mat& a, const cv::Mat& b) {
    cv::Mat out = a != b;
    return cv::countNonZero(out);
}

TEST(PerspectiveWarp, WholePixelShiftsAreCopies) {
    for (const uint32_t format : {PIXFMT_GRAY, PIXFMT_NV12, PIXFMT_NV21, PIXFMT_GRAY32}) {
        SCOPED_TRACE(format);
        const int bytes = format == PIXFMT_GRAY32 ? 4 : 1;
        const scene::Image src = randomImage(format, 120, 100);
        scene::Image dst = randomImage(format, 120, 100);
        // The noise is seeded by the width, so source and result start out with equal contents.
        // The constant fill makes untouched pixels recognisable.
        plane(dst) = 7;
        const cv::Mat shift = homography(1, 0, -6, 0, 1, 4);
        ASSERT_EQ(caliWarpPerspective(nullptr, &src.desc, &dst.desc, &shift, 1), 0u);
        // The shift takes (x, y) to (x - 6, y + 4), so result column 0 comes from source column 6
        // and result row 4 from source row 0. That leaves 120 - 6 = 114 columns and 100 - 4 = 96
        // rows in common.
        const cv::Rect to(0, 4, 114 * bytes, 96), from(6 * bytes, 0, 114 * bytes, 96);
        EXPECT_EQ(different(plane(dst)(to), plane(src)(from)), 0);
        // Pixels whose source lies outside the image must keep their old value instead of being
        // cleared.
        EXPECT_EQ(cv::countNonZero(plane(dst).rowRange(0, 4) != 7), 0);
        EXPECT_EQ(cv::countNonZero(plane(dst).colRange(114 * bytes, 120 * bytes) != 7), 0);
        if (dst.desc.plane[1]) {
            // Four luma rows are two chroma rows. Six luma columns are three chroma pairs of two
            // bytes, so the horizontal offset stays 6 bytes.
            EXPECT_EQ(different(plane(dst, 1)(cv::Rect(0, 2, 114, 48)), plane(src, 1)(cv::Rect(6, 0, 114, 48))), 0);
        }
        EXPECT_TRUE(dst.guardsIntact());
    }
}

// A ramp stays a ramp: each pixel holds its source position's value, to the accuracy of the fixed-point scheme.
TEST(PerspectiveWarp, SamplesWhereTheHomographyPoints) {
    scene::Image src(PIXFMT_GRAY, 120, 100);
    // Values run from 1 to 119 + 99 + 1 = 219, so they fit a byte and never are 0. A zero in the
    // result can therefore stand for a pixel that was not drawn.
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 120; ++x) src.desc.plane[0][y * src.desc.pitch[0] + x] = uint8_t(x + y + 1);
    std::mt19937 random(5);
    std::uniform_real_distribution<double> one(-1, 1);
    double worst = 0;
    int drawn = 0;
    for (int i = 0; i < 100; ++i) {
        const double angle = 0.03 * one(random), scale = 1 + 0.05 * one(random);
        const double c = scale * std::cos(angle), s = scale * std::sin(angle);
        const cv::Mat h = homography(c, -s, 5 * one(random), s, c, 5 * one(random), 1e-4 * one(random));
        // The homography leads from source to result, so its inverse finds the source position of
        // a result pixel.
        const cv::Matx33d m = cv::Matx33d(h).inv();
        scene::Image dst(PIXFMT_GRAY, 120, 100);
        ASSERT_EQ(caliWarpPerspective(nullptr, &src.desc, &dst.desc, &h, WARP_BILINEAR), 0u);
        for (int y = 0; y < 100; ++y)
            for (int x = 0; x < 120; ++x) {
                const int value = dst.desc.plane[0][y * dst.desc.pitch[0] + x];
                if (!value) continue;
                // On the ramp only the sum of the two source coordinates matters. Both share one
                // denominator, so their numerators can be added before the division.
                const double want = ((m(0, 0) + m(1, 0)) * x + (m(0, 1) + m(1, 1)) * y + m(0, 2) + m(1, 2)) /
                                        (m(2, 0) * x + m(2, 1) * y + m(2, 2)) +
                                    1;
                worst = std::max(worst, std::abs(value - want));
                ++drawn;
            }
    }
    EXPECT_LT(worst, 1.25);
    // Skipping zeros would let an empty result pass, so at least 80% of the 1,200,000 pixels, more
    // than 960,000, must have been drawn.
    EXPECT_GT(drawn, 100 * 120 * 100 * 8 / 10);
}

TEST(PerspectiveWarp, OddHomographiesStaySafe) {
    const scene::Image src = randomImage(PIXFMT_NV21, 123, 75);
    scene::Image dst(PIXFMT_NV21, 123, 75);
    const cv::Mat singular = cv::Mat::zeros(3, 3, CV_64F), mirror = homography(-1, 0, 122, 0, 1, 0);
    ASSERT_EQ(caliWarpPerspective(nullptr, &src.desc, &dst.desc, &mirror, WARP_BILINEAR), 0u);
    EXPECT_EQ(cv::countNonZero(plane(dst)), 0);  // every block folds over
    ASSERT_EQ(caliWarpPerspective(nullptr, &src.desc, &dst.desc, &singular, WARP_BILINEAR), 0u);
    // The mirror call left the luma at zero, so equality here shows that the singular matrix
    // caused a plain copy of the source.
    EXPECT_EQ(different(plane(dst), plane(src)), 0);

    // From gentle to absurd. Sources without a byte to spare, and guard bytes around the results, tell on any stray
    // access.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> one(-1, 1);
    for (int i = 0; i < 2000; ++i) {
        // The exponent runs from -7 to 1, so the deviation from the identity ranges from a
        // ten-millionth to ten.
        const double wild = std::pow(10, 4 * one(random) - 3);
        cv::Mat h = homography(1 + wild * one(random), wild * one(random), 100 * wild * one(random), wild * one(random),
                               1 + wild * one(random), 100 * wild * one(random), 0.01 * wild * one(random),
                               0.01 * wild * one(random));
        // Every hundredth round spoils one entry, counted row by row: round 99 puts NaN in entry
        // 0, round 199 puts 1e300 in entry 1. Nine is odd, so within 18 such rounds each entry
        // gets both values.
        if (i % 100 == 99) h.at<double>(i / 100 % 9) = i % 200 == 99 ? NAN : 1e300;
        // Widths run from 1 to 90 and heights from 1 to 64 in steps of 7. A height of 1 leaves no
        // chroma row at all.
        const int width = 1 + i % 90, height = 1 + i * 7 % 70;
        const uint32_t format = i % 3 == 0 ? PIXFMT_GRAY : PIXFMT_NV12;
        std::vector<uint8_t> luma(width * height), chroma(width * (height / 2));
        ImageDesc from = {};
        imgDescNV21FromPlanes(&from, luma.data(), width, chroma.data(), width, height, width);
        from.format = format;
        scene::Image to(format, width, height);
        EXPECT_EQ(caliWarpPerspective(nullptr, &from, &to.desc, &h, 1 + i % 2), 0u);
        ASSERT_TRUE(to.guardsIntact()) << i << ": " << h;
    }
    EXPECT_EQ(caliWarpPerspective(nullptr, &src.desc, &dst.desc, nullptr, 2), 2u);
}

TEST(PerspectiveWarp, GoesBackByTheInverse) {
    const int width = 64, height = 48;
    std::vector<uint32_t> wide(width * height), wideOut(width * height, 5);
    std::vector<uint8_t> narrow(width * height), narrowOut(width * height, 5);
    // Values from 1 to 251 never are 0, so 0 in the output means "outside". Shifting by 20 bits
    // puts them beyond the low 16 bits, which shows that wide elements are carried whole.
    for (int i = 0; i < width * height; ++i) wide[i] = (narrow[i] = uint8_t(i % 251 + 1)) << 20;
    const double M[9] = {1, 0, 3, 0, 1, -2, 0, 0, 1};  // takes (x + 3, y - 2)
    ASSERT_EQ(caliWarpByInverseA(nullptr, narrow.data(), width, narrowOut.data(), width, height, width, M, 1), 0u);
    ASSERT_EQ(caliWarpByInverseB(nullptr, wide.data(), width, wideOut.data(), width, height, width, M, 1), 0u);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // Here the matrix leads from output to source. Output (0, 2) reads source (3, 0),
            // while columns from 61 on and the first two rows have no source and must become 0,
            // overwriting the initial 5.
            const uint8_t want = x + 3 < width && y >= 2 ? narrow[(y - 2) * width + x + 3] : 0;
            ASSERT_EQ(narrowOut[y * width + x], want);
            ASSERT_EQ(wideOut[y * width + x], uint32_t(want) << 20);
        }
    EXPECT_EQ(caliWarpByInverseB(nullptr, wide.data(), width, wideOut.data(), width, height, width, M, 2), 2u);
}

TEST(AlignViews, MirrorsBeyondTheFrame) {
    const int width = 180, height = 120;  // the last block of a row sticks out
    const scene::Image a = randomImage(PIXFMT_NV21, width, height), b = randomImage(PIXFMT_GRAY, width, height);
    scene::Image aOut(PIXFMT_NV21, width, height), bOut(PIXFMT_GRAY, width, height), cOut(PIXFMT_GRAY, width, height);
    const cv::Mat same = cv::Mat::eye(3, 3, CV_64F), larger = homography(0.95, 0, 4, 0, 0.95, 3);
    // The two-channel views share the chroma bytes, so a row of 180 bytes appears as 90 pairs.
    const cv::Mat pairs = plane(a, 1).reshape(2), pairsOut = plane(aOut, 1).reshape(2);
    auto align = [&](const cv::Mat& M1, const cv::Mat& M2) {
        return caliAlignSecondViewA(nullptr, M1.ptr<double>(), M2.ptr<double>(), plane(a), pairs, plane(b), plane(aOut),
                                    pairsOut, plane(bOut));
    };
    ASSERT_EQ(a.desc.pitch[0], width);
    ASSERT_EQ(align(same, same), 0u);
    EXPECT_EQ(different(plane(aOut), plane(a)) + different(plane(aOut, 1), plane(a, 1)), 0);
    EXPECT_EQ(different(plane(bOut), plane(b)), 0);

    // A smaller picture: the frame around it is filled too, in both views and the mask.
    plane(aOut) = plane(bOut) = 0;
    const cv::Mat white(height, width, CV_8U, cv::Scalar(255));
    const double* M = larger.ptr<double>();
    ASSERT_EQ(caliAlignSecondViewB(nullptr, M, M, plane(a), pairs, plane(b), white, plane(aOut), pairsOut, plane(bOut),
                                   plane(cOut)),
              0u);
    // Any blend of 255 with 255 is 255, so a single other value would reveal a pixel of the mask
    // that was not filled from the picture or its mirror image.
    EXPECT_EQ(cv::countNonZero(plane(cOut) == 255), width * height);
    EXPECT_LT(width * height - cv::countNonZero(plane(aOut)), width * height / 50);
    // The picture itself may hold zeros, about one noise byte in 256, or 84 of 21,600. The limit
    // of 432 leaves room for them but not for an unfilled frame.
    EXPECT_LT(width * height - cv::countNonZero(plane(bOut)), width * height / 50);
    EXPECT_TRUE(aOut.guardsIntact() && bOut.guardsIntact() && cOut.guardsIntact());

    // A shift by 179 of 180 columns leaves a single column of overlap, which must be refused with
    // code 5.
    const cv::Mat away = homography(1, 0, width - 1, 0, 1, 0);
    EXPECT_EQ(align(larger, away), 5u);
}

TEST(PerspectiveWarp, AsksForEnoughRoom) {
    const ImgRect bounds = {-7, 2, 650, 470};
    EXPECT_EQ(caliWarpMargin(640, 480, &bounds), 12);
    EXPECT_EQ(caliWarpWorkSize(640, 480), 3960);
    // Only a lower bound, 14,341,280 in total, so the work size may grow without breaking the
    // test, unlike the two exact figures above.
    EXPECT_GE(caliAlignWorkSize(1280, 960, true), 5280 + 2240 * 2560 * 2 + 1280 * 1120 * 2);
}

}  // namespace
