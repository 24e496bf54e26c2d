// The main picture at working size, by each way of scaling.
#include "depth/views.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "platform/status.h"
#include "support/scene.h"

namespace {

TEST(Views, ShowThePictureAtWorkingSize) {
    cv::Mat picture(192, 256, CV_8UC3);
    // Blue grows to the right and red falls downwards, so a mirrored picture or swapped chroma
    // would show up as a colour error. The slopes are gentle enough for different ways of scaling
    // to agree closely.
    for (int y = 0; y < picture.rows; ++y)
        for (int x = 0; x < picture.cols; ++x) picture.at<cv::Vec3b>(y, x) = cv::Vec3b(40 + x / 2, 90, 220 - y / 2);
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    // The sizes are a quarter, a half and the whole of the picture, then an uneven reduction and
    // an enlargement. All are even, since the chroma has half the size each way.
    for (const cv::Size& size :
         {cv::Size(64, 48), cv::Size(128, 96), cv::Size(256, 192), cv::Size(100, 74), cv::Size(300, 200)})
        for (uint32_t format : {PIXFMT_NV12, PIXFMT_NV21}) {
            const scene::Image main = scene::fromBgr(picture, format);
            cv::Mat luma, chroma, colour, expected;
            ASSERT_EQ(dispPrepareGuide(pool.get(), main.desc, &colour, &luma, &chroma, size.width, size.height), 0u);
            ASSERT_EQ(luma.size(), size);
            ASSERT_EQ(chroma.size(), size / 2);
            cv::resize(picture, expected, size);
            EXPECT_LT(cv::norm(colour, expected, cv::NORM_INF), 6) << size << ' ' << format;
        }
    const scene::Image rgb = scene::fromBgr(picture, PIXFMT_RGB24);
    cv::Mat luma, chroma;
    EXPECT_EQ(dispPrepareGuide(pool.get(), rgb.desc, nullptr, &luma, &chroma, 64, 48), unsigned(QVX_UNSUPPORTED));
}

}  // namespace
