// The whole road from a made capture to its depth map.
#include "depth/pipeline.h"

#include <opencv2/imgproc.hpp>

#include "depth_camera.h"

namespace {

TEST(DepthPipeline, FindsTheDepthsOfAPhotograph) {
    const Pair pair(scene::wallAndSquare(4032, 3024, 40, 160));
    Camera camera(4032, 3024, 1008, 756);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    ASSERT_EQ(camera.map().size(), cv::Size(1008, 756));
    const double onePixel = 255.0 / camera.engine->disparityRange;
    const int far = camera.depthAt(0.9f, 0.5f), near = camera.depthAt(0.5f, 0.5f);
    EXPECT_NEAR(far - near, (160 - 40) / 4 * onePixel, 2);

    // The square spans the middle third each way; 12 pixels around its outline are free.
    const cv::Rect square(336, 252, 336, 252), inside(348, 264, 312, 228), around(324, 240, 360, 276);
    cv::Mat nearPixels = camera.map() < (near + far) / 2;
    EXPECT_EQ(cv::countNonZero(nearPixels(inside)), inside.area());
    nearPixels(around).setTo(0);
    EXPECT_EQ(cv::countNonZero(nearPixels), 0);
}

TEST(DepthPipeline, GivesTheSameMapOnAFreshAndOnAUsedHandle) {
    const Pair pair(scene::wallAndSquare(672, 504, 5, 25)), small(scene::wallAndSquare(320, 240, 3, 14));
    const Pair wide(scene::wallAndSquare(672, 378, 5, 25));
    Camera used(672, 504, 336, 252);
    int good = 0;
    auto check = [&](const Pair& p, int orientation, const CaliRecord* calibration = nullptr) {
        Camera fresh(672, 504, 336, 252);
        for (Camera* camera : {&used, &fresh})
            if (calibration) bkimEngineSetCalibration(camera->engine.get(), calibration, sizeof *calibration);
        const uint32_t status = used.take(p.main, p.aux, orientation);
        EXPECT_EQ(status, fresh.take(p.main, p.aux, orientation)) << orientation;
        EXPECT_EQ(used.map().size(), cv::Size(336, 252));
        EXPECT_TRUE(sameMap(used.map(), fresh.map())) << orientation;
        good += status == 0;
        return status;
    };
    for (int orientation : {0, 10, 0, 350, 170, 10, 90, 180, 270}) check(pair, orientation);
    EXPECT_EQ(check(pair, 45), unsigned(QVX_NOT_READY));
    EXPECT_EQ(check(small, 0), 0u);
    EXPECT_EQ(check(wide, 0), 0u);
    EXPECT_EQ(check(pair, 10), 0u);
    EXPECT_GE(good, 10);
    CaliRecord turned = used.engine->caliRecord;
    turned.rotation[2] = 0.02f;
    check(pair, 10, &turned);
}

TEST(DepthPipeline, TurnsVerticalCamerasToo) {
    // Cameras above each other: the level capture, turned.
    scene::Capture capture = scene::render(scene::wallAndSquare(756, 1008, 10, 50));
    cv::rotate(capture.main, capture.main, cv::ROTATE_90_CLOCKWISE);
    cv::rotate(capture.aux, capture.aux, cv::ROTATE_90_CLOCKWISE);
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV12), aux = scene::fromBgr(capture.aux, PIXFMT_NV12);
    Camera camera(1008, 756, 504, 378);
    CaliRecord record = camera.engine->caliRecord;
    std::swap(record.translation[0], record.translation[1]);
    bkimEngineSetCalibration(camera.engine.get(), &record, sizeof record);
    for (int orientation : {270, 260}) {
        ASSERT_EQ(camera.take(main, aux, orientation), 0u) << orientation;
        ASSERT_EQ(camera.map().size(), cv::Size(504, 378));
        const int difference = camera.depthAt(0.5f, 0.1f) - camera.depthAt(0.5f, 0.5f);
        EXPECT_NEAR(difference, 20 * 255 / camera.engine->disparityRange, 5) << orientation;
    }
}

