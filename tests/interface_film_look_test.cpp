// What a viewer sees of a film: the subject as sharp as it was, what stands before and behind it soft, and a clean
// outline between them.
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "drawn_person.h"
#include "interface_video.h"

namespace {

constexpr int kWidth = TestVideo::kWidth, kHeight = TestVideo::kHeight;
constexpr float kPerson = 12, kBush = 30;  // disparities
const FaceRect kFace = {194, 53, 266, 153};
const cv::Point kFaceMiddle((kFace.left + kFace.right) / 2, (kFace.top + kFace.bottom) / 2);

struct Street {
    cv::Mat main, aux;     // as the two cameras see it
    cv::Mat person, bush;  // where these are in the first one's picture
};

// A person between houses under a bare sky, and a bush that is nearer still. way: how far the person has walked.
Street street(cv::Point way = {}) {
    constexpr int kRoom = 120;  // around the frame, for the person to walk in
    const auto R = scene::Shape::Rectangle, E = scene::Shape::Ellipse;
    const scene::Shape sky = {R, -100, -100, 900, 700, 2, {120, 110, 100}, 0};
    static const scene::Capture houses = scene::render({kWidth,
                                                        kHeight,
                                                        {sky,
                                                         {R, -100, 60, 280, 300, 3, {90, 120, 150}, 45},
                                                         {R, 330, 40, 300, 300, 4, {150, 120, 90}, 45},
                                                         {R, -100, 200, 700, 200, 6, {100, 130, 110}, 45},
                                                         {E, 360, 120, 90, 200, kBush, {70, 170, 90}, 45}},
                                                        {}});
    static const scene::Capture figure = [&] {
        scene::Scene s = {kWidth + 2 * kRoom,
                          kHeight + 2 * kRoom,
                          {{E, 133, 178, 194, 194, kPerson, {90, 50, 40}, 30},
                           {E, 184, 30, 92, 114, kPerson, {30, 35, 45}, 30},
                           {E, 211, 130, 38, 76, kPerson, {120, 150, 200}, 30},
                           {E, 194, 53, 72, 100, kPerson, {135, 165, 215}, 30},
                           {E, 208, 94, 14, 6, kPerson, {40, 40, 50}, 0},
                           {E, 238, 94, 14, 6, kPerson, {40, 40, 50}, 0},
                           {E, 218, 124, 24, 6, kPerson, {90, 90, 170}, 0}},
                          {}};
        for (scene::Shape& shape : s.shapes) shape.x += kRoom, shape.y += kRoom;
        s.shapes.insert(s.shapes.begin(), sky);
        return scene::render(s);
    }();
    const cv::Rect frame(cv::Point(kRoom, kRoom) - way, houses.main.size());
    const cv::Mat person = figure.disparity == kPerson;
    Street out = {houses.main.clone(), houses.aux.clone(), person(frame), houses.disparity == kBush};
    figure.main(frame).copyTo(out.main, out.person);
    figure.aux(frame).copyTo(out.aux, person(frame + cv::Point(int(kPerson), 0)));
    return out;
}

// The second camera against the first one.
struct Stance {
    double pitch = 0, roll = 0;  // radians
    double zoom = 1;
    double curved = 0;  // its lens: the first radial term
    double pixels = 1;  // its picture's width against the first one's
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
    cv::resize(out, out, {}, s.pixels, s.pixels, cv::INTER_AREA);
    return out;
}

// As phones have them: the cameras' images are 4:3, a film shows the middle of them.
uint32_t calibrate(VideoContext* handle, const Stance& s) {
    constexpr int kWholeHeight = kWidth * 3 / 4;
    std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kWholeHeight);
    const double width = kWidth * s.pixels, height = kWholeHeight * s.pixels, focal = kFocal * s.zoom * s.pixels;
    const std::pair<int, double> values[] = {{10, focal},    {11, focal},       {12, width / 2},    {13, height / 2},
                                             {15, s.curved}, {18, 100 * width}, {19, 100 * height}, {20, s.pitch},
                                             {22, s.roll},   {27, -10 * s.roll}};
    for (const auto& [index, value] : values) scene::setNumber(bytes, index, value);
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

// How much of the picture's detail is left: 1 where it's sharp, 0.15 where it's wholly blurred. outline: the person's
// last 6 pixels; beside: what shows 4 to 12 pixels beyond them, where a sharp seam would be.
struct Detail {
    double person, outline, beside, background, bush;
};

Detail detailLeft(const Street& before, const cv::Mat& after) {
    const cv::Mat &person = before.person, &bush = before.bush;
    auto left = [&](const cv::Mat& where) {
        auto detail = [&](const cv::Mat& picture) {
            cv::Mat mean, fine;
            cv::blur(picture, mean, {9, 9});
            cv::subtract(picture, mean, fine, {}, CV_32F);
            return cv::norm(fine, cv::NORM_L1, where);
        };
        return detail(after) / detail(before.main);
    };
    const cv::Mat inside = grown(person, -6), besideBush = ~grown(bush, 8);
    return {left(inside), left(person & ~inside), left(grown(person, 12) & ~grown(person, 4) & besideBush),
            left(~grown(person, 16) & besideBush), left(grown(bush, -6))};
}

// What is left in the last of so many frames.
Detail film(TestVideo& video, const Street& s, int frames, bool withSecondView = true) {
    const scene::Image main = scene::fromBgr(s.main, PIXFMT_NV21, 32), aux = scene::fromBgr(s.aux, PIXFMT_NV21, 32);
    EXPECT_EQ(video.film(frames, main.desc, withSecondView ? &aux.desc : nullptr), 0u);
    return detailLeft(s, scene::toBgr(video.result.desc));
}

void expectOnlyThePersonSharp(const Detail& left, double person = 0.95) {
    EXPECT_GT(left.person, person);
    EXPECT_GT(left.outline, 0.47);
    EXPECT_LT(left.beside, 0.65);
    EXPECT_LT(left.background, 0.28);
    EXPECT_LT(left.bush, 0.28);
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
        {"the second one a little off", {0.017, 0.005, 1.03}, false, 0},
        // Its lens is curved, too.
        {"the second one far off, as its calibration says", {0.07, 0.035, 1.25, -0.2, 0.8}, true, 0},
        {"above each other and a little off", {0.017, 0.005, 1}, false, 270},
        {"above each other and far off, as the calibration says", {0.07, 0.035, 1.25, -0.2}, true, 270},
    };
    for (const auto& cameras : kCameras) {
        SCOPED_TRACE(cameras.name);
        Street seen = street();
        seen.aux = seenFrom(cameras.second, seen.aux);
        cv::Point face = kFaceMiddle;
        if (cameras.degree == 270) {
            for (cv::Mat* picture : {&seen.main, &seen.aux, &seen.person, &seen.bush}) *picture = turned(*picture, 3);
            face = {kHeight - face.y, face.x};
        }
        TestVideo video(0, seen.main.cols, seen.main.rows);
        const Stance known = cameras.isCalibrated ? cameras.second : Stance();
        ASSERT_EQ(calibrate(video.handle, known) | QVX_BKVD_SetImageDegree(video.handle, cameras.degree), 0u);
        video.param.focusX = face.x;
        video.param.focusY = face.y;
        expectOnlyThePersonSharp(film(video, seen, 10));
    }
}

