// Borders, median, box means, resizing and the guided filters, each against its plain definition.
#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <opencv2/imgproc.hpp>

#include "platform_plane.h"
#include "tv/box_filter.h"
#include "tv/median.h"
#include "tv/optional/border_bands.h"
#include "tv/optional/filter_names.h"
#include "tv/resize.h"

namespace {

using namespace tv;

// Wraps the plane without copying, gaps between rows included. Results written to the matrix land
// in the plane, which has to outlive it.
Mat over(Plane& p) { return Mat(p.height, p.width, makeType(kU8, p.bytes), p.data(), p.pitch); }

// The edge pixel is repeated: in 5 pixels, position -1 reads 0 and position 5 reads 4.
int mirrored(int p, int size) { return cv::borderInterpolate(p, size, cv::BORDER_REFLECT); }

// The same bytes in a matrix without gaps.
cv::Mat copyOf(const Mat& m, int cvType) { return cv::Mat(m.rows, m.cols, cvType, m.data, size_t(m.step)).clone(); }

// The guided filter as its definition says, in double precision; guide has three channels or one.
cv::Mat plainGuided(const cv::Mat& guide, const cv::Mat& source, int radius, double eps) {
    const int n = guide.channels();
    // Mean over the square window around each pixel, 25 values for radius 2, with positions
    // outside mirrored back in. It reads doubles, so its input must be CV_64F.
    const auto mean = [&](const cv::Mat& m) {
        cv::Mat out(m.size(), CV_64F);
        for (int y = 0; y < m.rows; ++y)
            for (int x = 0; x < m.cols; ++x) {
                double sum = 0;
                for (int j = -radius; j <= radius; ++j)
                    for (int i = -radius; i <= radius; ++i)
                        sum += m.at<double>(mirrored(y + j, m.rows), mirrored(x + i, m.cols));
                out.at<double>(y, x) = sum / ((2 * radius + 1) * (2 * radius + 1));
            }
        return out;
    };
    std::vector<cv::Mat> g, means, a;
    cv::Mat p;
    cv::split(guide, g);
    source.convertTo(p, CV_64F);
    for (cv::Mat& plane : g) {
        // The planes turn to double before any product is formed; products of bytes would be cut
        // at 255.
        plane.convertTo(plane, CV_64F);
        means.push_back(mean(plane));
        a.emplace_back(p.size(), CV_64F);
    }
    const cv::Mat meanP = mean(p);
    // b starts as the mean of the source; the loop below takes off each channel's factor times
    // that channel's mean.
    cv::Mat b = meanP.clone();
    std::vector<cv::Mat> cross, square;
    for (int i = 0; i < n; ++i) {
        cross.push_back(mean(g[i].mul(p)));
        // The products lie row by row: channels i and j are at i * n + j.
        for (int j = 0; j < n; ++j) square.push_back(mean(g[i].mul(g[j])));
    }
    for (int y = 0; y < p.rows; ++y)
        for (int x = 0; x < p.cols; ++x) {
            // For each window this solves (covariance of the guide + eps on the diagonal) *
            // factors = covariance of guide and source. With one channel that is just covariance /
            // (variance + eps).
            cv::Mat covariance(n, n, CV_64F), with(n, 1, CV_64F), factors;
            for (int i = 0; i < n; ++i) {
                const double m = means[i].at<double>(y, x);
                with.at<double>(i) = cross[i].at<double>(y, x) - m * meanP.at<double>(y, x);
                for (int j = 0; j < n; ++j)
                    covariance.at<double>(i, j) =
                        square[i * n + j].at<double>(y, x) - m * means[j].at<double>(y, x) + (i == j ? eps : 0);
            }
            // A flat guide has a covariance of zero, and only the eps on the diagonal keeps the
            // system solvable. So eps must be above 0.
            cv::solve(covariance, with, factors);
            for (int i = 0; i < n; ++i) {
                a[i].at<double>(y, x) = factors.at<double>(i);
                b.at<double>(y, x) -= factors.at<double>(i) * means[i].at<double>(y, x);
            }
        }
    // A pixel lies in many windows, each with its own factors. These are averaged first and only
    // then applied to the guide at that pixel.
    cv::Mat out = mean(b), bytes;
    for (int i = 0; i < n; ++i) out += mean(a[i]).mul(g[i]);
    // Rounds to the nearest integer and cuts to 0..255.
    out.convertTo(bytes, CV_8U);
    return bytes;
}

// The largest absolute difference over all pixels and channels, so one wrong byte is enough to
// show.
int largestDifference(const cv::Mat& a, const cv::Mat& b) { return int(cv::norm(a, b, cv::NORM_INF)); }

}  // namespace