TEST(DepthPipeline, WorksInSettingsThatNobodyMakesYet) {
    const Pair pair(scene::wallAndSquare(1344, 1008, 10, 50));
    Camera uncalibrated(1344, 1008), margin(1344, 1008);
    uncalibrated.engine->calibrated = false;
    margin.engine->auxMargin = true;  // the second view is searched beyond the main view's edges
    for (Camera* camera : {&uncalibrated, &margin}) {
        ASSERT_EQ(camera->take(pair.main, pair.aux), 0u);
        EXPECT_EQ(camera->map().size(), cv::Size(672, 504));
        const int difference = camera->depthAt(0.9f, 0.5f) - camera->depthAt(0.5f, 0.5f);
        EXPECT_NEAR(difference, 20 * 255 / camera->engine->disparityRange, 3);
    }
    EXPECT_EQ(uncalibrated.take(pair.main, pair.aux, 10), unsigned(QVX_BAD_ARGUMENT));
}

TEST(DepthPipeline, GivesUpTheFarEndOfTooWideARange) {
    // Together the three depths span more than can be searched. Most of the picture is sky.
    scene::Scene s = scene::wallAndSquare(1008, 756, 20, 76);
    scene::Shape sky = s.shapes[0], wall = s.shapes[0], near = s.shapes[1];
    sky.disparity = -45;
    wall.y = 450;
    near.x = 334, near.y = 416, near.width = near.height = 340;
    s.shapes = {sky, wall, near};
    const Pair pair(s);
    Camera camera(1008, 756, 1008, 756);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    const int wallDepth = camera.depthAt(0.1f, 0.8f);
    EXPECT_NEAR(wallDepth - camera.depthAt(0.5f, 0.8f), 56 * 255 / camera.engine->disparityRange, 4);
    EXPECT_GE(camera.depthAt(0.5f, 0.1f), wallDepth - 2);
}

// Hands out a made mask in the place of the network's.
struct MadeMask : SubjectMaskFinder {
    cv::Mat mask;
    int started = 0, finished = 0, abandoned = 0;
    bool start(const ImageDesc&, int32_t) override { return ++started, true; }
    bool finish(cv::Mat* out) override {
        ++(out ? finished : abandoned);
        if (out && !mask.empty()) mask.copyTo(*out);
        return !mask.empty();
    }
};

TEST(DepthPipeline, GivesAFaceItsDepth) {
    // A person in plain clothes, of whom the matcher sees only the face and the outline.
    scene::Scene s = scene::wallAndSquare(1344, 1008, 8, 40);
    const scene::Shape face = {scene::Shape::Ellipse, 572, 200, 200, 240, 40, {130, 150, 200}, 45};
    const scene::Shape body = {scene::Shape::Rectangle, 422, 420, 500, 700, 40, {90, 90, 90}, 0};
    s.shapes.resize(1);
    s.shapes.insert(s.shapes.end(), {body, face});
    const Pair pair(s);
    const cv::Rect torso(190, 200, 122, 170);

    FaceRect rect = {592, 220, 752, 420};
    uint32_t code = 1;
    DisparityRequest request = {};
    request.faces = &rect, request.faceValues = &code, request.faceCount = 1;
    MadeMask finder;
    finder.mask = cv::Mat::zeros(378, 504, CV_8UC1);
    cv::rectangle(finder.mask, cv::Rect(158, 158, 187, 220), 255, -1);
    cv::ellipse(finder.mask, {252, 120}, {37, 45}, 0, 0, 360, 255, -1);
    Camera camera(1344, 1008, 504, 378);
    ASSERT_EQ(camera.take(pair.main, pair.aux, request, &finder), 0u);
    EXPECT_EQ(finder.finished, 1);
    const int faceDepth = camera.depthAt(0.5f, 0.32f);
    EXPECT_NEAR(camera.depthAt(0.1f, 0.3f) - faceDepth, 12 * 255 / camera.engine->disparityRange, 3);
    EXPECT_EQ(cv::countNonZero(cv::abs(camera.map()(torso) - faceDepth) > 4), 0);

    // Without a mask: as a capture without faces, but the list stays.
    finder.mask = cv::Mat();
    ASSERT_EQ(camera.take(pair.main, pair.aux, request, &finder), 0u);
    const cv::Mat withoutMask = camera.map().clone();
    EXPECT_EQ(camera.engine->faceCount, 1);
    EXPECT_EQ(camera.engine->faceRects[0].left, 222);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    EXPECT_TRUE(sameMap(camera.map(), withoutMask));

    // A search that began is always ended.
    const scene::Image black(PIXFMT_NV21, 1344, 1008);
    EXPECT_EQ(camera.take(black, black, request, &finder), unsigned(QVX_NOT_READY));
    EXPECT_EQ(finder.started, 3);
    EXPECT_EQ(finder.abandoned, 1);
}

