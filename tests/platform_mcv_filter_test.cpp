// The mcv filters, integral images, turns and warps of whole images.
#include <cmath>
#include <numeric>
#include <opencv2/imgproc.hpp>

#include "platform/box_mean.h"
#include "platform/mcv/optional/box_filter.h"
#include "platform/mcv/optional/box_filter_more.h"
#include "platform/mcv/optional/filters_3x3.h"
#include "platform/mcv/optional/gauss.h"
#include "platform/mcv/optional/integral.h"
#include "platform/mcv/optional/smooth_3x3.h"
#include "platform/mcv/optional/turn_nv21.h"
#include "platform/mcv/optional/warp_affine.h"
#include "platform_plane.h"

namespace {

// These functions take planes without row padding.
cv::Mat packedNoise(int width, int height) { return Plane::noise(width, height).mat().clone(); }

// The infinity norm is the largest single difference, so one wrong pixel is enough to fail.
bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }

// The descriptor only points into the two planes: what a function writes through it is read back
// from luma and pairs, which must outlive it.
ImageDesc nv21(Plane& luma, Plane& pairs) {
    ImageDesc d = {};
    imgDescNV21FromPlanes(&d, luma.data(), luma.pitch, pairs.data(), pairs.pitch, luma.height, luma.width);
    return d;
}

}  // namespace

TEST(McvBoxFilter, RoundsDownAndWorksInPlace) {
    const uint8_t row[] = {1, 2, 3, 4};
    uint16_t sums[4];
    mcvBoxRowSums(row, sums, 1, 4);
    // The edge pixel is repeated at both ends: 1 + 1 + 2 = 4 on the left and 3 + 4 + 4 = 11 on the
    // right.
    EXPECT_EQ(std::vector<uint16_t>(sums, sums + 4), (std::vector<uint16_t>{4, 6, 9, 11}));

    std::vector<uint32_t> buffer(1000);
    for (int k : {3, 5, 9}) {
        Plane plane = Plane::noise(21, 12);
        cv::Mat expected;
        // The sums have to be taken first, because the filter then overwrites its own source.
        cv::boxFilter(plane.mat(), expected, CV_32S, {k, k}, {-1, -1}, false, cv::BORDER_REPLICATE);
        EXPECT_EQ(mcvBoxFilter(plane.data(), plane.data(), buffer.data(), uint32_t(k), 21, 12, plane.pitch), 0);
        // Both the reciprocal and the product are cut: for k = 3 nine pixels of 255 give 2295 *
        // 932067 >> 23 = 254, not 255.
        const uint64_t reciprocal = (1u << 23) / uint32_t(k * k);
        EXPECT_TRUE(plane.is([&](int x, int y, int) { return uint64_t(expected.at<int>(y, x)) * reciprocal >> 23; }));
    }
    Plane plane = Plane::noise(20, 9);
    EXPECT_EQ(mcvBoxFilter(plane.data(), plane.data(), buffer.data(), 4, 20, 9, plane.pitch), -2);

    Plane yuyv = Plane::noise(20, 9, 2), luma(20, 9);
    const Plane before = yuyv;
    // This header shares luma's memory. Its size and type already fit, so extractChannel writes
    // straight into luma and does not allocate anew.
    cv::Mat extracted = luma.mat();
    cv::extractChannel(yuyv.mat(), extracted, 0);
    // Filtering the extracted luma gives the reference for the interleaved call, which must reach
    // the same values and leave each second byte, the chroma, alone.
    mcvBoxFilter(luma.data(), luma.data(), buffer.data(), 5, 20, 9, luma.pitch);
    EXPECT_EQ(mcvBoxFilterYUYVLuma(yuyv.data(), reinterpret_cast<uint16_t*>(buffer.data()), 5, 20, 9, yuyv.pitch), 0);
    EXPECT_TRUE(yuyv.is([&](int x, int y, int c) { return c ? before.at(x, y, 1) : luma.at(x, y); }));

    Plane banded(20, 9), rounded(20, 9);
    // The last argument is a radius, 2 for a window of 5, where mcvBoxFilter takes the width. This
    // variant rounds, so it is held against imgBoxBlurBands and not against the filter above.
    EXPECT_EQ(mcvBoxFilterBands(nullptr, luma.data(), banded.data(), 20, 9, luma.pitch, banded.pitch, 2), 0);
    imgBoxBlurBands(nullptr, luma.data(), 20, 9, luma.pitch, rounded.data(), rounded.pitch, 2);
    EXPECT_TRUE(banded.is([&](int x, int y, int) { return rounded.at(x, y); }));
}