TEST(TvBorder, FillsTheBandFromWithin) {
    // The two reflections differ in the edge pixel: -1 gives 0 where it is repeated and 1 where it
    // is not. Far positions fold more than once: in 5 pixels -12 becomes 12, then 8 - 12 = -4,
    // then 4. A length of 1 leaves only position 0.
    const struct {
        int p, len, type, expected;
    } positions[] = {{-1, 5, BORDER_REFLECT, 0}, {-1, 5, BORDER_REFLECT_101, 1},  {5, 5, BORDER_REFLECT, 4},
                     {-1, 5, BORDER_WRAP, 4},    {-12, 5, BORDER_REFLECT_101, 4}, {-3, 1, BORDER_REFLECT_101, 0}};
    for (const auto& c : positions) EXPECT_EQ(borderInterpolate(c.p, c.len, c.type), c.expected);

    // Indexed by the type number used in the loop below, it gives OpenCV's name for the same kind
    // of border.
    const int names[] = {cv::BORDER_REPLICATE, cv::BORDER_CONSTANT, cv::BORDER_REFLECT, cv::BORDER_WRAP,
                         cv::BORDER_REFLECT_101};
    // 300 and -1 do not fit a byte and must be cut to 255 and 0 in the constant border.
    const double value[4] = {9, 300, -1, 77};
    // The left band is 3 wide, more than the 2 columns of the smaller image, so its positions have
    // to be folded back repeatedly.
    for (const cv::Size size : {cv::Size(6, 5), cv::Size(2, 3)})
        for (int channels : {1, 3, 4})
            for (int type = 0; type < 5; ++type) {
                Plane source = Plane::noise(size.width, size.height, channels);
                cv::Mat expected;
                cv::copyMakeBorder(source.mat(), expected, 2, 1, 3, 2, names[type], {9, 300, -1, 77});
                Mat out;
                copyMakeBorder(over(source), out, 2, 1, 3, 2, type, value);
                EXPECT_EQ(largestDifference(copyOf(out, CV_8UC(channels)), expected), 0) << type << " " << channels;
            }

    float element[4];
    // 1e40 is beyond a float and must become the largest finite one, not infinity.
    const double large[4] = {1.5, -2, 1e40, 0};
    scalarToRawData(large, element, makeType(kF32, 4), 4);
    EXPECT_EQ(element[2], FLT_MAX);
    int16_t repeated[3];
    // One channel written to three elements: the value is repeated. -0.5 goes to -1, so halves
    // round away from zero; rounding to even would give 0.
    const double half[4] = {-0.5};
    scalarToRawData(half, repeated, kS16, 3);
    EXPECT_EQ(repeated[2], -1);
}

TEST(TvMedian, IsTheMiddleOfEachWindow) {
    for (int channels : {1, 4})
        for (int size : {7, 9, 17})
            for (const cv::Size extent : {cv::Size(23, 17), cv::Size(3, 2)}) {
                Plane source = Plane::noise(extent.width, extent.height, channels), inPlace = source;
                // m lies over inPlace, so the second call below reads and writes the same pixels
                // and must not use rows it has already replaced.
                Mat out, m = over(inPlace);
                medianBlur(over(source), out, size);
                medianBlur(m, m, size);
                std::vector<int> window;
                const auto expected = [&](int x, int y, int c) {
                    window.clear();
                    // -size / 2 is (-size) / 2 and rounds towards zero: for 7 the loop runs from
                    // -3 to 3.
                    for (int j = -size / 2; j <= size / 2; ++j)
                        for (int i = -size / 2; i <= size / 2; ++i) window.push_back(source.at(x + i, y + j, c));
                    // Only the middle element has to be in its place, so a full sort is not
                    // needed. For size 7 that is number 24 of 49.
                    std::nth_element(window.begin(), window.begin() + window.size() / 2, window.end());
                    return window[window.size() / 2];
                };
                // The expected values come from the untouched source, not from the plane that was
                // overwritten.
                EXPECT_TRUE(inPlace.is(expected)) << size;
                EXPECT_EQ(largestDifference(copyOf(out, CV_8UC(channels)), inPlace.mat()), 0);
            }
}

