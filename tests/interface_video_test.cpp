// The video calls: what they refuse, what they report, and that nothing an app does in everyday use hurts them.
#include <cstring>
#include <iterator>
#include <opencv2/imgproc.hpp>

#include "interface_leftovers.h"
#include "interface_video.h"

namespace {

bool copied(const ImageDesc& from, const ImageDesc& to) {
    for (int y = 0; y < from.height; ++y)
        if (std::memcmp(from.plane[0] + y * from.pitch[0], to.plane[0] + y * to.pitch[0], from.width)) return false;
    return true;
}

// What twenty frames of a square at this disparity before a wall bring.
uint32_t report(uint32_t mode, int width, float far, float near, int faceHeight, int distanceParam = 0,
                bool focusOnTheWall = false) {
    const int height = width / 2;
    const scene::Capture capture = scene::render(scene::wallAndSquare(width, height, far, near));
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV21), aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
    TestVideo video(mode, width, height);
    EXPECT_EQ(video.calibrate(), 0u);
    QVX_BKVD_SetDistanceParam(video.handle, distanceParam);
    if (focusOnTheWall) video.param.focusX = width / 6;
    FaceRect face = {width / 2, height / 2, width / 2 + 100, height / 2 + faceHeight};
    int32_t upright = 1;
    video.param.faces = faceHeight > 0 ? &face : nullptr;
    video.param.faceValues = &upright;
    video.param.faceCount = 1;  // without a list there is none all the same
    return video.film(20, main.desc, &aux.desc);
}

}  // namespace

TEST(VideoHandle, LeavesNoThreadAndNoMemoryBehind) {
    for (const bool withFrame : {false, true}) {
        auto round = [&] {
            TestVideo video;
            const float coef[11] = {};
            uint32_t status = video.calibrate() | QVX_BKVD_SetDistortionCoef(video.handle, coef, coef);
            if (withFrame) status |= video.frame();  // released while its depth is being worked out
            return status;
        };
        for (int i = 0; i < 3; ++i) ASSERT_EQ(round(), 0u);
        // The heap keeps some small blocks of ended threads at hand.
        withFrame ? expectNothingLeft(50, 200000, round) : expectNothingLeft(200, 1000, round);
    }
}

TEST(VideoHandle, RefusesWhatItCantUse) {
    TestVideo video;
    const ImageDesc &main = video.main().desc, &aux = video.aux().desc;
    ImageDesc* out = &video.result.desc;
    const VideoParam* param = &video.param;
    EXPECT_EQ(QVX_BKVD_Process(video.handle, &main, &aux, out, param), 5u) << "not calibrated";
    ASSERT_EQ(video.calibrate(), 0u);
    EXPECT_EQ(QVX_BKVD_Process(video.handle, &main, nullptr, out, param), 1u) << "a first frame without second view";

    uint8_t byte = 0;
    const KernelBinary kernel = {&byte, 1}, empty = {&byte, 0};
    EXPECT_EQ(QVX_BKVD_SetOCLKernel(video.handle, &kernel), 1u);
    const float coef[11] = {};
    const CameraImageInfo sizes = {};
    scene::Image smaller(PIXFMT_NV21, main.width - 2, main.height), gray(PIXFMT_GRAY, main.width, main.height);
    ImageDesc noChroma = *out;
    noChroma.plane[1] = nullptr;
    ImageDesc negative = main, negativeOut = *out;
    negative.width = negativeOut.width = INT32_MIN;
    const uint32_t answers[] = {
        QVX_BKVD_Init(nullptr, 0),
        QVX_BKVD_GetDefaultParam(nullptr),
        QVX_BKVD_SetCameraImageInfo(nullptr, &sizes),
        QVX_BKVD_SetCameraImageInfo(video.handle, nullptr),
        QVX_BKVD_SetCaliData(video.handle, nullptr),
        QVX_BKVD_SetImageDegree(nullptr, 90),
        QVX_BKVD_SetDistortionCoef(video.handle, coef, nullptr),
        QVX_BKVD_SetDistanceParam(nullptr, 30),
        QVX_BKVD_SetOCLKernel(video.handle, &empty),
        QVX_BKVD_Process(nullptr, &main, &aux, out, param),
        QVX_BKVD_Process(video.handle, nullptr, &aux, out, param),
        QVX_BKVD_Process(video.handle, &main, &aux, nullptr, param),
        QVX_BKVD_Process(video.handle, &main, &aux, out, nullptr),
        QVX_BKVD_Process(video.handle, &main, &aux, &smaller.desc, param),
        QVX_BKVD_Process(video.handle, &main, &aux, &gray.desc, param),
        QVX_BKVD_Process(video.handle, &main, &aux, &noChroma, param),
        QVX_BKVD_Process(video.handle, &negative, &aux, &negativeOut, param),
    };
    for (size_t i = 0; i < std::size(answers); ++i) EXPECT_EQ(answers[i], 2u) << "call " << i;
    EXPECT_TRUE(smaller.guardsIntact() && gray.guardsIntact());

    // No estimator for frames that small; reported from the 13th on.
    const scene::Image tiny(PIXFMT_NV21, 64, 8);
    scene::Image same(PIXFMT_NV21, 64, 8, 5);
    uint32_t report = 0;
    for (int i = 0; i < 13; ++i) report = QVX_BKVD_Process(video.handle, &tiny.desc, &tiny.desc, &same.desc, param);
    EXPECT_EQ(report, 4u);

    uint8_t garbage[300] = {};
    const CaliData odd = {garbage, sizeof garbage};
    EXPECT_EQ(QVX_BKVD_SetCaliData(video.handle, &odd), 3u);
    EXPECT_EQ(video.frame(), 5u);
    EXPECT_EQ(QVX_BKVD_Process(video.handle, &main, &aux, &smaller.desc, param), 5u);
}

