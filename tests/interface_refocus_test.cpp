// What a viewer sees of a refocused photograph when its depth map is right.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

using scene::Shape;

constexpr int kIntensity = 40;
constexpr double kWidestDisc = 56;  // pixels across, at this intensity

// Y, Cr and Cb. coarseness: how many pixels of the photograph one of the depth map stands for, each way.
cv::Mat refocus(const cv::Mat& photo, const cv::Mat& disparity, int coarseness, cv::Point focus) {
    cv::Mat small, map;
    cv::resize(disparity, small, disparity.size() / coarseness, 0, 0, cv::INTER_NEAREST);
    small.convertTo(map, CV_8U, -1, 200);
    uint32_t extra[] = {0xFFF00001, 0};
    DepthImage depth = {};
    depth.image = {PIXFMT_GRAY, map.cols, map.rows, {map.data}, {map.cols}};
    depth.extra = extra;
    depth.extraSize = sizeof extra;

    std::vector<uint8_t> bytes = scene::levelCalibration(photo.cols, photo.rows);
    CaliData calibration = {bytes.data(), uint32_t(bytes.size())};
    const scene::Image source = scene::fromBgr(photo, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, photo.cols, photo.rows);
    const RenderParam param = {focus.x, focus.y, kIntensity};
    StillContext* gallery = nullptr;
    EXPECT_EQ(QVX_BKIM_Init(&gallery, QVX_RENDER_ONLY), 0u);
    EXPECT_EQ(QVX_BKIM_SetCaliData(gallery, &calibration), 0u);
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(gallery, QVX_EFFECT_REFOCUS), 0u);
    EXPECT_EQ(QVX_BKIM_GProcess(gallery, &depth, &source.desc, &param, &result.desc), 0u);
    QVX_BKIM_Uninit(&gallery);
    cv::Mat seen;
    cv::cvtColor(scene::toBgr(result.desc), seen, cv::COLOR_BGR2YCrCb);
    return seen;
}

scene::Scene quietScene(int width, int height, std::vector<Shape> shapes) {
    scene::Scene scene;
    scene.width = width;
    scene.height = height;
    scene.shapes = std::move(shapes);
    scene.noise = 0;
    return scene;
}

TEST(Refocus, SpotsBecomeDiscsAndLampsShine) {
    const float far = 10, behind = 18, focus = 26, front = 42;
    const cv::Scalar white(255, 255, 255), gray(200, 200, 200), red(0, 0, 255);
    const struct {
        const char* name;
        scene::Light spot;
        int focusX, channel;
        double brightness, diameter;  // above the dark wall; of a disc as large as the brighter half
    } cases[] = {
        {"a lamp far behind", {100, 100, 6, far, white}, 650, 0, 46, kWidestDisc},
        {"something gray", {100, 300, 12, far, gray}, 650, 0, 30, kWidestDisc},
        {"something red", {300, 300, 12, far, red}, 650, 1, 25, kWidestDisc},
        {"a lamp nearer the focus", {500, 100, 6, behind, white}, 650, 0, 169, 19},
        {"something red there", {500, 300, 6, behind, red}, 650, 1, 60, 16},
        {"a lamp in focus", {700, 100, 6, focus, white}, 650, 0, 215, 12},
        {"a lamp in front", {900, 100, 6, front, white}, 650, 0, 31, 30},  // only those behind shine
        {"a lamp before a far focus", {700, 100, 6, focus, white}, 50, 0, 157, 12},
    };
    scene::Scene scene = quietScene(1000, 400, {});
    for (const float depth : {far, far, behind, focus, front})
        scene.shapes.push_back(
            {Shape::Rectangle, 200.0f * float(scene.shapes.size()), 0, 200, 400, depth, {40, 40, 40}, 0});
    for (const auto& c : cases) scene.lights.push_back(c.spot);
    const scene::Capture capture = scene::render(scene);
    for (const auto& c : cases) {
        const cv::Mat seen = refocus(capture.main, capture.disparity, 4, {c.focusX, 50});
        cv::Mat around;
        cv::extractChannel(seen(cv::Rect(int(c.spot.x) - 70, int(c.spot.y) - 70, 140, 140)), around, c.channel);
        const int wall = around.at<uint8_t>(0, 0), brightness = around.at<uint8_t>(70, 70) - wall;
        const int pixels = cv::countNonZero(around > wall + brightness / 2);
        EXPECT_NEAR(brightness, c.brightness, c.brightness / 3) << c.name;
        EXPECT_NEAR(std::sqrt(pixels * 4 / CV_PI), c.diameter, c.diameter / 8) << c.name;
    }
}