TEST(TvBoxFilter, IsTheMeanOfEachWindow) {
    for (int depth : {kU8, kU16, kF32})
        for (const Size window : {Size{1, 1}, Size{5, 3}, Size{41, 41}})
            for (const cv::Size size : {cv::Size(30, 20), cv::Size(1, 9)}) {
                cv::Mat source(size, CV_MAKETYPE(depth, 1));
                // The upper bound is exclusive, so 256 and 65536 cover the full range of bytes and
                // of 16-bit values.
                cv::randu(source, 0, depth == kU8 ? 256 : 65536);
                Mat out;
                boxFilter(Mat(source.rows, source.cols, depth, source.data, int(source.step[0])), out, window);
                cv::Mat expected;
                source.convertTo(source, CV_64F);
                // OpenCV's box filter would by default mirror without repeating the edge. A border
                // of 20, half of 41, supplies the repeated edge beforehand and is cut off again
                // below.
                cv::copyMakeBorder(source, source, 20, 20, 20, 20, cv::BORDER_REFLECT);
                cv::boxFilter(source, expected, CV_64F, cv::Size(window.width, window.height));
                cv::Mat got;
                // The result is float for every source depth.
                copyOf(out, CV_32F).convertTo(got, CV_64F);
                expected = expected(cv::Rect(20, 20, size.width, size.height));
                EXPECT_LT(cv::norm(got, expected, cv::NORM_INF), 0.05) << depth << " " << window.width;
            }
}

TEST(TvResize, FollowsItsRules) {
    Plane plane = Plane::noise(40, 30);
    const Mat source = over(plane);
    const cv::Mat image = plane.mat();
    Mat out;
    resize(source, out, INTER_LINEAR, 1, 1);
    EXPECT_EQ(largestDifference(copyOf(out, CV_8U), image), 0);
    resize(source, out, INTER_LINEAR, 0.5, 0.5);
    // Halving is the rounded mean of 2 x 2 pixels: 1, 2, 2, 2 add up to 7, and (7 + 2) >> 2 is 2.
    for (int y = 0; y < 15; ++y)
        for (int x = 0; x < 20; ++x)
            ASSERT_EQ(out.row(y)[x], (plane.at(2 * x, 2 * y) + plane.at(2 * x + 1, 2 * y) + plane.at(2 * x, 2 * y + 1) +
                                      plane.at(2 * x + 1, 2 * y + 1) + 2) >>
                                         2);

    // Bilinear rounds down twice, so up to 2 below.
    for (const cv::Size size : {cv::Size(10, 8), cv::Size(97, 61)}) {
        cv::Mat expected, floats, smooth;
        cv::resize(image, expected, size, 0, 0, cv::INTER_LINEAR);
        resize(source, out, Size{size.width, size.height}, INTER_LINEAR);
        EXPECT_LE(largestDifference(copyOf(out, CV_8U), expected), 3);
        image.convertTo(floats, CV_32F);
        cv::resize(floats, smooth, size, 0, 0, cv::INTER_LINEAR);
        // Floats are not rounded to integers on the way, so here the tolerance can be tight, and
        // an error in the weights cannot hide behind the rounding of bytes.
        resize(Mat(30, 40, kF32, floats.data, int(floats.step[0])), out, Size{size.width, size.height}, INTER_LINEAR);
        EXPECT_LT(cv::norm(copyOf(out, CV_32F), smooth, cv::NORM_INF), 0.01);
    }
    for (int depth : {kU8, kU16, kS16, kF32, kF64})
        for (const cv::Size size : {cv::Size(10, 6), cv::Size(17, 9)}) {
            cv::Mat typed, expected;
            image.convertTo(typed, depth);
            cv::resize(typed, expected, size, 0, 0, cv::INTER_AREA);
            resize(Mat(30, 40, depth, typed.data, int(typed.step[0])), out, Size{size.width, size.height}, INTER_AREA);
            // Integer depths may be off by one from rounding; the two float depths come last in
            // the numbering.
            EXPECT_LE(cv::norm(copyOf(out, depth), expected, cv::NORM_INF), depth >= kF32 ? 0.01 : 1) << depth;
        }
    resize(source, out, INTER_NEAREST, 0.5, 0.5);
    // Nearest takes the pixel at the centre of the target, rounded up: column 4 reads 2 * 4 + 1 =
    // 9 and row 3 reads 7, not 8 and 6.
    EXPECT_EQ(out.row(0)[0], plane.at(1, 1));
    EXPECT_EQ(out.row(3)[4], plane.at(9, 7));

    // Odd sides are rounded up: the last column or row stands alone.
    for (const Size size : {Size{5, 4}, {4, 5}}) {
        Plane odd(size.width, size.height, 1, 130);
        for (const int method : {INTER_LINEAR, INTER_AREA}) {
            resize(over(odd), out, method, 0.5, 0.5);
            // 5 x 4 becomes 3 x 2. On a flat plane the lone last column must still weigh a full 1;
            // counted as half a pair it would come out darker than 130.
            const cv::Mat expected((size.height + 1) / 2, (size.width + 1) / 2, CV_8U, cv::Scalar(130));
            EXPECT_EQ(largestDifference(copyOf(out, CV_8U), expected), 0);
        }
    }

    // A single column stands for both neighbours.
    Plane column = Plane::noise(1, 5);
    // With one column there is no right neighbour to blend with, and reading one would leave the
    // row.
    resize(over(column), out, Size{6, 5}, INTER_LINEAR);
    EXPECT_EQ(out.row(4)[5], column.at(0, 4));
}