TEST(VideoReport, ChangesOnlyAfterTwelveFramesInARow) {
    TestVideo video(1);
    video.calibrate();
    auto frames = [&](int count) {
        uint32_t last = 0;
        while (count--) last = video.frame();
        return last;
    };
    EXPECT_EQ(frames(12), 0u);
    EXPECT_EQ(frames(1), uint32_t(QVX_VIDEO_NO_DISTANCE));
    QVX_BKVD_SetDistanceParam(video.handle, 30);
    EXPECT_EQ(frames(12), uint32_t(QVX_VIDEO_NO_DISTANCE));
    EXPECT_EQ(frames(1), 0u);
}

// Distances are 0.725 * width / (disparity - 1) for these cameras. Too far is what lies at 220 or more, with a small
// face 201, and 91 where films are for people.
TEST(VideoReport, TellsWhatWouldMakeThePictureBetter) {
    const uint32_t tooFar = QVX_VIDEO_TOO_FAR, noDepth = QVX_VIDEO_NO_DEPTH, noFace = QVX_VIDEO_NO_FACE;
    EXPECT_EQ(report(0, 640, 0, 3, 0), tooFar);            // 232
    EXPECT_EQ(report(0, 570, 0, 3, 0), 0u);                // 206
    EXPECT_EQ(report(0, 640, 3, 20, 0, 0, true), tooFar);  // the wall
    EXPECT_EQ(report(0, 570, 0, 3, 60), tooFar);           // with a small face
    EXPECT_EQ(report(0, 570, 0, 3, 63), 0u);               // with a large one
    EXPECT_EQ(report(1, 480, 0, 4, 60, 30), tooFar);       // 116
    // Nothing but a wall.
    EXPECT_EQ(report(0, 480, 12, 12, 0), noDepth);
    EXPECT_EQ(report(1, 480, 12, 12, 0, 30), noFace);
    EXPECT_EQ(report(1, 480, 12, 12, 60, 30), 0u);
}

TEST(VideoReport, TellsOfAFingerOnTheSecondLens) {
    const scene::Image finger(PIXFMT_NV21, TestVideo::kWidth, TestVideo::kHeight, 0, 40);
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    EXPECT_EQ(video.film(20, video.main().desc, &finger.desc), uint32_t(QVX_VIDEO_NO_MATCH));
    EXPECT_EQ(video.film(20, video.main().desc, &video.aux().desc), 0u);
}