TEST(McvFilters3x3, TreatTheirBordersDifferently) {
    // The two small sizes have no pixel with neighbours on all sides, so there the framed filters
    // must return the plain source.
    for (cv::Size size : {cv::Size(2, 2), cv::Size(3, 2), cv::Size(23, 14)}) {
        const cv::Mat src = packedNoise(size.width, size.height);
        cv::Mat tmp(size, CV_8U), dst = src.clone(), expected;
        EXPECT_EQ(mcvMax3x3(dst.data, dst.data, tmp.data, size.width, size.height), 0);
        cv::dilate(src, expected, cv::Mat());
        EXPECT_TRUE(same(dst, expected));
        // The filter above worked in place, so the source has to be restored before the next one.
        src.copyTo(dst);
        EXPECT_EQ(mcvMin3x3(dst.data, dst.data, tmp.data, size.width, size.height), 0);
        cv::erode(src, expected, cv::Mat());
        EXPECT_TRUE(same(dst, expected));

        // Inside the border as defined, on it the source.
        auto framed = [&](const cv::Mat& inside) {
            // Only the interior is taken from the OpenCV result, so it does not matter that its
            // functions extend the border in different ways. dst holds the previous filter's
            // output at each call, so the frame has to be right again after every one.
            expected = src.clone();
            if (size.width > 2 && size.height > 2) {
                const cv::Rect inner(1, 1, size.width - 2, size.height - 2);
                inside(inner).copyTo(expected(inner));
            }
            return same(dst, expected);
        };
        EXPECT_EQ(mcvMedian3x3(src.data, dst.data, size.width, size.height), 0);
        cv::Mat median;
        cv::medianBlur(src, median, 3);
        EXPECT_TRUE(framed(median));

        EXPECT_EQ(mcvMean3x3(src.data, dst.data, size.width, size.height, size.width, size.width), 0);
        cv::Mat sums, mean(size, CV_8U), gx, gy, sobel(size, CV_8U);
        cv::boxFilter(src, sums, CV_32S, {3, 3}, {-1, -1}, false);
        cv::Sobel(src, gx, CV_16S, 1, 0);
        cv::Sobel(src, gy, CV_16S, 0, 1);
        for (int i = 0; i < size.area(); ++i) {
            // 28 / 256 is a little below 1 / 9, so the mean comes out dark: nine pixels of 255
            // give 2295 * 28 >> 8 = 251.
            mean.data[i] = uint8_t(sums.ptr<int>()[i] * 28 >> 8);
            // Half the sum of the absolute gradients stands in for the magnitude, limited to 255
            // so that strong edges do not wrap in a byte.
            sobel.data[i] =
                uint8_t(std::min((std::abs(gx.ptr<int16_t>()[i]) + std::abs(gy.ptr<int16_t>()[i])) / 2, 255));
        }
        EXPECT_TRUE(framed(mean));
        EXPECT_EQ(mcvSobel3x3(src.data, dst.data, size.width, size.height), 0);
        EXPECT_TRUE(framed(sobel));
    }
    cv::Mat white(5, 5, CV_8U, cv::Scalar(255)), tmp(5, 5, CV_8U);
    EXPECT_EQ(mcvMean3x3Sep(white.data, white.data, tmp.data, 5, 5), 0);
    // On white each pass loses one to rounding down. Inner pixels go through both passes, side
    // pixels through one and corners through none, hence 253, 254 and 255.
    EXPECT_EQ(white.at<uint8_t>(2, 2), 253);
    EXPECT_EQ(white.at<uint8_t>(0, 2), 254);
    EXPECT_EQ(white.at<uint8_t>(2, 0), 254);
    EXPECT_EQ(white.at<uint8_t>(0, 0), 255);
    // A width of 1 is refused as a size, -2, and a missing scratch buffer as a pointer, -1.
    EXPECT_EQ(mcvMax3x3(white.data, white.data, tmp.data, 1, 5), -2);
    EXPECT_EQ(mcvMax3x3(white.data, white.data, nullptr, 5, 5), -1);
}