// So far away that both views show the same. Then the person is found by the face, however the phone is held.
TEST(FilmLook, APersonFarAwayIsSharpOnceTheFaceIsKnown) {
    for (int32_t faceCode : {1, 2, 3, 4}) {
        SCOPED_TRACE(faceCode);
        Street seen = street();
        seen.aux = seenFrom({}, seen.main);
        for (cv::Mat* picture : {&seen.main, &seen.aux, &seen.person, &seen.bush})
            *picture = turned(*picture, faceCode);
        FaceRect face = turned(kFace, {kWidth, kHeight}, faceCode);
        TestVideo video(0, seen.main.cols, seen.main.rows);
        ASSERT_EQ(video.calibrate(), 0u);
        video.param.focusX = (face.left + face.right) / 2;
        video.param.focusY = (face.top + face.bottom) / 2;
        video.param.faces = &face;
        video.param.faceValues = &faceCode;
        video.param.faceCount = 1;
        expectOnlyThePersonSharp(film(video, seen, 10));
    }
}

// The same, on a walk. The app's face detector misses the face for some frames, and each depth job takes eight.
TEST(FilmLook, AFaceThatIsLostForAMomentChangesNothing) {
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    int32_t upright = 1;
    for (int i = 0; i < 20; ++i) {
        SCOPED_TRACE(i);
        const cv::Point way(8 * i - 100, 0);
        Street seen = street(way);
        seen.aux = seenFrom({}, seen.main);
        FaceRect face = {kFace.left + way.x, kFace.top, kFace.right + way.x, kFace.bottom};
        video.param.focusX = kFaceMiddle.x + way.x;
        video.param.focusY = kFaceMiddle.y;
        video.param.faces = &face;
        video.param.faceValues = &upright;
        video.param.faceCount = i < 8 || i >= 16;
        const Detail left = film(video, seen, 1);
        video.handle->engine->estimator->jobFinished = i % 8 == 0;
        if (i >= 5) expectOnlyThePersonSharp(left, 0.9);
    }
}