// Before a chequered wall, of which a lens makes a plain one.
TEST(Refocus, TheSubjectStaysSharpUpToItsRimAndLeavesNoHalo) {
    auto before = [](cv::Scalar wall) {
        return scene::render(quietScene(800, 600,
                                        {{Shape::Rectangle, 0, 0, 800, 600, 10, wall, 0},
                                         {Shape::Ellipse, 250, 100, 300, 400, 40, {70, 130, 200}, 40, 0}}));
    };
    const scene::Capture plain = before({110, 90, 70});
    cv::Mat photo = before({65, 45, 25}).main, checks(photo.size(), CV_8U), wanted, inside, outside;
    for (int y = 0; y < photo.rows; ++y)
        for (int x = 0; x < photo.cols; ++x) checks.at<uint8_t>(y, x) = (x / 4 + y / 4) % 2;
    before({155, 135, 115}).main.copyTo(photo, checks);
    const cv::Mat seen = refocus(photo, plain.disparity, 8, {400, 300});

    cv::cvtColor(plain.main, wanted, cv::COLOR_BGR2YCrCb);
    cv::distanceTransform(plain.disparity > 20, inside, cv::DIST_L2, 5);
    cv::distanceTransform(plain.disparity < 20, outside, cv::DIST_L2, 5);
    auto error = [&](const cv::Mat& where) {
        return cv::norm(seen, wanted, cv::NORM_L2, where) / std::sqrt(cv::countNonZero(where));
    };
    EXPECT_LT(error(inside > 8), 2.5);
    EXPECT_LT(error((inside > 3) & (inside <= 8)), 18);
    EXPECT_LT(error((outside > 3) & (outside <= 20)), 2.5);
    EXPECT_LT(error(outside > 20), 2);
}

// The subject covers 0.7 % of the picture.
TEST(Refocus, BehindATinySubjectTheWallIsSoft) {
    const scene::Capture capture =
        scene::render(quietScene(1000, 750,
                                 {{Shape::Rectangle, 0, 0, 1000, 750, 10, {120, 130, 110}, 45, 0},
                                  {Shape::Rectangle, 465, 340, 70, 75, 24, {70, 130, 200}, 45, 1}}));
    cv::Mat photo;
    cv::cvtColor(capture.main, photo, cv::COLOR_BGR2YCrCb);
    const cv::Mat seen = refocus(capture.main, capture.disparity, 2, {500, 377});
    auto detail = [](const cv::Mat& picture, const cv::Rect& where) {
        cv::Mat luma, edges;
        cv::extractChannel(picture(where), luma, 0);
        cv::Laplacian(luma, edges, CV_32F);
        return cv::norm(edges, cv::NORM_L1);
    };
    const cv::Rect subject(475, 350, 50, 55), wall(50, 50, 300, 650);
    EXPECT_GT(detail(seen, subject), 0.8 * detail(photo, subject));
    EXPECT_LT(detail(seen, wall), 0.4 * detail(photo, wall));
}

// The blur works on pixels twice as large as those of the photograph.
TEST(Refocus, OutlinesHaveNoSteps) {
    const cv::Scalar dark(40, 40, 40), bright(220, 220, 220);
    const float far = 10, behind = 33, focus = 40;
    const scene::Capture capture = scene::render(quietScene(800, 600,
                                                            {{Shape::Rectangle, 0, 0, 800, 600, far, dark, 0},
                                                             {Shape::Rectangle, 0, 0, 150, 600, focus, dark, 0},
                                                             {Shape::Ellipse, 250, 100, 400, 400, behind, bright, 0}}));
    cv::Mat luma, rays, radii;
    cv::extractChannel(refocus(capture.main, capture.disparity, 4, {50, 300}), luma, 0);
    cv::warpPolar(luma, rays, {240, 720}, {449.5f, 299.5f}, 240, cv::INTER_LINEAR);
    // How far the bright disc reaches in each direction, but for a constant.
    cv::reduce(rays, radii, 1, cv::REDUCE_SUM, CV_32F);
    const cv::Mat steps = (radii.rowRange(1, 720) - radii.rowRange(0, 719)) / (bright[0] - dark[0]);
    EXPECT_LT(cv::norm(steps) / std::sqrt(steps.total()), 0.2);  // pixels, from one half degree to the next
}

}  // namespace