TEST(McvGauss, SmoothsInsideAFrameOfThree) {
    cv::Mat src, tmp(15, 20, CV_32F), dst(15, 20, CV_32F), kernel = cv::getGaussianKernel(7, 1.167);
    packedNoise(20, 15).convertTo(src, CV_32F);
    // A 7-tap kernel reaches 3 pixels to each side, so 20 x 15 leaves 14 x 9 pixels whose whole
    // window lies inside the image.
    const cv::Rect inner(3, 3, 14, 9);
    cv::Mat expected;
    cv::sepFilter2D(src, expected, CV_32F, kernel, kernel);
    EXPECT_EQ(mcvGauss7Sep(src.ptr<float>(), dst.ptr<float>(), tmp.ptr<float>(), 20, 15), 0);
    EXPECT_LT(cv::norm(dst(inner), expected(inner), cv::NORM_INF), 0.1);
    // This pixel is in the frame both by row and by column. The 7 x 7 form below is checked at row
    // 2, column 9, which is in the frame by its row alone.
    EXPECT_EQ(dst.at<float>(2, 2), src.at<float>(2, 2));
    EXPECT_EQ(mcvGauss7x7(src.ptr<float>(), dst.ptr<float>(), 20, 15), 0);
    EXPECT_LT(cv::norm(dst(inner), expected(inner), cv::NORM_INF), 0.1);
    EXPECT_EQ(dst.at<float>(2, 9), src.at<float>(2, 9));

    cv::Mat wide(6, 8, CV_16U, cv::Scalar(65535)), wideTmp = wide.clone(), wideDst = wide.clone();
    EXPECT_EQ(mcvGauss7SepU16(wide.ptr<uint16_t>(), wideDst.ptr<uint16_t>(), wideTmp.ptr<uint16_t>(), 8, 6), 0);
    // Weights that added up to more than one would overflow 16 bits on this input.
    EXPECT_NEAR(wideDst.at<uint16_t>(3, 4), 65535, 1);
    EXPECT_EQ(mcvGauss7x7U16(wide.ptr<uint16_t>(), wideDst.ptr<uint16_t>(), 5, 6), -2);
}

TEST(McvPyrDown, MirrorsTheTopAndRepeatsTheOtherEdges) {
    for (cv::Size size : {cv::Size(5, 5), cv::Size(6, 6), cv::Size(41, 30)}) {
        // Odd sizes round up: 5 and 6 both give 3, and 41 gives 21.
        Plane src = Plane::noise(size.width, size.height), dst((size.width + 1) / 2, (size.height + 1) / 2);
        std::vector<uint8_t> tmp(size_t(5 * src.pitch));
        EXPECT_EQ(mcvPyrDown(tmp.data(), src.data(), size.width, size.height, src.pitch, dst.data(), dst.pitch), 0);
        // Reading stops at the last even column and row. For width 6 that is column 4, so column 5
        // is never used, while for width 5 it is the true edge.
        const int weights[] = {1, 4, 6, 4, 1}, right = 2 * (dst.width - 1), bottom = 2 * (dst.height - 1);
        EXPECT_TRUE(dst.is([&](int x, int y, int) {
            int sum = 8;
            for (int j = -2; j <= 2; ++j) {
                // Each row is rounded and cut to 8 bits before the rows are weighed, so there are
                // two roundings; a single one at the end could differ by one.
                int across = 8;
                for (int i = -2; i <= 2; ++i)
                    across +=
                        weights[i + 2] * src.at(std::min(2 * x + i, right), std::min(std::abs(2 * y + j), bottom));
                sum += weights[j + 2] * (across >> 4);
            }
            return sum >> 4;
        }));
    }
}

