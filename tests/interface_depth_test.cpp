// The depth maps that apps get, held against the truth of made scenes. Where a map is wrong, a viewer sees sharp what
// should be soft, or the other way round.
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

using scene::Shape;

constexpr int kWidth = 640, kHeight = 480;  // of the main camera's pictures, and of every scene

struct Phone {
    uint32_t format = PIXFMT_NV21;
    CameraImageInfo sensors = {kWidth, kHeight, kWidth, kHeight};
    std::vector<uint8_t> calibration = scene::levelCalibration(kWidth, kHeight);
};

uint32_t takeDepth(const scene::Capture& capture, DisparityParam param, cv::Mat* map, Phone phone = {}) {
    constexpr int kPadding = 32;  // rows of phones' pictures end with some
    const scene::Image main = scene::fromBgr(capture.main, phone.format, kPadding);
    const scene::Image aux = scene::fromBgr(capture.aux, phone.format, kPadding);
    CaliData data = {phone.calibration.data(), static_cast<uint32_t>(phone.calibration.size())};
    StillContext* camera = nullptr;
    DepthImage depth = {};
    uint32_t status = QVX_BKIM_Init(&camera, QVX_FULL);
    if (!status) status = QVX_BKIM_SetCameraImageInfo(camera, &phone.sensors);
    if (!status) status = QVX_BKIM_SetCaliData(camera, &data);
    if (!status) status = QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS);
    if (!status) status = QVX_BKIM_CalcDisparityData(camera, &main.desc, &aux.desc, &param);
    if (!status) status = QVX_BKIM_GetGDepthData(camera, &depth);
    const ImageDesc& image = depth.image;
    if (!status) cv::Mat(image.height, image.width, CV_8U, image.plane[0], size_t(image.pitch[0])).copyTo(*map);
    if (!status && param.faceCount > 0) {
        EXPECT_EQ(std::memcmp(&depth.extra[3], param.faces, sizeof(FaceRect)), 0) << "the face is elsewhere";
    }
    QVX_BKIM_Uninit(&camera);
    return status;
}

// The share of pixels whose disparity is off by more than that many pixels. A map has a scale and an origin of its own:
// a near and a far place tell them. 1 when the map doesn't even have these two in their order.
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

constexpr double kCurvature = 0.1;  // of the lenses: corners lie a fourteenth farther out

// What a camera makes of a picture that neither a lens has bent nor a hand has turned (clockwise, by radians).
cv::Mat seenByCamera(const cv::Mat& picture, cv::Size size, double turn, int interpolation) {
    using Place = std::complex<double>;
    const double focal = 0.725 * size.width, scale = double(picture.cols) / size.width;
    const Place middle(size.width / 2.0, size.height / 2.0), half(0.5, 0.5);
    cv::Mat_<cv::Vec2f> from(size);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const Place bent = (Place(x, y) + half - middle) / focal;
            Place straight = bent;
            for (int i = 0; i < 5; ++i) straight = bent / (1 + kCurvature * std::norm(straight));
            const Place at = scale * (focal * straight * std::polar(1.0, -turn) + middle) - half;
            from(y, x) = {float(at.real()), float(at.imag())};
        }
    cv::Mat seen;
    cv::remap(picture, seen, from, {}, interpolation, cv::BORDER_REFLECT_101);
    return seen;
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
        uint32_t format;
        int32_t orientation, faceValue;
        FaceRect face;
        cv::Point onSofa;
    } cases[] = {{"as the sensors deliver it", lying, PIXFMT_NV21, 0, 2, {140, 175, 330, 305}, {600, 20}},
                 {"turned by the app", upright, PIXFMT_NV12, 270, 1, {175, 140, 305, 330}, {20, 600}}};
    for (auto c : cases) {
        SCOPED_TRACE(c.what);
        DisparityParam param = defaults();
        param.orientation = c.orientation;
        param.faces = &c.face, param.faceValues = &c.faceValue, param.faceCount = 1;
        Phone phone;
        phone.format = c.format;
        cv::Mat map;
        ASSERT_EQ(takeDepth(c.capture, param, &map, phone), 0u);
        // A wall this bare comes out too near. It counts as wrong from two thirds of the way to the person on. Today's
        // networks leave 0.005 of the map wrong, others 0.015.
        EXPECT_LT(wrongShare(map, c.capture.disparity, {240, 240}, c.onSofa, 12), 0.025);
    }
}

// From left to right its disparity falls by two pixels: a map of whole ones would show steps, each as a hard border
// between sharp and blurred.
TEST(Depth, AWallThatRunsAwayHasNoSteps) {
    scene::Scene s;
    s.noise = 2;
    for (int x = -20; x < kWidth + 20; x += 4)  // strips of one texture, each a little behind the one before
        s.shapes.push_back(
            {Shape::Rectangle, x - 2.0f, -5, 6, kHeight + 10, 8.5f - 2.0f * x / kWidth, {120, 130, 140}, 40, 1});
    const scene::Capture capture = scene::render(s);
    cv::Mat map;
    ASSERT_EQ(takeDepth(capture, defaults(), &map), 0u);
    EXPECT_LT(wrongShare(map, capture.disparity, {40, 240}, {600, 240}, 0.25), 0.02);
}

