// Area means, against OpenCV's.
#include "platform/area_mean.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

namespace {

TEST(AreaMean, EqualsTheMeanOfTheCoveredArea) {
    const cv::Size sizes[][2] = {{{640, 480}, {320, 320}},
                                 {{641, 333}, {320, 320}},
                                 {{37, 20}, {37, 7}},
                                 {{9, 9}, {1, 1}},
                                 {{100, 250}, {320, 320}}};
    for (const auto& size : sizes)
        for (const int type : {CV_8UC1, CV_8UC2}) {
            cv::Mat src(size[0], type), dst(size[1], type), expected;
            cv::randu(src, 0, 256);
            areaMean(nullptr, src, dst);
            cv::resize(src, expected, size[1], 0, 0, cv::INTER_AREA);
            EXPECT_LE(cv::norm(dst, expected, cv::NORM_INF), 1) << size[0] << size[1];
        }
    cv::Mat white(30, 50, CV_8UC1, cv::Scalar(255)), small(11, 13, CV_8UC1);
    areaMean(nullptr, white, small);
    EXPECT_EQ(cv::countNonZero(small != 255), 0);
}

}  // namespace
