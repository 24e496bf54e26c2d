// What a viewer sees of a film: the subject as sharp as it was, what stands before and behind it soft, and a clean
// outline between them.
#include <cmath>
#include <cstring>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "interface_video.h"

namespace {

constexpr int kWidth = TestVideo::kWidth, kHeight = TestVideo::kHeight;
constexpr float kPerson = 12, kBush = 24;  // disparities
const FaceRect kFace = {194, 53, 266, 153};

// A person between houses under a bare sky, and a bush that is nearer still.
const scene::Capture& street() {
    const auto R = scene::Shape::Rectangle, E = scene::Shape::Ellipse;
    static const scene::Capture capture = scene::render({kWidth,
                                                         kHeight,
                                                         {{R, -100, -100, 700, 500, 2, {120, 110, 100}, 0},
                                                          {R, -100, 60, 280, 300, 3, {90, 120, 150}, 45},
                                                          {R, 330, 40, 300, 300, 4, {150, 120, 90}, 45},
                                                          {R, -100, 200, 700, 200, 6, {100, 130, 110}, 45},
                                                          {E, 133, 178, 194, 194, kPerson, {90, 50, 40}, 30},
                                                          {E, 184, 30, 92, 114, kPerson, {30, 35, 45}, 30},
                                                          {E, 211, 130, 38, 76, kPerson, {120, 150, 200}, 30},
                                                          {E, 194, 53, 72, 100, kPerson, {135, 165, 215}, 30},
                                                          {E, 208, 94, 14, 6, kPerson, {40, 40, 50}, 0},
                                                          {E, 238, 94, 14, 6, kPerson, {40, 40, 50}, 0},
                                                          {E, 218, 124, 24, 6, kPerson, {90, 90, 170}, 0},
                                                          {E, 360, 120, 90, 200, kBush, {70, 170, 90}, 45}},
                                                         {}});
    return capture;
}

// The second camera against the first one.
struct Stance {
    double pitch = 0, roll = 0;  // radians
    double zoom = 1;
    double curved = 0;  // its lens: the first radial term
};
constexpr double kFocal = 0.725 * kWidth;

cv::Mat seenFrom(const Stance& s, const cv::Mat& view) {
    const cv::Matx33d turnedBack(1, s.roll, 0, -s.roll, 1, s.pitch, 0, -s.pitch, 1);
    cv::Mat_<cv::Vec2f> from(view.size());
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const cv::Vec2d seen((x - kWidth / 2.) / (kFocal * s.zoom), (y - kHeight / 2.) / (kFocal * s.zoom));
            cv::Vec2d straight = seen;
            for (int i = 0; i < 5; ++i) straight = seen / (1 + s.curved * straight.dot(straight));
            const cv::Vec3d ray = turnedBack * cv::Vec3d(straight[0], straight[1], 1);
            from(y, x) = {float(kWidth / 2. + kFocal * ray[0] / ray[2]),
                          float(kHeight / 2. + kFocal * ray[1] / ray[2])};
        }
    cv::Mat out;
    cv::remap(view, out, from, {}, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    return out;
}

uint32_t calibrate(VideoContext* handle, const Stance& s) {
    std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kHeight);
    // Two focal lengths and the lens, then how it's turned and where it sits.
    const std::pair<int, double> values[] = {{10, kFocal * s.zoom}, {11, kFocal * s.zoom}, {15, s.curved},
                                             {20, s.pitch},         {22, s.roll},          {27, -10 * s.roll}};
    for (const auto& [index, value] : values) {
        const float f = float(value);
        std::memcpy(&bytes[4 * index], &f, 4);
    }
    const CaliData data = {bytes.data(), uint32_t(bytes.size())};
    return QVX_BKVD_SetCaliData(handle, &data);
}

cv::Mat grown(const cv::Mat& mask, int by) {
    cv::Mat out;
    const int side = 2 * std::abs(by) + 1;
    const cv::Mat disc = cv::getStructuringElement(cv::MORPH_ELLIPSE, {side, side});
    by < 0 ? cv::erode(mask, out, disc) : cv::dilate(mask, out, disc);
    return out;
}

