// The corner detector, against a plain calculation with OpenCV's filters and on pictures with known corners.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "calib/corner_detector.h"
#include "calib/corner_strength.h"
#include "calib/optional/geometry_tools.h"
#include "calib/optional/work_sizes.h"

namespace {

constexpr CornerDetectParams kParams = {1000, 0.004, 15.0, 3, true, 0.04};

std::vector<CornerPoint> detect(const cv::Mat& image, const CornerDetectParams& params = kParams,
                                const cv::Mat& mask = {}) {
    std::vector<CornerPoint> corners(params.maxCorners);
    int32_t count = -1;
    EXPECT_EQ(caliDetectCorners(image.data, static_cast<int32_t>(image.step), image.rows, image.cols, corners.data(),
                                &count, &params, mask.data),
              0u);
    corners.resize(std::max(count, 0));
    return corners;
}

cv::Mat noise(int width, int height) {
    cv::Mat image(height, width, CV_8U);
    cv::RNG(5).fill(image, cv::RNG::UNIFORM, 0, 256);
    return image;
}

// Light squares of 20 pixels, 50 apart.
cv::Mat squares() {
    cv::Mat image(260, 310, CV_8U, cv::Scalar(90));
    for (int y = 30; y + 20 < 240; y += 50)
        for (int x = 30; x + 20 < 290; x += 50) image(cv::Rect(x, y, 20, 20)).setTo(130 + x / 5);
    return image;
}

TEST(Corners, ResponseOfAllWindowsEqualsThePlainCalculation) {
    const cv::Mat image = noise(37, 23);  // 37: the last column of a row goes another way
    for (int blockSize : {1, 2, 3, 4, 7, 45})
        for (int kind : {CORNER_HARRIS, CORNER_MIN_EIGENVALUE}) {
            SCOPED_TRACE(testing::Message() << "window " << blockSize << ", measure " << kind);
            cv::Mat dx, dy, a, b, c;
            cv::Sobel(image, dx, CV_64F, 1, 0);
            cv::Sobel(image, dy, CV_64F, 0, 1);
            const int side = blockSize | 1, border = blockSize == 3 ? cv::BORDER_REFLECT_101 : cv::BORDER_REPLICATE;
            for (auto [product, sum] : {std::pair{dx.mul(dx), &a}, {dx.mul(dy), &b}, {dy.mul(dy), &c}})
                cv::boxFilter(cv::Mat(product), *sum, CV_64F, {side, side}, {-1, -1}, false, border);
            const double shift = 2 * std::ceil(2 * std::log2(blockSize)) + 10;

            cv::Mat response(image.size(), CV_32S);
            auto* out = response.ptr<int32_t>();
            ASSERT_EQ(caliCornerResponse(image.data, 37, out, 37, 23, 37, blockSize, kind, 0.04), 0u);
            for (int y = 0; y < image.rows; ++y)
                for (int x = 0; x < image.cols; ++x) {
                    const double p = a.at<double>(y, x), q = b.at<double>(y, x), r = c.at<double>(y, x);
                    double expected = (p + r) / 2 - std::sqrt((p - r) * (p - r) / 4 + q * q);
                    if (kind == CORNER_HARRIS) expected = (p * r - q * q - 0.04 * (p + r) * (p + r)) / std::exp2(shift);
                    const double clipped = std::min(expected, 2147483647.0);
                    const double rounding = 2 + 1e-6 * (kind == CORNER_HARRIS ? p * r / std::exp2(shift) : p + r);
                    ASSERT_NEAR(response.at<int32_t>(y, x), clipped, rounding) << x << ", " << y;
                }
        }
}

TEST(Corners, FindsTheCornersOfSquaresStrongestFirst) {
    const std::vector<CornerPoint> corners = detect(squares());
    ASSERT_EQ(corners.size(), 4u * 5 * 4);
    for (size_t i = 0; i < corners.size(); ++i) {
        const int x = static_cast<int>(corners[i].x + 21) % 50, y = static_cast<int>(corners[i].y + 21) % 50;
        EXPECT_TRUE((x <= 2 || (x >= 20 && x <= 22)) && (y <= 2 || (y >= 20 && y <= 22)))
            << corners[i].x << ", " << corners[i].y;
        EXPECT_LE(corners[i].response, corners[i ? i - 1 : 0].response);
    }
}

TEST(Corners, KeepTheirDistance) {
    const cv::Mat image = noise(200, 150);
    const std::vector<CornerPoint> corners = detect(image);
    ASSERT_GT(corners.size(), 40u);
    for (size_t i = 0; i < corners.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            EXPECT_GE(std::hypot(corners[i].x - corners[j].x, corners[i].y - corners[j].y), 15.f);

    CornerDetectParams any = kParams;
    any.minDistance = 0.5;
    EXPECT_EQ(detect(image, any).size(), 1000u);
    any.maxCorners = 1;
    EXPECT_EQ(detect(image, any)[0].response, corners[0].response);
}

TEST(Corners, MaskLimitsThemAndSetsTheThreshold) {
    cv::Mat image = squares(), mask(image.size(), CV_8U, cv::Scalar(0));
    image(cv::Rect(200, 0, 110, 260)) = noise(110, 260);  // strong, but masked
    mask(cv::Rect(0, 0, 120, 120)).setTo(1);
    const std::vector<CornerPoint> corners = detect(image, kParams, mask);
    EXPECT_EQ(corners.size(), 16u);
    for (const CornerPoint& c : corners) EXPECT_TRUE(c.x < 120 && c.y < 120);
    EXPECT_TRUE(detect(image, kParams, cv::Mat::zeros(image.size(), CV_8U)).empty());
}

TEST(Corners, NoneInAPlainPictureAndNoneForSenselessParameters) {
    EXPECT_TRUE(detect(cv::Mat(50, 50, CV_8U, cv::Scalar(128))).empty());
    EXPECT_TRUE(detect(noise(3, 3)).size() <= 1);

    std::vector<CornerDetectParams> bad(6, kParams);
    bad[0].maxCorners = 0;
    bad[1].qualityLevel = 0;
    bad[2].minDistance = -1;
    bad[3].blockSize = 0;
    bad[4].blockSize = 46;
    bad[5].qualityLevel = std::nan("");
    const cv::Mat image = noise(50, 50);
    for (const CornerDetectParams& params : bad) {
        CornerPoint corner;
        int32_t count = 77;
        EXPECT_EQ(caliDetectCorners(image.data, 50, 50, 50, &corner, &count, &params), 2u);
        EXPECT_EQ(count, 77);
    }
}

TEST(Corners, EqualOnesComeInAFixedOrder) {
    struct Record {
        int response, id;
    };
    std::vector<Record> records;
    for (int i = 0; i < 60; ++i) records.push_back({i / 3 * 7 % 20, i});
    std::vector<Record> partly = records;
    caliSortByResponse(records.data(), 60);
    std::vector<int> ids;
    for (int i = 0; i < 60; ++i) {
        EXPECT_EQ(records[i].response, 19 - i / 3);
        if (i < 12) ids.push_back(records[i].id);
    }
    EXPECT_EQ(ids, (std::vector<int>{53, 51, 52, 44, 42, 43, 33, 35, 34, 26, 25, 24}));

    size_t taken = 0;
    caliTakeByResponse(partly.data(), 60, [&](const Record& r) {
        EXPECT_EQ(r.id, records[taken].id);
        return ++taken < 20;
    });
    EXPECT_EQ(taken, 20u);
}

TEST(Corners, WorkSize) {
    EXPECT_EQ(caliCornerWorkSize(378, 504, &kParams), 28 * 378 * 504 + 1048576);
    CornerDetectParams two = kParams;
    two.blockSize = 2;
    EXPECT_EQ(caliCornerWorkSize(378, 504, &two), 28 * 378 * 504 + 12 * (3 + 504) + 1048576);
}

}  // namespace
