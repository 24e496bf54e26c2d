// The focus distance of a textured wall, for cameras that stand in every way to each other.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "video/focus_distance.h"

namespace {

constexpr int kWidth = 960, kHeight = 540, kFocal = 1000, kWallDepth = 1000;

const cv::Mat& wall() {
    static const cv::Mat picture = [] {
        cv::RNG random(3);
        cv::Mat sum(kHeight, kWidth, CV_8U, cv::Scalar(0));
        for (int block : {64, 16, 4}) {
            cv::Mat grid((kHeight + block - 1) / block, (kWidth + block - 1) / block, CV_8U), large;
            random.fill(grid, cv::RNG::UNIFORM, 0, 80);
            cv::resize(grid, large, {}, block, block, cv::INTER_NEAREST);
            sum += large(cv::Rect(0, 0, kWidth, kHeight));
        }
        return sum;
    }();
    return picture;
}

// From the main to the second camera: a point X is at R(rotation) * X + translation there.
struct Rig {
    cv::Vec3d translation, rotation;
};

cv::Mat secondView(const Rig& rig, double depth) {
    const cv::Matx33d k(kFocal, 0, kWidth / 2, 0, kFocal, kHeight / 2, 0, 0, 1);
    const cv::Matx33d r(rodrigues({rig.rotation[0], rig.rotation[1], rig.rotation[2]}).data());
    const cv::Matx33d plane = r + rig.translation * cv::Matx13d(0, 0, 1 / depth);
    cv::Mat view;
    cv::warpPerspective(wall(), view, k * plane * k.inv(), wall().size(), cv::INTER_LINEAR);
    return view;
}

std::unique_ptr<FocusDistContext> contextFor(const Rig& rig, float fy = kFocal) {
    float v[32] = {};
    for (int camera : {0, 10}) {
        v[camera] = kFocal;
        v[camera + 1] = fy;
        v[camera + 2] = kWidth / 2;
        v[camera + 3] = kHeight / 2;
        v[camera + 8] = 100 * kWidth;
        v[camera + 9] = 100 * kHeight;
    }
    for (int i = 0; i < 3; ++i) {
        v[20 + i] = float(rig.rotation[i]);
        v[26 + i] = float(rig.translation[i]);
    }
    std::unique_ptr<FocusDistContext> context;
    EXPECT_EQ(bkvdDistCreate(&context, v), 0u);
    return context;
}

ImageDesc gray(const cv::Mat& m) { return {PIXFMT_GRAY, m.cols, m.rows, {m.data}, {int32_t(m.step[0])}}; }

float estimate(FocusDistContext* context, const cv::Mat& aux, DistPoint at = {kWidth / 2, kHeight / 2}) {
    const ImageDesc main = gray(wall()), second = gray(aux);
    bkvdDistPrepareFrame(context, &main, &second);
    return bkvdDistEstimate(context, at);
}

}  // namespace

TEST(FocusDistance, IsRightHoweverTheCamerasStand) {
    const struct {
        Rig rig;
        int least, most;
    } kCases[] = {
        {{{48, 0, 0}, {}}, 100, 100},
        {{{0, 48, 0}, {}}, 100, 100},
        // Towards the left and upwards the measured shift is a pixel short.
        {{{-48, 0, 0}, {}}, 102, 102},
        {{{0, -48, 0}, {}}, 102, 102},
        {{{48, 1, -2}, {0.01, 0.02, 0.015}}, 97, 103},
        {{{-48, 2, 1}, {-0.015, 0.03, 0.01}}, 97, 105},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.rig.translation << c.rig.rotation);
        const auto context = contextFor(c.rig);
        const float answer = estimate(context.get(), secondView(c.rig, kWallDepth));
        EXPECT_GE(int(answer), c.least);
        EXPECT_LE(int(answer), c.most);
        EXPECT_GT(answer - std::floor(answer), 0.1f) << "confidence";
    }
}

TEST(FocusDistance, AveragesThirtyFrames) {
    const Rig rig = {{48, 0, 0}, {}};
    const auto context = contextFor(rig);
    const cv::Mat near = secondView(rig, 500), far = secondView(rig, 1000);
    EXPECT_EQ(int(estimate(context.get(), near)), 50);
    const int mixed = int(estimate(context.get(), far));
    EXPECT_GT(mixed, 50);
    EXPECT_LT(mixed, 100);
    for (int i = 0; i < 28; ++i) estimate(context.get(), far);
    EXPECT_LT(int(estimate(context.get(), far)), 101);
    EXPECT_EQ(int(estimate(context.get(), far)), 100);
}

TEST(FocusDistance, SaysWhyThereIsNone) {
    const Rig rig = {{48, 0, 0}, {}};
    const cv::Mat aux = secondView(rig, kWallDepth);
    const auto context = contextFor(rig);
    EXPECT_EQ(bkvdDistEstimate(nullptr, {1, 1}), -5);
    EXPECT_EQ(bkvdDistEstimate(context.get(), {1, 1}), -3);
    EXPECT_EQ(estimate(context.get(), aux(cv::Rect(0, 0, kWidth - 2, kHeight))), -3);
    EXPECT_EQ(estimate(context.get(), aux, {kWidth, 5}), -4);
    EXPECT_EQ(estimate(contextFor(rig, 1.3f * kFocal).get(), aux), -2);
    // Both views alike: the wall would be infinitely far away.
    EXPECT_EQ(estimate(context.get(), wall()), -1);
    EXPECT_EQ(int(estimate(context.get(), aux)), 100) << "and leaves no trace";
    const CameraImageInfo none = {};
    bkvdDistSetCameraInfo(context.get(), none);
    EXPECT_EQ(estimate(context.get(), aux), -3);
}
