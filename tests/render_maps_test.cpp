// The maps between the depth and the blur: curves, masks, medians.
#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "render/blur_map.h"
#include "render/blur_map_edges.h"
#include "render/depth_edges.h"
#include "render/full_size.h"
#include "render/highlight.h"
#include "render/map_kernels.h"
#include "render/optional/smooth.h"
#include "render/renderer.h"
#include "render/window_median.h"

namespace {

// high is excluded, so 256 gives the full range of a byte.
cv::Mat noise(int width, int height, int low, int high, uint64_t seed = 3) {
    cv::Mat m(height, width, CV_8U);
    cv::RNG rng(seed);
    rng.fill(m, cv::RNG::UNIFORM, low, high);
    return m;
}

cv::Mat row(std::initializer_list<int> values) {
    cv::Mat m(1, int(values.size()), CV_8U);
    std::copy(values.begin(), values.end(), m.ptr());
    return m;
}

std::vector<int> list(const cv::Mat& row) { return std::vector<int>(row.ptr(), row.ptr() + row.cols); }

TEST(BlurMap, ReachesFartherBehindTheFocusThanBefore) {
    // Depths 112 and 240 in equal parts, at the exponent that camera apps get.
    const struct {
        int focus, top, start;
    } cases[] = {{112, 128, 7}, {144, 96, 5}, {176, 64, 3}, {208, 33, 1}, {240, 44, 2}};
    for (const auto& c : cases) {
        BokehRenderer r;
        r.look.blurExponent = 1.5f;
        r.memory = std::make_unique<WorkMemory>(1 << 20);
        r.depthMap = WorkImage(nullptr, 60, 80, CV_8U);
        r.depthMap.colRange(0, 40).setTo(112);
        r.depthMap.colRange(40, 80).setTo(240);
        r.workY = WorkImage(nullptr, 60, 80, CV_8U);
        r.edgeMap = r.workingMap();
        r.edgeMap.setTo(0);
        const BlurMap map = bokehBuildBlurMap(r, c.focus, 22);
        // Behind the focus the distance counts in full: 240 - 112 = 128, 240 - 144 = 96. In front
        // it counts for about a third: at focus 208 the 96 in front give 33, just more than the 32
        // behind, and at 240 the 128 in front give 44.
        EXPECT_EQ(map.range.top, c.top) << c.focus;
        EXPECT_EQ(map.range.start, c.start) << c.focus;
        // 1 is the sharp value. The pixel looked at lies at the focus's own depth for 112 and 240,
        // and must not be sharp in the other three cases.
        EXPECT_EQ(map.blur.at<uint8_t>(30, c.focus == 112 ? 5 : 75) == 1, c.focus == 112 || c.focus == 240) << c.focus;
    }
}

TEST(Highlights, AreTheBrightestValues) {
    cv::Mat luma(20, 256, CV_8U, cv::Scalar(80));
    for (int x = 0; x < 256; ++x) luma.at<uint8_t>(1, x) = uint8_t(x);  // an odd row: not part of the mean
    cv::Mat map(luma.size(), CV_8U);
    bokehHighlightMap(nullptr, luma, 2, 24, map);
    EXPECT_EQ(cv::countNonZero(map.row(1).colRange(0, 251)), 0);
    // With a mean of 80 the map starts above 250 and reaches 24 in five steps, rounded down: 251
    // gives 24 / 5 = 4, 253 gives 24 * 3 / 5 = 14.
    EXPECT_EQ(list(map.row(1).colRange(250, 256)), (std::vector<int>{0, 4, 9, 14, 19, 24}));
}

TEST(Weights, GrowWithBlurAndForLightsBehindTheFocus) {
    const cv::Mat ramp = row({127, 19, 0, 0, 18}), highlight = row({255, 255, 255, 0, 255}),
                  complement = row({126, 27, 1, 1, 127 - 100});
    cv::Mat weights(1, 5, CV_16S), overflow(1, 5, CV_8U);
    auto weigh = [&](uint32_t disc) {
        bokehApertureWeightMap(nullptr, ramp, highlight, complement, weights, overflow, disc);
        return std::vector<int>(weights.ptr<int16_t>(), weights.ptr<int16_t>() + 5);
    };
    // The plain weight is 127 - complement: 126 gives 1, 27 gives 100. A highlight multiplies it
    // by 90 at ramp 0 and by 4 at ramp 18, but not at 19 or 127; overflow marks the multiplied
    // pixels.
    EXPECT_EQ(weigh(113), (std::vector<int>{1, 100, 90 * 126, 126, 400}));
    EXPECT_EQ(list(overflow), (std::vector<int>{0, 0, 255, 0, 255}));
    // 561 * 15000 * 255 is still below 2^31; with 562 it would not be.
    EXPECT_EQ(weigh(15000)[2], 561);  // a disc of that size would overflow
}

uint8_t sortedMedian(const cv::Mat& m, int x, int y, int r) {
    std::vector<uint8_t> v;
    // There is no border handling: the window must lie inside the image, which callers check
    // first.
    for (int dy = -r; dy <= r; ++dy) v.insert(v.end(), m.ptr(y + dy) + x - r, m.ptr(y + dy) + x + r + 1);
    std::sort(v.begin(), v.end());
    return v[v.size() / 2];
}

TEST(Medians, AreThoseOfTheWindowWhereTheMaskIsSet) {
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    // 12 x 10 leaves 4 x 2 pixels with a whole 9 x 9 window; 5 x 5 leaves none, so nothing may
    // change there.
    for (const cv::Size size : {cv::Size(83, 61), cv::Size(12, 10), cv::Size(5, 5)}) {
        const cv::Mat src = noise(size.width, size.height, 0, 256);
        cv::Mat mask = noise(size.width, size.height, 0, 3, 8) == 1, dst = src.clone();
        bokehBlurMapMedian<4>(pool.get(), src, dst, mask);
        for (int y = 0; y < src.rows; ++y)
            for (int x = 0; x < src.cols; ++x) {
                const bool inside = x >= 4 && y >= 4 && x < src.cols - 4 && y < src.rows - 4;
                ASSERT_EQ(dst.at<uint8_t>(y, x),
                          inside && mask.at<uint8_t>(y, x) ? sortedMedian(src, x, y, 4) : src.at<uint8_t>(y, x));
            }

        // At twice the mask's size, blended.
        const cv::Mat half = noise(size.width / 2, size.height / 2, 0, 256, 9);
        // Cut to even sizes, as the 83 / 2 = 41 columns of the mask cover 82.
        cv::Mat image = src(cv::Rect(0, 0, size.width & ~1, size.height & ~1)).clone();
        const cv::Mat before = image.clone();
        bokehMaskedMedian(pool.get(), image, half);
        for (int y = 0; y < image.rows; ++y)
            for (int x = 0; x < image.cols; ++x) {
                const int m = half.at<uint8_t>(y / 2, x / 2), was = before.at<uint8_t>(y, x);
                const bool inside = x >= 4 && y >= 3 && x < image.cols - 4 && y < image.rows - 3;
                // The shares add up to 255 but the sum is divided by 256, so a full mask over a
                // median of 200 gives 199. m = 0 needs its own case, since the formula would
                // darken an untouched 200 to 199 too.
                ASSERT_EQ(image.at<uint8_t>(y, x),
                          inside && m ? ((255 - m) * was + sortedMedian(before, x, y, 3) * m + 128) >> 8 : was);
            }
    }
}

TEST(Medians, FollowThePictureWhenGuided) {
    // The blur map's border runs at column 26, the picture's at column 30.
    const int width = 60, height = 40;
    cv::Mat blur(height, width, CV_8U, cv::Scalar(20)), luma(height, width, CV_8U, cv::Scalar(40));
    blur.colRange(26, width).setTo(90);
    luma.colRange(30, width).setTo(200);
    const cv::Mat chroma(height, width, CV_8UC2, cv::Scalar(128, 128)), mask(height, width, CV_8U, cv::Scalar(255));
    cv::Mat out = blur.clone();
    bokehGuidedWeightedMedian(nullptr, {blur, luma, chroma, mask, out, 19, 12, 24, 16, 8});
    // The border moves from column 26 to column 30: the columns between look like the left side in
    // luma and take its 20. Chroma is the same everywhere and can't decide.
    EXPECT_EQ(list(out.row(20).colRange(25, 33)), (std::vector<int>{20, 20, 20, 20, 20, 90, 90, 90}));
    EXPECT_EQ(cv::norm(out.row(8), blur.row(8), cv::NORM_INF), 0);  // the outermost 9 rows stay

    // Nothing in the window looks like the pixel: it has no weight at all.
    luma.setTo(255);
    luma.at<uint8_t>(20, 28) = 0;
    bokehGuidedWeightedMedian(nullptr, {blur, luma, chroma, mask, out, 19, 12, 24, 16, 8});
    EXPECT_EQ(out.at<uint8_t>(20, 28), 0);
}

TEST(DepthEdges, NeedAStepOfEight) {
    for (const int step : {7, 8}) {
        cv::Mat depth(20, 20, CV_8U, cv::Scalar(100)), edges(20, 20, CV_8U);
        depth.colRange(10, 20).setTo(100 + step);
        bokehEdgeDetectBands(nullptr, depth, edges, 10, 30);
        // Across a step, a 3 x 3 Sobel gives four times its height: 28 for 7 and 32 for 8, against
        // the upper threshold of 30. Both columns at the step have that gradient, but the edge is
        // thinned to the left one.
        EXPECT_EQ(cv::countNonZero(edges.col(9)), step == 8 ? 20 : 0);
        EXPECT_EQ(cv::countNonZero(edges), step == 8 ? 20 : 0);
    }
}

TEST(DepthEdges, AreThoseOfOpenCvInFourBands) {
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    cv::setNumThreads(1);  // the thread sanitizer can't see into OpenCV's own
    for (const cv::Size size : {cv::Size(160, 123), cv::Size(7, 9)}) {
        cv::Mat depth = noise(size.width, size.height, 60, 200), edges(size, CV_8U), dx, dy, expected(size, CV_8U);
        cv::GaussianBlur(depth, depth, {9, 9}, 0);
        cv::Sobel(depth, dx, CV_16S, 1, 0, 3);
        cv::Sobel(depth, dy, CV_16S, 0, 1, 3);
        for (const bool squared : {false, true}) {
            for (int i = 0; i < 4; ++i) {
                // The last band takes the remainder: 123 rows make three bands of 30 and one of
                // 33. Gradients come from the whole picture, but edges are followed within a band,
                // so a single Canny over all rows could differ.
                const cv::Range rows(size.height / 4 * i, i == 3 ? size.height : size.height / 4 * (i + 1));
                // A view on rows of expected: size and type fit, so Canny writes through it.
                cv::Mat band = expected.rowRange(rows);
                cv::Canny(dx.rowRange(rows), dy.rowRange(rows), band, 10, 30, squared);
            }
            bokehEdgeDetectBands(pool.get(), depth, edges, 10, 30, squared);
            EXPECT_EQ(cv::norm(edges, expected, cv::NORM_INF), 0) << squared;
            // Two empty maps would be equal as well.
            EXPECT_GT(cv::countNonZero(edges), 0) << squared;
        }
    }
    // The setting holds for the whole process; a negative number restores OpenCV's default.
    cv::setNumThreads(-1);
}

TEST(MapKernels, MarkSeams) {
    cv::Mat seams(1, 4, CV_8U);
    bokehDiffMask(nullptr, row({5, 5, 20, 200}), row({15, 16, 31, 100}), seams, 10);
    // A difference of 10 isn't marked, 11 is. 20 and 31 differ by 11 too and stay unmarked, so the
    // difference alone doesn't decide.
    EXPECT_EQ(list(seams), (std::vector<int>{0, 255, 0, 0}));
}

TEST(FocusBand, FadesFromThePhotographToTheRenderedPicture) {
    // Start 100, 20.5 values a level: the photograph alone below 50, the rendered picture from 120 on.
    const cv::Mat luma(2, 12, CV_8U, cv::Scalar(200)), blur = row({1, 49, 50, 60, 119, 120});
    cv::Mat image(2, 12, CV_8U);
    bokehFocusBandBlend(nullptr, luma, blur, 100, cv::Mat::zeros(2, 12, CV_8U), image, 20.5f);
    // The rendered picture's share grows by 1/71 for each blur value above 49: 60 leaves 200 * 60
    // / 71 = 169 of the photograph. blur has half the size of luma, so its values appear twice.
    EXPECT_EQ(list(image.row(1)), (std::vector<int>{200, 200, 200, 200, 197, 197, 169, 169, 3, 3, 0, 0}));
}

TEST(Chroma, IsEnlargedFromItsCorner) {
    cv::Mat src(2, 2, CV_8UC2), dst(5, 5, CV_8UC2);
    const uint8_t pairs[] = {10, 0, 21, 100, 30, 50, 41, 150};
    std::copy(pairs, pairs + 8, src.data);
    bokehUpsampleVU2x(src, 0, 2, dst);
    std::vector<cv::Mat> planes;
    cv::split(dst, planes);
    EXPECT_EQ(list(planes[0].row(0)), (std::vector<int>{10, 16, 21, 21, 21}));
    // New pixels are rounded means: (10 + 21 + 1) / 2 = 16 in row 0, (10 + 21 + 30 + 41 + 2) / 4 =
    // 26 here. Past the last source pixel its value repeats, also in the fifth row and column.
    EXPECT_EQ(list(planes[0].row(1)), (std::vector<int>{20, 26, 31, 31, 31}));
    EXPECT_EQ(list(planes[1].row(4)), (std::vector<int>{50, 100, 150, 150, 150}));
}

TEST(Smooth, KeepsItsBorders) {
    cv::Mat src = cv::Mat::zeros(2, 7, CV_8U), dst(2, 7, CV_8U);
    src.col(6).setTo(255);
    bokehSmooth7Tap(nullptr, src, dst);
    // The weight of taps outside the picture goes to the pixel itself: column 5 gets 14/64 of 255
    // = 56, column 6 gets (18 + 14 + 7 + 2) / 64 of it = 163. The 5 x 5 filter below repeats the
    // edge pixel instead, so its column 5 gets (4 + 1) / 16 of 255 = 80.
    EXPECT_EQ(list(dst.row(0)), (std::vector<int>{0, 0, 0, 8, 28, 56, 163}));
    bokehSmooth3x3(nullptr, src, dst);
    EXPECT_EQ(list(dst.row(1)), (std::vector<int>{0, 0, 0, 0, 0, 64, 191}));
    bokehSmooth5x5(nullptr, src, dst);
    EXPECT_EQ(list(dst.row(1)), (std::vector<int>{0, 0, 0, 0, 16, 80, 175}));

    cv::Mat line = cv::Mat::zeros(5, 5, CV_8U), out(5, 5, CV_8U);
    line.row(2).setTo(200);
    line.at<uint8_t>(0, 4) = 90;
    bokehMedian5(nullptr, line, out);
    // The window can't be a full square: there the line would have 5 pixels of 25 and vanish.
    EXPECT_EQ(cv::countNonZero(out), 5);  // the line stays, the dot goes
    bokehMedian3(nullptr, line, out);
    EXPECT_EQ(list(out.row(2)), (std::vector<int>{200, 200, 200, 200, 200}));
    EXPECT_EQ(out.at<uint8_t>(0, 4), 90);
}

}  // namespace
