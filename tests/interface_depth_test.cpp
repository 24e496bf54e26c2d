// The depth maps that apps get, held against the truth of made scenes.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

using scene::Shape;

constexpr int kWidth = 640, kHeight = 480;  // of the sensors' pictures, and of every scene

uint32_t takeDepth(const scene::Capture& capture, DisparityParam param, cv::Mat* map) {
    StillContext* camera = nullptr;
    CameraImageInfo sizes = {kWidth, kHeight, kWidth, kHeight};
    std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kHeight);
    CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV21), aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
    DepthImage depth = {};
    uint32_t status = QVX_BKIM_Init(&camera, QVX_FULL);
    if (!status) status = QVX_BKIM_SetCameraImageInfo(camera, &sizes);
    if (!status) status = QVX_BKIM_SetCaliData(camera, &data);
    if (!status) status = QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS);
    if (!status) status = QVX_BKIM_CalcDisparityData(camera, &main.desc, &aux.desc, &param);
    if (!status) status = QVX_BKIM_GetGDepthData(camera, &depth);
    const ImageDesc& image = depth.image;
    if (!status) cv::Mat(image.height, image.width, CV_8U, image.plane[0], size_t(image.pitch[0])).copyTo(*map);
    QVX_BKIM_Uninit(&camera);
    return status;
}

// The share of pixels whose disparity is off by more than that many pixels. A map has a scale and an origin of its own:
// a near and a far place tell them.
double wrongShare(const cv::Mat_<uint8_t>& map, const cv::Mat_<float>& truth, cv::Point near, cv::Point far,
                  double tolerance) {
    if (map.size() != truth.size() || map(near) >= map(far)) return 1;
    const double step = (truth(near) - truth(far)) / (map(near) - map(far));
    cv::Mat found;
    map.convertTo(found, CV_32F, step, truth(far) - step * map(far));
    return cv::countNonZero(cv::abs(found - truth) > tolerance) / double(truth.total());
}

DisparityParam defaults() {
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    return param;
}

}  // namespace

// The wall shows the matcher next to nothing, and the jacket has the colours of wall and sofa: the face has to tell
// what belongs to whom.
TEST(Depth, SeparatesAPersonFromABareWall) {
    scene::Scene s;
    s.noise = 2;
    // In the upright picture, of 480 x 640. The sensors see it lying on its side.
    const auto add = [&](Shape::Kind kind, float x, float y, float width, float height, float disparity,
                         cv::Scalar colour, float texture) {
        s.shapes.push_back({kind, y, x, height, width, disparity, colour, texture});
    };
    add(Shape::Rectangle, -50, -50, 600, 800, 6, {150, 165, 170}, 0);  // wall
    add(Shape::Rectangle, -50, 80, 110, 180, 6, {90, 140, 120}, 45);   // what hangs on it
    add(Shape::Rectangle, 430, 120, 100, 160, 6, {120, 90, 150}, 45);
    add(Shape::Rectangle, -50, 530, 600, 200, 6, {90, 50, 40}, 25);  // sofa
    add(Shape::Ellipse, 68, 380, 344, 500, 24, {90, 50, 40}, 0);     // jacket
    for (int i = 0; i < 6; ++i)                                      // its stripes
        add(Shape::Rectangle, 130.0f + 40 * i, 450, 16, 200, 24, {150, 165, 170}, 0);
    add(Shape::Ellipse, 158, 100, 164, 220, 24, {30, 35, 45}, 10);
    add(Shape::Ellipse, 206, 290, 68, 140, 24, {120, 150, 200}, 5);
    add(Shape::Ellipse, 175, 140, 130, 190, 24, {135, 165, 215}, 12);  // face
    const scene::Capture lying = scene::render(s);
    scene::Capture upright;
    cv::rotate(lying.main, upright.main, cv::ROTATE_90_CLOCKWISE);
    cv::rotate(lying.aux, upright.aux, cv::ROTATE_90_CLOCKWISE);
    cv::rotate(lying.disparity, upright.disparity, cv::ROTATE_90_CLOCKWISE);

    const struct {
        const char* what;
        const scene::Capture& capture;
        int32_t orientation, faceValue;
        FaceRect face;
        cv::Point inFace, onSofa;
    } cases[] = {{"as the sensors deliver it", lying, 0, 2, {140, 175, 330, 305}, {240, 240}, {600, 20}},
                 {"turned by the app", upright, 270, 1, {175, 140, 305, 330}, {240, 240}, {20, 600}}};
    for (auto c : cases) {
        SCOPED_TRACE(c.what);
        DisparityParam param = defaults();
        param.orientation = c.orientation;
        param.faces = &c.face, param.faceValues = &c.faceValue, param.faceCount = 1;
        cv::Mat map;
        ASSERT_EQ(takeDepth(c.capture, param, &map), 0u);
        // Half of what lies between the person and the wall.
        EXPECT_LT(wrongShare(map, c.capture.disparity, c.inFace, c.onSofa, 9), 0.02);
    }
}

// As after a fall: turned by a degree, moved by some rows, and darker.
TEST(Depth, MakesUpForASecondCameraThatIsOff) {
    scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
    cv::Mat turn = cv::getRotationMatrix2D({kWidth / 2.0f, kHeight / 2.0f}, 1, 1);
    turn.at<double>(1, 2) += 3;
    cv::warpAffine(capture.aux, capture.aux, turn, capture.aux.size(), cv::INTER_CUBIC, cv::BORDER_REFLECT_101);
    capture.aux *= 0.5;
    cv::Mat map;
    ASSERT_EQ(takeDepth(capture, defaults(), &map), 0u);
    EXPECT_LT(wrongShare(map, capture.disparity, {320, 200}, {320, 20}, 3), 0.04);
}

// A wall without much to match must not stay sharp where it shows between things that stand before it.
TEST(Depth, SeesAPaleWallBetweenLeaves) {
    scene::Scene s;
    s.noise = 2;
    s.shapes = {{Shape::Rectangle, -50, -50, 800, 600, 5, {150, 190, 185}, 3},
                {Shape::Rectangle, -50, 330, 800, 200, 7, {90, 100, 120}, 40}};
    for (int i = 0; i < 5; ++i)
        s.shapes.push_back(
            {Shape::Ellipse, 60.0f + 130 * i, 60.0f + 20 * (i % 2), 70, 330, 28.0f + 2 * (i % 3), {70, 140, 90}, 10});
    const scene::Capture capture = scene::render(s);
    cv::Mat map;
    ASSERT_EQ(takeDepth(capture, defaults(), &map), 0u);
    EXPECT_LT(wrongShare(map, capture.disparity, {95, 225}, {320, 450}, 5), 0.015);
}