TEST(TvGuidedFilter, FollowsItsDefinition) {
    constexpr int width = 23, height = 17;
    Plane source = Plane::noise(width, height, 1, 5), flat(width, height, 1, 130),
          large = Plane::noise(2 * width, 2 * height, 3, 8);
    for (int channels : {1, 3, 4}) {
        Plane guide = Plane::noise(width, height, channels, 3);
        cv::Mat seen = guide.mat();
        // Only the first three channels of a four-channel guide count, so the expected result is
        // made without the fourth.
        if (channels == 4) cv::cvtColor(seen, seen, cv::COLOR_BGRA2BGR);
        const cv::Mat expected = plainGuided(seen, source.mat(), 2, 65.025);
        Mat out;
        createGuidedFilter(over(guide), 2, 65.025)->filter(over(source), out, -1);
        EXPECT_LE(largestDifference(copyOf(out, CV_8U), expected), 1);
        Plane inPlace = source;
        Mat m = over(inPlace);
        // With a scale of 1 nothing is shrunk, so the fast filter has to match the ordinary one to
        // the byte, here also with source and result in the same memory.
        createFastGuidedFilter(over(guide), 2, 1, 65.025)->filter(m, m, -1);
        EXPECT_EQ(largestDifference(copyOf(out, CV_8U), inPlace.mat()), 0);
        // m still lies over inPlace and is overwritten. Shrunk and full guide are passed
        // separately and are the same here.
        tv_test::createFastGuidedFilter(over(guide), over(guide), 2, 1, 65.025)->filter(over(source), m, -1);
        EXPECT_LE(largestDifference(inPlace.mat(), expected), 1);

        // With radius 0 a window is one pixel and has no variance. The factors become 0 and b the
        // source pixel itself, so the source comes back unchanged.
        createGuidedFilter(over(guide), 0, 1)->filter(over(source), out, -1);
        EXPECT_EQ(largestDifference(copyOf(out, CV_8U), source.mat()), 0);
        // The radius must be a multiple of the scale. A flat source does not vary with the guide,
        // so the factors are 0 and 130 must survive the shrinking and enlarging, though 23 x 17
        // does not divide by 4.
        createFastGuidedFilter(over(guide), 8, 4, 6.5)->filter(over(flat), out, -1);
        EXPECT_EQ(largestDifference(copyOf(out, CV_8U), flat.mat()), 0);
    }
    // Each channel of a source on its own.
    Plane guide = Plane::noise(width, height, 3, 3), colours = Plane::noise(width, height, 3, 9);
    cv::Mat planes[3];
    cv::split(colours.mat(), planes);
    Mat out;
    createGuidedFilter(over(guide), 1, 100)->filter(over(colours), out, -1);
    cv::Mat second;
    // The middle channel shows a mix-up with either neighbour.
    cv::extractChannel(copyOf(out, CV_8UC3), second, 1);
    EXPECT_LE(largestDifference(second, plainGuided(guide.mat(), planes[1], 1, 100)), 1);
    // Enlarging fills a dst of the large guide's size.
    Plane enlarged(2 * width, 2 * height);
    Mat m = over(enlarged);
    // Source and small guide are 23 x 17, the large guide and the result 46 x 34. The flat source
    // makes 130 the right answer everywhere, so a pixel left unwritten stands out.
    tv_test::createFastGuidedFilter(over(large), over(guide), 2, 1, 65)->filter(over(flat), m, -1);
    EXPECT_TRUE(enlarged.is([](int, int, int) { return 130; }));
}