// Up some stairs, from left to right. Only every second frame has its second view.
TEST(FilmLook, WhoWalksStaysSharpAndLeavesNoTrail) {
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    for (int i = 0; i < 30; ++i) {
        SCOPED_TRACE(i);
        const int steps = std::max(i - 10, 0);
        const cv::Point way(5 * steps - 90, 30 - 4 * steps), face = kFaceMiddle + way;
        video.param.focusX = face.x;
        video.param.focusY = face.y;
        const Detail left = film(video, street(way), 1, i % 2 == 0);
        // Whoever sets out is noticed some frames late.
        if (i >= 5) expectOnlyThePersonSharp(left, i < 18 ? 0.8 : 0.98);
    }
}

// A tap or a moved slider shows within six frames, also where the film has been calm for long.
TEST(FilmLook, WhatTheViewerChoosesShowsAtOnce) {
    TestVideo video;  // with the person in focus
    ASSERT_EQ(video.calibrate(), 0u);
    FaceRect face = kFace;
    int32_t upright = 1;
    video.param.faces = &face;
    video.param.faceValues = &upright;
    video.param.faceCount = 1;
    const Street seen = street();
    auto choose = [&](cv::Point focus, int level) {
        film(video, seen, 18);
        video.param.focusX = focus.x;
        video.param.focusY = focus.y;
        video.param.blurLevel = level;
        return film(video, seen, 6);
    };
    const cv::Point bush(405, 220), houseAbove(405, 60);
    const Detail near = choose(bush, 100);
    EXPECT_GT(near.bush, 0.9);
    EXPECT_LT(near.person, 0.4);
    EXPECT_LT(near.background, 0.28);
    const Detail far = choose(houseAbove, 100);
    EXPECT_GT(far.background, 0.8);
    EXPECT_LT(far.bush, 0.4);
    const Detail faint = choose(houseAbove, 20);
    EXPECT_GT(faint.bush, 0.4);
    EXPECT_LT(faint.bush, 0.7);
}

// As some phones film: large, in planes, and refocused where the frame lies.
TEST(FilmLook, LargePlanarFramesAreRefocusedInPlace) {
    const Street seen = street();
    cv::Mat main, aux, after;
    cv::resize(seen.main, main, {}, 4, 4, cv::INTER_CUBIC);
    cv::resize(seen.aux, aux, {}, 4, 4, cv::INTER_CUBIC);
    const scene::Image second = scene::fromBgr(aux, PIXFMT_GRAY);
    TestVideo video(0, main.cols, main.rows);
    ASSERT_EQ(video.calibrate(), 0u);
    video.param.focusX = 4 * kFaceMiddle.x;
    video.param.focusY = 4 * kFaceMiddle.y;
    scene::Image frame;
    for (int i = 0; i < 3; ++i) {
        frame = scene::fromBgr(main, PIXFMT_NV21);
        const ImageDesc& d = frame.desc;
        cv::Mat pairs(d.height / 2, d.width / 2, CV_8UC2, d.plane[1], size_t(d.pitch[1])), vu[2];
        cv::split(pairs, vu);
        const int pitch = int(vu[0].step);
        ImageDesc planar = {
            PIXFMT_YV12, d.width, d.height, {d.plane[0], vu[0].data, vu[1].data}, {d.pitch[0], pitch, pitch}};
        EXPECT_EQ(QVX_BKVD_Process(video.handle, &planar, &second.desc, &planar, &video.param), 0u);
        video.finishDepth();
        cv::merge(vu, 2, pairs);
    }
    cv::resize(scene::toBgr(frame.desc), after, seen.main.size(), 0, 0, cv::INTER_AREA);
    const Detail left = detailLeft(seen, after);
    EXPECT_GT(left.person, 0.93);
    EXPECT_LT(left.background, 0.85);  // most of the blur is finer than these pixels
}