TEST(VideoReport, TellsOfADegreeThatDoesntFitTheCameras) {
    TestVideo video;
    ASSERT_EQ(video.calibrate() | QVX_BKVD_SetImageDegree(video.handle, 90), 0u);
    EXPECT_EQ(video.film(20, video.main().desc, &video.aux().desc), uint32_t(QVX_NOT_READY));
    EXPECT_TRUE(copied(video.main().desc, video.result.desc));
}

// Where the sensors lie and the app turns their pictures upright, things move down the columns from view to view.
TEST(VideoReport, UprightFramesAreAsFarAwayAsLevelOnes) {
    constexpr int kWidth = 640, kHeight = 480;
    const scene::Capture capture = scene::render(scene::wallAndSquare(kWidth, kHeight, 0, 6));
    auto distance = [&](int degree) {
        auto turned = [degree](const cv::Mat& view) {
            cv::Mat picture = view;
            if (degree == 90) cv::rotate(view, picture, cv::ROTATE_90_COUNTERCLOCKWISE);
            if (degree == 270) cv::rotate(view, picture, cv::ROTATE_90_CLOCKWISE);
            return scene::fromBgr(picture, PIXFMT_NV21);
        };
        const scene::Image main = turned(capture.main), aux = turned(capture.aux);
        TestVideo video(0, kWidth, kHeight);
        EXPECT_EQ(video.calibrate() | QVX_BKVD_SetImageDegree(video.handle, degree), 0u);
        video.param.focusX = main.desc.width / 2;
        video.param.focusY = main.desc.height / 2;
        scene::Image result(PIXFMT_NV21, main.desc.width, main.desc.height);
        EXPECT_EQ(QVX_BKVD_Process(video.handle, &main.desc, &aux.desc, &result.desc, &video.param), 0u);
        return bkvdDistMean(video.handle->focusDist.get(), {video.param.focusX, video.param.focusY});
    };
    const int level = distance(0);
    for (int degree : {90, 270}) EXPECT_NEAR(distance(degree), level, 0.2 * level) << degree;
}

// Film from a tripod: where depth comes out otherwise when it's measured afresh, the blur changes slowly. What moves
// and a new focus point are followed at once.
TEST(VideoFilm, AStillPictureShowsNoStep) {
    constexpr int kWidth = TestVideo::kWidth, kHeight = TestVideo::kHeight;
    // Three walls side by side, the middle one near.
    auto capture = [](float left, float right) {
        const float third = kWidth / 3.0f;
        scene::Scene scene = {kWidth, kHeight, {}, {}};
        for (int i = 0; i < 3; ++i)
            // clang-format off
            scene.shapes.push_back({scene::Shape::Rectangle, i * third - (i == 0 ? 50 : 0), 0,
                                    third + (i == 1 ? 0 : 50), kHeight, i == 0 ? left : i == 1 ? 20 : right,
                                    {128, 128, 128}, 60, i});
        // clang-format on
        return scene::render(scene);
    };
    const scene::Capture first = capture(20, 4), afresh = capture(4, 20);
    const scene::Image main = scene::fromBgr(first.main, PIXFMT_NV21);
    const scene::Image firstAux = scene::fromBgr(first.aux, PIXFMT_NV21);
    const scene::Image aux = scene::fromBgr(afresh.aux, PIXFMT_NV21);

    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    // The largest change of the picture from one frame to the next.
    auto frames = [&](int count, const scene::Image& view, const scene::Image& second) {
        double largest = 0;
        while (count-- > 0) {
            video.param.focusX ^= 8;  // trembles, as a face tracker's does
            const cv::Mat last = lumaOf(video.result.desc).clone();
            EXPECT_EQ(video.film(1, view.desc, &second.desc), 0u);
            largest = std::max(largest, cv::norm(last, lumaOf(video.result.desc), cv::NORM_L1) / double(last.total()));
        }
        return largest;
    };
    auto blur = [&](const scene::Image& view, int x) { return video.blur(view.desc, {x, 20, 100, 230}); };
    constexpr int kLeft = 20, kRight = 360;

    frames(29, main, firstAux);
    EXPECT_GT(blur(main, kRight), 5);
    EXPECT_LT(frames(30, main, aux), 1);
    EXPECT_GT(blur(main, kLeft), 5);

    frames(6, video.main(), video.aux());
    EXPECT_GT(blur(video.main(), kRight), 5) << "another scene, at the second restart";
    frames(30, video.main(), video.aux());
    video.param.focusX = kLeft + 50;
    frames(6, video.main(), video.aux());
    EXPECT_LT(blur(video.main(), kLeft), 1);
}

