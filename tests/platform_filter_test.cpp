// Box means, window extremes and medians against their definitions.
#include <opencv2/imgproc.hpp>

#include "platform/box_mean.h"
#include "platform/optional/filter_names.h"
#include "platform_plane.h"

TEST(BoxMean, IsTheRoundedSumOfTheWindow) {
    // Radius 130 gives a window of 261 x 261, larger than 37 x 20 on both sides, so there each sum
    // consists mostly of repeated edge pixels.
    for (cv::Size size : {cv::Size(1, 1), cv::Size(3, 3), cv::Size(37, 20), cv::Size(1100, 9)})
        for (int radius : {0, 1, 2, 7, 8, 49, 130}) {
            Plane src = Plane::noise(size.width, size.height);
            cv::Mat sums;
            cv::boxFilter(src.mat(), sums, CV_32S, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, false,
                          cv::BORDER_REPLICATE);
            // The reciprocal has 22 fraction bits and is cut, not rounded: radius 1 gives 4194304
            // / 9 = 466033. Window sum times reciprocal stays at or below 255 * 2^22, so even with
            // the rounding half of 2^21 it fits in 32 unsigned bits.
            const uint32_t reciprocal = (1u << 22) / uint32_t((2 * radius + 1) * (2 * radius + 1));
            withAndWithoutPool([&](ParallelEngine* pool) {
                // The fill of 77 shows up as a mismatch wherever a band leaves pixels unwritten.
                Plane dst(size.width, size.height, 1, 77);
                EXPECT_EQ(
                    imgBoxBlurBands(pool, src.data(), src.width, src.height, src.pitch, dst.data(), dst.pitch, radius),
                    0u);
                EXPECT_TRUE(dst.is([&](int x, int y, int) {
                    return (uint32_t(sums.at<int>(y, x)) * reciprocal + (1u << 21)) >> 22;
                })) << "radius "
                    << radius;
            });
        }
}

TEST(BoxMean, KeepsItsTruncatedReciprocal) {
    // Radius 49 covers 9801 pixels and 4194304 / 9801 is cut from 427.9 to 427. A flat 227
    // therefore comes to 226.998 even after the rounding half is added, and the shift leaves 226.
    // A more exact reciprocal would break this expectation.
    Plane src(120, 110, 1, 227), dst(120, 110);
    imgBoxBlurBands(nullptr, src.data(), 120, 110, src.pitch, dst.data(), dst.pitch, 49);
    EXPECT_TRUE(dst.is([](int, int, int) { return 226; }));
}

TEST(WindowExtremes, CutTheWindowAtTheBorders) {
    using OnMats = uint32_t (*)(ParallelEngine*, int32_t, const cv::Mat*, cv::Mat*);
    using OnBytes = uint32_t (*)(ParallelEngine*, int32_t, const uint8_t*, int32_t, int32_t, int32_t, uint8_t*, int32_t,
                                 int32_t, int32_t);
    const struct {
        OnMats max, min;
        OnBytes maxBytes, minBytes;
        // Entry 0 is the centre row and the last entry the outermost one, so the length also sets
        // the radius. {4, 4, 3, 3, 0} is a rounded window of 9 rows: three of 9 pixels, four of 7
        // and a single pixel at top and bottom.
        std::vector<int> reach;  // to either side, by row distance
    } shapes[] = {
        {imgMaxFilterBandsA, imgMinFilterBandsA, nullptr, nullptr, {3, 3, 3, 3}},
        {imgMaxFilterBandsB, imgMinFilterBandsB, nullptr, nullptr, {4, 4, 3, 3, 0}},
        {nullptr, nullptr, imgMaxFilterBandsC, imgMinFilterBandsC, {1, 1}},
        {imgMaxFilterBandsD, imgMinFilterBandsD, nullptr, nullptr, {2, 2, 2}},
    };
    for (const auto& shape : shapes) {
        const int radius = int(shape.reach.size()) - 1;
        cv::Mat window = cv::Mat::zeros(2 * radius + 1, 2 * radius + 1, CV_8U);
        for (int dy = -radius; dy <= radius; ++dy)
            for (int dx = -shape.reach[std::abs(dy)]; dx <= shape.reach[std::abs(dy)]; ++dx)
                window.at<uint8_t>(radius + dy, radius + dx) = 1;
        for (cv::Size size : kPlaneSizes)
            withAndWithoutPool([&](ParallelEngine* pool) {
                for (bool largest : {true, false}) {
                    Plane src = Plane::noise(size.width, size.height), dst(size.width, size.height, 1, 77);
                    const cv::Mat from = src.mat();
                    cv::Mat to = dst.mat(), expected;
                    // Each shape fills in just one pair of function pointers; a null here sends
                    // the case to the byte-pointer signature below.
                    if (const OnMats filter = largest ? shape.max : shape.min) {
                        EXPECT_EQ(filter(pool, 8, &from, &to), 0u);
                    } else {
                        const OnBytes onBytes = largest ? shape.maxBytes : shape.minBytes;
                        EXPECT_EQ(onBytes(pool, 8, src.data(), src.width, src.height, src.pitch, dst.data(), dst.width,
                                          dst.height, dst.pitch),
                                  0u);
                    }
                    // With their default border OpenCV's dilate and erode ignore pixels outside
                    // the image, which is the cut window wanted here. A replicated border could
                    // not be told apart for full rectangles, but the rounded shape could differ.
                    if (largest)
                        cv::dilate(from, expected, window);
                    else
                        cv::erode(from, expected, window);
                    EXPECT_TRUE(dst.is([&](int x, int y, int) { return expected.at<uint8_t>(y, x); }))
                        << "radius " << radius << (largest ? " max" : " min");
                }
            });
    }
}

TEST(Median, IsTheMiddleOfTheSortedWindow) {
    for (int k : {1, 3, 5, 7, 9})
        for (cv::Size size : kPlaneSizes) {
            Plane src = Plane::noise(size.width, size.height);
            cv::Mat expected;
            cv::medianBlur(src.mat(), expected, k);
            // Half the window may equal the shorter side but not exceed it: k = 9 needs at least 4
            // pixels each way. Otherwise the filter must return 2 and leave the destination at 77.
            const bool fits = k / 2 <= std::min(size.width, size.height);
            withAndWithoutPool([&](ParallelEngine* pool) {
                Plane dst(size.width, size.height, 1, 77);
                EXPECT_EQ(
                    imgMedianFilter(pool, 8, src.data(), src.pitch, dst.data(), dst.pitch, src.width, src.height, k),
                    fits ? 0u : 2u);
                EXPECT_TRUE(dst.is([&](int x, int y, int) { return fits ? expected.at<uint8_t>(y, x) : 77; }))
                    << "k " << k;
            });
        }
}

TEST(Median, RefusesEvenWindows) {
    Plane src = Plane::noise(20, 20), dst(20, 20, 1, 77);
    // -1 is odd but not positive, so a test for oddness alone would not be enough.
    for (int k : {-1, 0, 2, 4})
        EXPECT_EQ(imgMedianFilter(nullptr, 8, src.data(), src.pitch, dst.data(), dst.pitch, 20, 20, k), 2u);
    EXPECT_EQ(imgWindowFilterBands(nullptr, 8, src.data(), src.pitch, dst.data(), dst.pitch, 0, 20), 2u);
    EXPECT_TRUE(dst.is([](int, int, int) { return 77; }));
}