// Films both views until the blur has settled, and looks at how much of the picture's detail is left where.
void expectOnlyThePersonSharp(TestVideo& video, const cv::Mat& main, const cv::Mat& aux, const cv::Mat& person,
                              const cv::Mat& bush) {
    const scene::Image mainFrame = scene::fromBgr(main, PIXFMT_NV21), auxFrame = scene::fromBgr(aux, PIXFMT_NV21);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(video.frame(mainFrame.desc, &auxFrame.desc), 0u);
        video.finishDepth();
    }
    const cv::Mat before = scene::toBgr(mainFrame.desc), after = scene::toBgr(video.result.desc);
    auto left = [&](const cv::Mat& where) {
        auto detail = [&](const cv::Mat& picture) {
            cv::Mat mean, fine;
            cv::blur(picture, mean, {9, 9});
            cv::subtract(picture, mean, fine, {}, CV_32F);
            return cv::norm(fine, cv::NORM_L1, where);
        };
        return detail(after) / detail(before);
    };
    const cv::Mat inside = grown(person, -6), besideBush = ~grown(bush, 8);
    EXPECT_GT(left(inside), 0.97) << "the person";
    EXPECT_GT(left(person & ~inside), 0.55) << "the person's outline";
    EXPECT_LT(left(grown(person, 12) & ~grown(person, 4) & besideBush), 0.55) << "close to the outline";
    EXPECT_LT(left(~grown(person, 16) & besideBush), 0.22) << "the background";
    EXPECT_LT(left(grown(bush, -6)), 0.22) << "the bush";
}

}  // namespace

TEST(FilmLook, OnlyThePersonIsSharpHoweverTheCamerasStand) {
    const struct {
        const char* name;
        Stance second;
        bool isCalibrated;
        int degree;
    } kCameras[] = {
        {"side by side", {}, true, 0},
        {"the second one a little off", {0.017, 0.005, 1.01}, false, 0},
        {"the second one far off and its lens curved, as its calibration says", {0.07, 0.035, 1.25, -0.2}, true, 0},
        {"above each other and a little off", {0.017, 0.005, 1}, false, 270},
    };
    for (const auto& cameras : kCameras) {
        SCOPED_TRACE(cameras.name);
        cv::Mat main = street().main, aux = seenFrom(cameras.second, street().aux);
        cv::Mat person = street().disparity == kPerson, bush = street().disparity == kBush;
        cv::Point face((kFace.left + kFace.right) / 2, (kFace.top + kFace.bottom) / 2);
        if (cameras.degree == 270) {
            for (cv::Mat* picture : {&main, &aux, &person, &bush}) {
                cv::Mat upright;
                cv::rotate(*picture, upright, cv::ROTATE_90_CLOCKWISE);
                *picture = upright;
            }
            face = {kHeight - face.y, face.x};
        }
        TestVideo video(0, main.cols, main.rows);
        ASSERT_EQ(video.calibrate() | QVX_BKVD_SetImageDegree(video.handle, cameras.degree), 0u);
        if (cameras.isCalibrated) {
            ASSERT_EQ(calibrate(video.handle, cameras.second), 0u);
        }
        video.param.focusX = face.x;
        video.param.focusY = face.y;
        expectOnlyThePersonSharp(video, main, aux, person, bush);
    }
}

// So far away that both views show the same. Then the person is found by the face.
TEST(FilmLook, APersonFarAwayIsSharpOnceTheFaceIsKnown) {
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    FaceRect face = kFace;
    int32_t bodyBelow = 1;
    video.param.focusX = (face.left + face.right) / 2;
    video.param.focusY = (face.top + face.bottom) / 2;
    video.param.faces = &face;
    video.param.faceValues = &bodyBelow;
    video.param.faceCount = 1;
    expectOnlyThePersonSharp(video, street().main, seenFrom({}, street().main), street().disparity == kPerson,
                             street().disparity == kBush);
}