TEST(McvConvolution, AddsToTheTile) {
    std::vector<int32_t> src(32 * 32), dst(28 * 28, 5), kernel(25, 0);
    std::iota(src.begin(), src.end(), 0);
    // The result is scaled down by 1024, so this weight counts as 2. With a single weight set,
    // each output is twice one source pixel, one row down and two columns right of the window's
    // corner.
    kernel[7] = 2048;  // row 1, column 2
    EXPECT_EQ(mcvConv5x5Tile32(src.data(), dst.data(), kernel.data()), 0);
    EXPECT_EQ(mcvConv5x5Tile32(src.data(), dst.data(), kernel.data()), 0);
    // Two calls add up on top of the initial 5: the source value here is 4 * 32 + 6 = 134, so the
    // tile holds 5 + 4 * 134 = 541.
    EXPECT_EQ(dst[3 * 28 + 4], 5 + 4 * src[4 * 32 + 6]);
    dst.assign(100, 0);
    EXPECT_EQ(mcvConv5x5Tile14(src.data(), dst.data(), kernel.data()), 0);
    // The 14 x 14 tile leaves 10 x 10 outputs, and the last, row 9, column 9, reads source row 10,
    // column 11.
    EXPECT_EQ(dst[99], 2 * src[10 * 14 + 11]);
}

TEST(McvIntegral, SumsFromTheCorner) {
    Plane src = Plane::noise(13, 8);
    // One row and one column more than the image, for the zeros at the top and left. Entry (y + 1,
    // x + 1) is the sum up to and including pixel (x, y).
    cv::Mat expected, table(9, 14, CV_32S);
    cv::integral(src.mat(), expected, CV_32S);
    auto* entries = table.ptr<uint32_t>();
    EXPECT_EQ(mcvIntegral(src.data(), 13, 8, src.pitch, entries, 14 * 4), 0);
    EXPECT_TRUE(same(table, expected));
    // The limits are inclusive, which makes 5 x 5 pixels. Their total stands at the lower right
    // corner, row 5 + 1, column 6 + 1, and the 25 non-zero entries show that the rest of the table
    // was cleared.
    const int32_t rect[] = {2, 1, 6, 5};
    EXPECT_EQ(mcvIntegralRect(src.data(), src.pitch, entries, 14 * 4, 13, 8, rect), 0);
    EXPECT_EQ(table.at<int>(6, 7), int(cv::sum(src.mat()(cv::Rect(2, 1, 5, 5)))[0]));
    EXPECT_EQ(cv::countNonZero(table), 25);
}

TEST(McvBoxBlurYUYV, LeavesTheBorder) {
    // One element of four bytes is a YUYV group, Y U Y V, so odd channels are chroma and even ones
    // the two luma pixels.
    Plane image = Plane::noise(6, 10, 4);  // 12 x 10 pixels
    const Plane before = image;
    std::vector<uint32_t> y(11 * 16), u(11 * 8), v(11 * 8);
    EXPECT_EQ(mcvBoxBlurYUYV(image.data(), y.data(), u.data(), v.data(), image.pitch, 12, 10, 2), 0);
    EXPECT_TRUE(image.is([&](int group, int row, int c) {
        if (row < 2 || row >= 8 || group < 1 || group >= 5) return before.at(group, row, c);
        int sum = c % 2 ? 4 : 8;
        // Windows run from -2 to +1, so they lean up and to the left. Group 2, channel 2 is pixel
        // 5 and averages columns 3 to 6, 16 values; its chroma averages groups 1 and 2 over the
        // same rows, 8 values.
        const int left = c % 2 ? group - 1 : 2 * group + c / 2 - 2;  // pairs, or pixels
        for (int dy = -2; dy < 2; ++dy)
            for (int i = 0; i < (c % 2 ? 2 : 4); ++i)
                sum +=
                    c % 2 ? before.at(left + i, row + dy, c) : before.at((left + i) / 2, row + dy, (left + i) % 2 * 2);
        return c % 2 ? sum >> 3 : sum >> 4;
    }));
    EXPECT_EQ(mcvBoxBlurYUYV(image.data(), y.data(), u.data(), v.data(), image.pitch, 12, 10, 0), -2);
}