TEST(DepthPipeline, AnswersAFailureAndGoesOn) {
    const Pair pair(scene::wallAndSquare(672, 504, 5, 25)), other(scene::wallAndSquare(672, 504, 5, 25), PIXFMT_NV12);
    const scene::Image black(PIXFMT_NV21, 672, 504), rgb(PIXFMT_RGB24, 672, 504);
    Camera camera(672, 504, 336, 252);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    const cv::Mat good = camera.map().clone();
    ASSERT_EQ(camera.take(other.main, other.aux), 0u);
    EXPECT_TRUE(sameMap(camera.map(), good)) << "NV12 and NV21 show the same picture";

    DisparityRequest noAngle = {};
    noAngle.viewAngle = -1;
    RefocusEngine* engine = camera.engine.get();
    auto fails = [&](uint32_t expected, uint32_t status) {
        EXPECT_EQ(status, expected);
        EXPECT_TRUE(engine->disparityReady);
        EXPECT_TRUE(sameMap(engine->disparity, cv::Mat::zeros(252, 336, CV_8UC1)));
        EXPECT_EQ(camera.take(pair.main, pair.aux), 0u);
        EXPECT_TRUE(sameMap(camera.map(), good));
    };
    fails(QVX_BAD_ARGUMENT, camera.take(pair.main, other.aux));
    fails(QVX_BAD_ARGUMENT, camera.take(rgb, rgb));
    fails(QVX_BAD_ARGUMENT, camera.take(pair.main, pair.aux, noAngle));
    DisparityRequest upright = {};
    upright.viewAngle = 60;
    ImageDesc unmapped = pair.aux.desc;
    unmapped.plane[0] = nullptr;
    fails(QVX_BAD_ARGUMENT, dispRunPipelineA(engine, &pair.main.desc, nullptr, &upright));
    fails(QVX_BAD_ARGUMENT, dispRunPipelineA(engine, &pair.main.desc, &unmapped, &upright));
    fails(QVX_NOT_READY, camera.take(black, black));
    fails(QVX_NOT_READY, camera.take(pair.main, pair.aux, 45));

    DisparityRequest tilted = {};
    tilted.orientation = 45, tilted.viewAngle = 60;
    EXPECT_EQ(dispRunPipelineA(engine, &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_BAD_ARGUMENT));
    EXPECT_TRUE(sameMap(camera.map(), good));
    EXPECT_EQ(dispRunPipelineA(nullptr, &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_BAD_ARGUMENT));
    std::unique_ptr<RefocusEngine> renderer;
    ASSERT_EQ(bkimEngineCreate(&renderer, QVX_RENDER_ONLY), 0u);
    EXPECT_EQ(dispRunPipelineB(renderer.get(), &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_FAILED));
    EXPECT_FALSE(renderer->disparityReady);
}

}  // namespace