// Somebody steps before the camera when the film has run for a while.
TEST(VideoFilm, WhatComesNearLaterGetsItsDepth) {
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    const scene::Capture near = scene::render(scene::wallAndSquare(TestVideo::kWidth, TestVideo::kHeight, 4, 44));
    const scene::Image main = scene::fromBgr(near.main, PIXFMT_NV21), aux = scene::fromBgr(near.aux, PIXFMT_NV21);
    video.film(65, video.main().desc, &video.aux().desc);
    video.film(90, main.desc, &aux.desc);
    EXPECT_GT(video.blur(main.desc, {20, 20, 60, 230}), 5) << "the wall";
    EXPECT_LT(video.blur(main.desc, {200, 110, 80, 50}), 1) << "the square";
}

// The depth map is some frames old, but the app's focus point has followed the subject since.
TEST(VideoFilm, ASubjectThatAPanMovesStaysSharp) {
    for (const int scale : {1, 2}) {  // of the frames against the map
        SCOPED_TRACE(scale);
        const cv::Size size(scale * TestVideo::kWidth, scale * TestVideo::kHeight), whole = size * 3 / 2;
        const int still = scale == 1 ? 36 : 12;
        const scene::Capture street =
            scene::render(scene::wallAndSquare(whole.width, whole.height, 4.0f * scale, 20.0f * scale));
        TestVideo video(0, size.width, size.height);
        ASSERT_EQ(video.calibrate(), 0u);
        for (int i = 0; i < still + 26; ++i) {
            const int steps = std::max(i - still, 0);  // to the right and up
            const cv::Point pan = scale * cv::Point(8 * steps, TestVideo::kHeight / 2 - 5 * steps);
            const cv::Point square = cv::Point(whole.width, whole.height) / 3 - pan;
            auto view = [&](const cv::Mat& picture) {
                return scene::fromBgr(picture(cv::Rect(pan, size)).clone(), PIXFMT_NV21);
            };
            const scene::Image main = view(street.main), aux = view(street.aux);
            video.param.focusX = square.x + whole.width / 6;
            video.param.focusY = square.y + whole.height / 6;
            EXPECT_EQ(video.film(1, main.desc, &aux.desc), 0u);
            auto blur = [&](const cv::Rect& strip) {  // just inside the square
                return video.blur(main.desc, {square + scale * strip.tl(), strip.size() * scale});
            };
            if (i < still + 5) continue;  // then also where depth starts afresh, at the 30th and the 60th frame
            EXPECT_LT(blur({5, 40, 25, 50}), 2) << "its front, frame " << i;
            EXPECT_LT(blur({95, 105, 50, 25}), 2) << "its bottom, frame " << i;
            EXPECT_LT(blur({210, 40, 25, 50}), 0.5) << "its back, frame " << i;
        }
    }
}