TEST(McvTurns, MoveWholeImages) {
    Plane luma = Plane::noise(24, 16), vu = Plane::noise(12, 8, 2);
    ImageDesc src = nv21(luma, vu);
    for (int mode : {1, 2, 3}) {
        // Quarter turns swap width and height; the half turn keeps them.
        Plane y(mode == 2 ? 24 : 16, mode == 2 ? 16 : 24), c(y.width / 2, y.height / 2, 2);
        const ImageDesc dst = nv21(y, c);
        mcvRotateNV21(&src, &dst, mode);
        auto from = [&](const Plane& p, int x, int row, int k) {
            // Mode 1 turns clockwise, as the top left pixel comes from the bottom left; mode 2 is
            // a half turn and mode 3 turns counterclockwise. Keeping k the same demands that V and
            // U stay in order within their pair.
            return mode == 1   ? p.at(row, p.height - 1 - x, k)
                   : mode == 2 ? p.at(p.width - 1 - x, p.height - 1 - row, k)
                               : p.at(p.width - 1 - row, x, k);
        };
        EXPECT_TRUE(y.is([&](int x, int row, int k) { return from(luma, x, row, k); }));
        EXPECT_TRUE(c.is([&](int x, int row, int k) { return from(vu, x, row, k); }));
    }
    Plane y(24, 16), c(12, 8, 2);
    const ImageDesc dst = nv21(y, c);
    EXPECT_EQ(mcvMirrorNV21(&src, &dst), 0);
    EXPECT_TRUE(y.is([&](int x, int row, int) { return luma.at(23 - x, row); }));
    EXPECT_TRUE(c.is([&](int x, int row, int k) { return vu.at(11 - x, row, k); }));
    EXPECT_EQ(mcvFlipNV21(&src, &dst), 0);
    EXPECT_TRUE(y.is([&](int x, int row, int) { return luma.at(x, 15 - row); }));
    EXPECT_TRUE(c.is([&](int x, int row, int k) { return vu.at(x, 7 - row, k); }));
    src.format = PIXFMT_NV12;
    EXPECT_EQ(mcvFlipNV21(&src, &dst), -2);

    Plane even(12, 16);
    // The width given is that of the output, 12 bytes picked from 24.
    EXPECT_EQ(mcvEvenBytes(luma.data(), even.data(), 12, 16, luma.pitch, even.pitch), 0);
    EXPECT_TRUE(even.is([&](int x, int row, int) { return luma.at(2 * x, row); }));
    EXPECT_EQ(mcvEvenBytes(luma.data(), even.data(), 7, 16, luma.pitch, even.pitch), -2);
}

TEST(McvTurns, LeaveOutWhatFillsNoBlock) {
    Plane luma = Plane::noise(12, 10), vu = Plane::noise(6, 5, 2), y(10, 12, 1, 77), c(5, 6, 2, 77);
    const ImageDesc src = nv21(luma, vu), dst = nv21(y, c);
    mcvRotateNV21(&src, &dst, 1);
    // Only whole blocks of 8 x 8 luma pixels and 4 x 4 chroma pairs are turned. Of 12 x 10 that is
    // the upper left 8 x 8, which a clockwise turn puts against the right edge, in columns 2 to 9;
    // the rest keeps its 77.
    EXPECT_TRUE(y.is([&](int x, int row, int) { return row < 8 && x >= 2 ? luma.at(row, 9 - x) : 77; }));
    EXPECT_TRUE(c.is([&](int x, int row, int k) { return row < 4 && x >= 1 ? vu.at(row, 4 - x, k) : 77; }));
}

