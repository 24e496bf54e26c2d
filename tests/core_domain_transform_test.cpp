// The domain transform against a direct evaluation of its rule.
#include "core/domain_transform.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/optional/domain_transform_float.h"
#include "quorvex_velantra.h"

namespace {

using Mean = int (*)(int sum, int n);
// Multiplies by a truncated 15-bit reciprocal and adds one half before the shift. For a sum of 300
// over 3 pixels, 10922 * 300 + 16384 = 3292984, which shifts down to 100.
int roundedMean(int sum, int n) { return (32768 / n * sum + 16384) >> 15; }
// Without the added half the same 300 over 3 gives 3276600 >> 15 = 99, so even a flat area may
// lose one level. Above 100 pixels the division is exact and rounds to nearest.
int truncatedMean(int sum, int n) { return n <= 100 ? (32768 / n * sum) >> 15 : (sum + n / 2) / n; }

// One pass along the rows: the mean of every pixel within the radius, steps counted on the guide.
cv::Mat smoothRows(const cv::Mat& in, const cv::Mat& guide, int k, int radius, Mean mean) {
    cv::Mat out(in.size(), CV_8UC1);
    for (int y = 0; y < in.rows; ++y) {
        std::vector<int64_t> at(in.cols, 1);
        // With k = 2, a guide step from 30 to 200 moves the coordinate by 341, far beyond a radius
        // of 28, so pixels on both sides of such an edge never share a mean.
        for (int x = 1; x < in.cols; ++x)
            at[x] = at[x - 1] + 1 + k * std::abs(guide.at<uint8_t>(y, x) - guide.at<uint8_t>(y, x - 1));
        for (int x = 0; x < in.cols; ++x) {
            int sum = 0, n = 0;
            // The window includes its lower end and excludes its upper one. The pixel itself is
            // inside for any positive radius, so n is at least 1 and the mean never divides by
            // zero.
            for (int i = 0; i < in.cols; ++i)
                if (at[i] >= at[x] - radius && at[i] < at[x] + radius) sum += in.at<uint8_t>(y, i), ++n;
            out.at<uint8_t>(y, x) = static_cast<uint8_t>(mean(sum, n));
        }
    }
    return out;
}

cv::Mat reference(const cv::Mat& in, int k, const std::vector<int>& radii, Mean mean) {
    cv::Mat out = in;
    // Columns are handled by transposing. Distances come from the unsmoothed input in every round,
    // and each pass writes to a new matrix, so the input stays intact.
    for (int radius : radii) {
        out = smoothRows(out, in, k, radius, mean);
        out = smoothRows(out.t(), in.t(), k, radius, mean).t();
    }
    return out;
}

bool equal(const cv::Mat& a, const cv::Mat& b) { return a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) == 0; }

cv::Mat noise(int rows, int cols, int levels) {
    cv::Mat m(rows, cols, CV_8UC1);
    cv::theRNG().state = 5;
    cv::randu(m, 100, 100 + levels);
    return m;
}

TEST(DomainTransform, FollowsItsRule) {
    const TaskPool pool(parallelEngineCreate(nullptr, 4));
    cv::Mat steps(70, 90, CV_8UC1, cv::Scalar(30));
    steps(cv::Rect(40, 20, 30, 50)).setTo(200);
    cv::Mat railings(20, 1008, CV_8UC1, cv::Scalar(20));  // coordinates go far beyond 16 bits
    // The 201 changes of 180 levels cost 360 each. Together with 1007 unit steps the last
    // coordinate reaches 73,368.
    for (int x = 0; x < railings.cols; ++x)
        if (x / 5 % 2) railings.col(x).setTo(200);

    for (const cv::Mat& image :
         {noise(1, 1, 9), noise(1, 40, 9), noise(33, 1, 9), noise(61, 130, 12), steps, railings}) {
        cv::Mat pooled = image.clone(), alone = image.clone(), twice = image.clone();
        ASSERT_EQ(dtfFilter(pool.get(), &pooled, 1, 16.0f, 8.0f), 0u);
        // A pool selects the rounded mean, and no pool the truncated one. The factor 2 is 16 / 8,
        // and the radius fits 16 * sqrt(3) = 27.7, rounded to 28.
        EXPECT_TRUE(equal(pooled, reference(image, 2, {28}, roundedMean))) << image.size();
        ASSERT_EQ(dtfFilter(nullptr, &alone, 1, 16.0f, 8.0f), 0u);
        EXPECT_TRUE(equal(alone, reference(image, 2, {28}, truncatedMean))) << image.size();
        ASSERT_EQ(dtfFilter(pool.get(), &twice, 2, 16.0f, 8.0f), 0u);
        EXPECT_TRUE(equal(twice, reference(image, 2, {25, 12}, roundedMean))) << image.size();
    }
    cv::Mat mask(120, 260, CV_8UC1, cv::Scalar(0));
    mask(cv::Rect(20, 30, 60, 60)).setTo(255);  // truncated means darken it a little, and not the larger one
    mask(cv::Rect(110, 5, 130, 110)).setTo(255);
    for (const cv::Mat& image : {noise(10, 400, 4), noise(130, 300, 2), mask}) {
        cv::Mat wide = image.clone();
        ASSERT_EQ(dtfFilter(pool.get(), &wide, 1, 100.0f, 50.0f), 0u);
        // At this larger radius, 100 * sqrt(3) = 173.2, the truncated mean is expected even with a
        // pool.
        EXPECT_TRUE(equal(wide, reference(image, 2, {173}, truncatedMean))) << image.size();
    }
}

TEST(DomainTransform, RefusesAFractionalRatio) {
    cv::Mat image = noise(20, 20, 50);
    const cv::Mat before = image.clone();
    // 16 / 6 is not a whole number, and a zero divisor gives no ratio at all. Both must be refused
    // before the image is touched.
    EXPECT_EQ(dtfFilter(nullptr, &image, 1, 16.0f, 6.0f), unsigned(QVX_BAD_ARGUMENT));
    EXPECT_EQ(dtfFilter(nullptr, &image, 1, 16.0f, 0.0f), unsigned(QVX_BAD_ARGUMENT));
    EXPECT_TRUE(equal(image, before));
}

TEST(DomainTransform, SmoothsAnyTypeWithinTheGuidesEdges) {
    cv::Mat guide(40, 120, CV_8UC1, cv::Scalar(10)), image(guide.size(), CV_16SC1);
    guide.colRange(60, 120).setTo(250);
    // Columns alternate 8 above and 8 below their level, so a mean taken on one side of the
    // guide's edge comes within 1 of it. The levels lie outside the byte range, one of them below
    // zero.
    for (int x = 0; x < image.cols; ++x) image.col(x).setTo((x < 60 ? -1000 : 3000) + (x % 2 ? 8 : -8));
    dtfFilterMat(guide, &image, 1, 16.0f, 8.0f);
    ASSERT_EQ(image.type(), CV_16SC1);
    for (int x = 0; x < image.cols; ++x) EXPECT_NEAR(image.at<int16_t>(20, x), x < 60 ? -1000 : 3000, 1) << x;
}

}  // namespace