// No newer depth comes: the point that the viewer touches counts, however near the last one it is.
TEST(VideoFilm, ANewFocusPointCountsWithoutNewDepth) {
    // The square ends at 320. So short a way could also be a subject's that moves.
    constexpr int kOnTheSquare = 302, kOnTheWall = 325;
    const struct {
        const char* name;
        uint64_t refresh;
        const ImageDesc* aux;
        int frames;
    } kFilms[] = {
        {"no second view: no newer depth is expected after half a second", 1, nullptr, 25},
        {"frozen, whatever the second view shows", 0, &TestVideo::main().desc, 6},
    };
    for (const auto& film : kFilms) {
        SCOPED_TRACE(film.name);
        TestVideo video;
        ASSERT_EQ(video.calibrate(), 0u);
        const ImageDesc& main = video.main().desc;
        const cv::Rect square(200, 110, 80, 50);
        video.param.focusX = kOnTheSquare;
        video.film(40, main, &video.aux().desc);
        EXPECT_LT(video.blur(main, square), 1);
        video.param.refresh = film.refresh;
        video.param.focusX = kOnTheWall;
        for (int frames : {film.frames, 60}) {  // the second time after the next restart
            video.film(frames, main, film.aux);
            EXPECT_GT(video.blur(main, square), 5) << frames;
        }
    }
}

// Whatever turns up in the middle of a video comes back as a picture, and the blur comes back with the usual frames.
TEST(VideoEverydayUse, OddFramesDoNoHarm) {
    const float coef[11] = {0, 0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.9f, 1};
    FaceRect faces[20];
    int32_t values[20];
    for (int i = 0; i < 20; ++i) {
        faces[i] = {200 + i, 110, 225 + i, 140};
        values[i] = 1 + i % 4;
    }
    const struct {
        const char* name;
        cv::Size size, auxSize;
        uint32_t format, auxFormat;
    } kFrames[] = {
        {"larger", {960, 540}, {960, 540}, PIXFMT_NV21, PIXFMT_NV21},
        {"smaller", {100, 60}, {100, 60}, PIXFMT_NV21, PIXFMT_NV21},
        {"turned", {270, 480}, {270, 480}, PIXFMT_NV21, PIXFMT_NV21},
        {"tiny", {2, 2}, {2, 2}, PIXFMT_NV21, PIXFMT_NV21},
        {"another format", {480, 270}, {480, 270}, PIXFMT_NV12, PIXFMT_NV12},
        {"a format that video doesn't have", {480, 270}, {480, 270}, PIXFMT_BGR24, PIXFMT_BGR24},
        {"a gray second view", {480, 270}, {480, 270}, PIXFMT_NV21, PIXFMT_GRAY},
        {"a larger second view", {480, 270}, {960, 540}, PIXFMT_NV21, PIXFMT_NV21},
        {"a tiny second view", {480, 270}, {2, 2}, PIXFMT_NV21, PIXFMT_NV21},
    };
    TestVideo video;
    QVX_BKVD_SetDistortionCoef(video.handle, coef, coef);
    ASSERT_EQ(video.calibrate(), 0u);
    for (const auto& f : kFrames) {
        SCOPED_TRACE(f.name);
        cv::Mat a, b;
        cv::resize(video.capture().main, a, f.size);
        cv::resize(video.capture().aux, b, f.auxSize);
        const scene::Image main = scene::fromBgr(a, f.format), aux = scene::fromBgr(b, f.auxFormat);
        scene::Image result(f.format, f.size.width, f.size.height, 6);
        int wrong = 0;
        for (int i = 0; i < 11; ++i) {
            wrong += QVX_BKVD_Process(video.handle, &main.desc, &aux.desc, &result.desc, &video.param) != 0;
            // Depth of other frames doesn't count. With a gray second view they stay what they are.
            if (i == 0 && f.auxFormat != PIXFMT_GRAY) {
                EXPECT_TRUE(copied(main.desc, result.desc));
            }
            if (i % 2) video.finishDepth();
        }
        EXPECT_TRUE(result.guardsIntact());
        // Faces come and go, and so does the second view.
        for (int i = 0; i < 20; ++i) {
            video.param.faces = i % 3 ? faces : nullptr;
            video.param.faceValues = values;
            video.param.faceCount = i % 3 * 10;
            wrong += video.frame(video.main().desc, i % 4 == 3 ? nullptr : &video.aux().desc) != 0;
            if (i % 2) video.finishDepth();
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_FALSE(copied(video.main().desc, video.result.desc));
    }
}