TEST(McvWarpAffine, ResamplesEveryLayoutAlike) {
    Plane luma = Plane::noise(20, 14), vu = Plane::noise(10, 7, 2), pixels = Plane::noise(20, 14, 4);
    // The matrices lead from source to destination: 10 moves the picture right, and -0.5 makes
    // each output the mean of a pixel and its right neighbour. flat has no inverse, and every
    // output then reads source pixel (0, 0).
    const float identity[] = {1, 0, 0, 0, 1, 0}, right[] = {1, 0, 10, 0, 1, 0}, half[] = {1, 0, -0.5f, 0, 1, 0},
                flat[] = {0, 0, 3, 0, 0, 3};
    Plane out(20, 14), outVu(10, 7, 2), outPixels(20, 14, 4), u(10, 7), v(10, 7), outU(10, 7), outV(10, 7);
    auto warp = [&](const float* m) {
        return mcvWarpAffine(luma.data(), 20, 14, luma.pitch, out.data(), 20, 14, out.pitch, m);
    };
    EXPECT_EQ(warp(identity), 0);
    EXPECT_TRUE(out.is([&](int x, int y, int) { return luma.at(x, y); }));
    EXPECT_EQ(warp(right), 0);
    EXPECT_TRUE(out.is([&](int x, int y, int) { return x < 10 ? 0 : luma.at(x - 10, y); }));
    EXPECT_EQ(warp(half), 0);
    EXPECT_TRUE(out.is([&](int x, int y, int) { return (luma.at(x, y) + luma.at(x + 1, y)) / 2; }));
    EXPECT_EQ(warp(flat), 0);
    EXPECT_TRUE(out.is([&](int, int, int) { return luma.at(0, 0); }));

    // Turned a little: against OpenCV, away from where it reads beyond the border.
    const float turn[] = {0.96f, -0.28f, 4, 0.28f, 0.96f, -2};
    EXPECT_EQ(warp(turn), 0);
    cv::Mat expected, inside;
    // The header borrows the array without copying; the cast is needed because cv::Mat takes no
    // const pointer.
    const cv::Mat m(2, 3, CV_32F, const_cast<float*>(turn));
    cv::warpAffine(luma.mat(), expected, m, {20, 14}, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    // Warping a white image with a black surround marks the safe region: 255 remains where all
    // samples came from inside, and only those pixels are compared.
    cv::warpAffine(cv::Mat(14, 20, CV_8U, cv::Scalar(255)), inside, m, {20, 14});
    for (int i = 0; i < 20 * 14; ++i)
        if (inside.at<uint8_t>(i / 20, i % 20) == 255) {
            EXPECT_NEAR(out.at(i % 20, i / 20), expected.at<uint8_t>(i / 20, i % 20), 8);  // OpenCV has 5 fraction bits
        }

    EXPECT_EQ(mcvWarpAffine32(pixels.data(), 20, 14, pixels.pitch, outPixels.data(), 20, 14, outPixels.pitch, right),
              0);
    EXPECT_TRUE(outPixels.is([&](int x, int y, int c) { return x < 10 ? 0 : pixels.at(x - 10, y, c); }));
    EXPECT_EQ(mcvWarpAffineNV21(luma.data(), luma.pitch, vu.data(), vu.pitch, 20, 14, out.data(), out.pitch,
                                outVu.data(), outVu.pitch, 20, 14, right),
              0);
    // The matrix is given in luma pixels, so a shift of 10 moves the half-size chroma by 5 pairs.
    EXPECT_TRUE(outVu.is([&](int x, int y, int c) { return x < 5 ? 0 : vu.at(x - 5, y, c); }));
    // split fills these headers, and so v and u themselves. V is listed first because it is the
    // first byte of an NV21 pair, which lets the planar result be checked against the interleaved
    // one.
    cv::Mat planes[] = {v.mat(), u.mat()};
    cv::split(vu.mat(), planes);
    EXPECT_EQ(mcvWarpAffineI420(luma.data(), luma.pitch, u.data(), u.pitch, v.data(), v.pitch, 20, 14, out.data(),
                                out.pitch, outU.data(), outU.pitch, outV.data(), outV.pitch, 20, 14, right),
              0);
    EXPECT_TRUE(outU.is([&](int x, int y, int) { return outVu.at(x, y, 1); }));
    EXPECT_TRUE(outV.is([&](int x, int y, int) { return outVu.at(x, y, 0); }));
    EXPECT_EQ(mcvWarpAffine(luma.data(), 20, 14, luma.pitch, out.data(), 4, 14, out.pitch, identity), -2);
    EXPECT_EQ(mcvWarpAffine(luma.data(), 20, 14, luma.pitch, nullptr, 20, 14, out.pitch, identity), -1);
}