// Curved lenses, and a second camera that takes smaller and darker pictures.
TEST(Depth, BringsTwoRealCamerasTogether) {
    scene::Scene s;
    s.noise = 2;
    s.shapes = {{Shape::Rectangle, -50, -50, 800, 600, 5, {150, 140, 145}, 15}};
    for (int i = 0; i < 12; ++i)
        s.shapes.push_back(
            {Shape::Ellipse, 15.0f + 160 * (i % 4), 10.0f + 160 * (i / 4), 110, 130, 25, {120, 150, 130}, 15});
    const scene::Capture ideal = scene::render(s);
    const cv::Size size(kWidth, kHeight);
    const cv::Mat main = seenByCamera(ideal.main, size, 0, cv::INTER_CUBIC);
    const cv::Mat truth = seenByCamera(ideal.disparity, size, 0, cv::INTER_NEAREST);

    const struct {
        const char* what;
        double turn;     // of the second camera, which the calibration knows
        cv::Rect shown;  // of its picture
    } cases[] = {{"level", 0.02, {0, 0, 480, 360}}, {"askew, and a second picture of 16:9", 0.1, {0, 45, 480, 270}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const cv::Mat aux = 0.7 * seenByCamera(ideal.aux, {480, 360}, c.turn, cv::INTER_CUBIC)(c.shown);
        // Both sensors have twice the main picture's size, and the calibration is for them.
        Phone phone;
        phone.sensors = {2 * kWidth, 2 * kHeight, 2 * kWidth, 2 * kHeight};
        phone.calibration = scene::levelCalibration(2 * kWidth, 2 * kHeight);
        const auto put = [&](int index, double value) { scene::setNumber(phone.calibration, index, value); };
        put(5, kCurvature), put(15, kCurvature);
        // How the second camera is turned, and where it lies.
        put(22, c.turn), put(26, -10 * std::cos(c.turn)), put(27, -10 * std::sin(c.turn));
        cv::Mat map;
        ASSERT_EQ(takeDepth({main, aux, truth}, defaults(), &map, phone), 0u);
        // Outlines make half of it. A map that isn't bent back for the lens has 0.027.
        EXPECT_LT(wrongShare(map, truth, {230, 235}, {320, 235}, 5), 0.016);
    }
}

// Both cameras expose alike, but the second picture is 16:9 and ends below the bright sky.
TEST(Depth, ASkyThatOnlyOnePictureShowsIsNoMatterOfExposure) {
    scene::Scene s;
    s.noise = 2;
    s.shapes = {{Shape::Rectangle, -50, -50, 800, 600, 5, {70, 70, 70}, 15},
                {Shape::Rectangle, -50, -50, 800, 115, 5, {240, 240, 240}, 15}};
    for (int i = 0; i < 8; ++i)
        s.shapes.push_back(
            {Shape::Ellipse, 15.0f + 160 * (i % 4), 100.0f + 160 * (i / 4), 110, 130, 25, {60, 80, 65}, 15});
    scene::Capture capture = scene::render(s);
    capture.aux = capture.aux.rowRange(60, 420);
    cv::Mat map;
    ASSERT_EQ(takeDepth(capture, defaults(), &map), 0u);
    EXPECT_LT(wrongShare(map, capture.disparity, {230, 165}, {310, 165}, 5), 0.1);
}

// As after a fall: the calibration doesn't know that the cameras lie askew by 5 degrees, and the second one is turned
// by another degree and looks higher.
TEST(Depth, MakesUpForCamerasThatAreOff) {
    scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
    const auto turn = [](cv::Mat* view, double angle, double rows, int interpolation) {
        cv::Mat turned = cv::getRotationMatrix2D({kWidth / 2.0f, kHeight / 2.0f}, angle, 1);
        turned.at<double>(1, 2) += rows;
        cv::warpAffine(*view, *view, turned, view->size(), interpolation, cv::BORDER_REFLECT_101);
    };
    turn(&capture.main, 5, 0, cv::INTER_CUBIC);
    turn(&capture.disparity, 5, 0, cv::INTER_NEAREST);
    turn(&capture.aux, 6, 3, cv::INTER_CUBIC);
    cv::Mat map;
    ASSERT_EQ(takeDepth(capture, defaults(), &map), 0u);
    // Outlines make 0.035 of it: there are many.
    EXPECT_LT(wrongShare(map, capture.disparity, {320, 200}, {320, 20}, 3), 0.05);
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
    EXPECT_LT(wrongShare(map, capture.disparity, {95, 225}, {320, 450}, 5), 0.03);
}
