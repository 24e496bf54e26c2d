// The whole road from a made capture to its depth map.
#include "depth/capture_geometry.h"
#include "depth/optional/step_names.h"
#include "depth/optional/uncalibrated.h"

#include <pthread.h>

#include <opencv2/imgproc.hpp>

#include "depth_camera.h"
#include "nets_colour_net.h"

namespace {

// Renders pairs of pictures with known disparities, runs them through the whole pipeline and
// checks the size of the map, the depths in it and their outlines. Depths are checked as
// differences between two places, with 255 / disparityRange steps for a pixel of disparity in the
// working size. Other tests call the set-up of the maps directly, compare a used engine with a
// fresh one, or make a call fail and then expect the next one to work. A Camera keeps its engine
// from take to take, so a map needed later is cloned.
TEST(DepthPipeline, FindsTheDepthsOfAPhotograph) {
    scene::Capture capture = scene::render(scene::wallAndSquare(1008, 756, 10, 40));
    // The pictures are enlarged four times and the working size is the rendered one, so the
    // disparities in the map are again the 10 and 40 of the scene.
    for (cv::Mat* view : {&capture.main, &capture.aux}) cv::resize(*view, *view, {4032, 3024});
    Camera camera(4032, 3024, 1008, 756);
    ASSERT_EQ(camera.take(scene::fromBgr(capture.main, PIXFMT_NV21), scene::fromBgr(capture.aux, PIXFMT_NV21)), 0u);
    ASSERT_EQ(camera.map().size(), cv::Size(1008, 756));
    const double onePixel = 255.0 / camera.engine->capture.disparityRange;
    const int far = camera.depthAt(0.9f, 0.5f), near = camera.depthAt(0.5f, 0.5f);
    EXPECT_NEAR(far - near, (40 - 10) * onePixel, 2);

    // The square spans the middle third each way; 12 pixels around its outline are free.
    const cv::Rect inside(348, 264, 312, 228), around(324, 240, 360, 276);
    // Nearer means smaller, so what lies below the middle of both depths belongs to the square.
    cv::Mat nearPixels = camera.map() < (near + far) / 2;
    EXPECT_EQ(cv::countNonZero(nearPixels(inside)), inside.area());
    // Once the square and its margin are blanked, any near pixel left over is a stray one on the
    // wall.
    nearPixels(around).setTo(0);
    EXPECT_EQ(cv::countNonZero(nearPixels), 0);
}

// The size asked for is for pictures of the camera's shape: maps scale both axes alike.
TEST(DepthPipeline, FitsPicturesOfAnotherShape) {
    for (cv::Size picture : {cv::Size(1344, 756), cv::Size(1008, 1008)}) {
        const Pair pair(scene::wallAndSquare(picture.width, picture.height, 10, 50));
        Camera camera(picture.width, picture.height, 504, 378);
        ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
        const cv::Size size = camera.map().size();
        EXPECT_NEAR(double(size.width) / size.height, double(picture.width) / picture.height, 0.01);
        const int far = camera.depthAt(0.9f, 0.5f), near = camera.depthAt(0.5f, 0.5f);
        const cv::Mat found = camera.map() < (near + far) / 2;
        const cv::Rect square(size.width / 3, size.height / 3, size.width / 3, size.height / 3);
        const int shared = cv::countNonZero(found(square));
        // Overlap divided by union, so both missing parts of the square and stray pixels outside
        // it lower the result.
        EXPECT_GT(double(shared) / (square.area() + cv::countNonZero(found) - shared), 0.95);
    }
}

TEST(DepthPipeline, GivesTheSameMapOnAFreshAndOnAUsedHandle) {
    const Pair pair(scene::wallAndSquare(672, 504, 5, 25)), small(scene::wallAndSquare(320, 240, 3, 14));
    const Pair wide(scene::wallAndSquare(672, 378, 5, 25));
    Camera used(672, 504, 336, 252);
    int good = 0;
    cv::Size size(336, 252);
    // Runs the same call on the long-used engine and on a new one and expects the same status and
    // map, so anything left over from an earlier call shows up. Refused calls are compared too. A
    // calibration given here stays on the used engine after the check.
    auto check = [&](const Pair& p, int orientation, const CaliRecord* calibration = nullptr) {
        Camera fresh(672, 504, 336, 252);
        for (Camera* camera : {&used, &fresh})
            if (calibration) caliSetCalibration(&camera->engine->camera, *calibration);
        const uint32_t status = used.take(p.main, p.aux, orientation);
        EXPECT_EQ(status, fresh.take(p.main, p.aux, orientation)) << orientation;
        EXPECT_EQ(used.map().size(), size);
        EXPECT_TRUE(sameMap(used.map(), fresh.map())) << orientation;
        good += status == 0;
        return status;
    };
    // Angles come back after others have been used, so maps kept from one angle must not serve the
    // next.
    for (int orientation : {0, 10, 0, 350, 170, 10, 90, 180, 270}) check(pair, orientation);
    // Even a refused angle has to leave a map of the size asked for, as check looks at the size
    // whatever the status.
    EXPECT_EQ(check(pair, 45), unsigned(QVX_NOT_READY));
    // Pictures of another shape, or smaller than the size asked for, have a working size of their own.
    size = {320, 240};
    EXPECT_EQ(check(small, 0), 0u);
    size = {672, 378};
    EXPECT_EQ(check(wide, 0), 0u);
    size = {336, 252};
    EXPECT_EQ(check(pair, 10), 0u);
    // Level cameras are refused at 90 and 270. The other seven angles and the three calls after
    // the 45 make ten; without this count the comparisons would also hold if all calls failed
    // alike.
    EXPECT_GE(good, 10);
    CaliRecord turned = used.engine->camera.caliRecord;
    turned.rotation[2] = 0.02f;
    check(pair, 10, &turned);

    // Cameras of another shape take back the size that was asked for.
    EXPECT_EQ(bkimEngineSetCameraSize(used.engine.get(), 1600, 900, 336, 252), unsigned(QVX_BAD_ARGUMENT));
    Camera fresh(672, 504);
    // The used engine still has the turned calibration from the last check, so the fresh one needs
    // it as well.
    caliSetCalibration(&fresh.engine->camera, turned);
    EXPECT_EQ(used.take(pair.main, pair.aux), 0u);
    EXPECT_EQ(fresh.take(pair.main, pair.aux), 0u);
    EXPECT_TRUE(sameMap(used.map(), fresh.map()));
}

TEST(DepthPipeline, TurnsVerticalCamerasToo) {
    // Cameras above each other: the level capture, turned.
    scene::Capture capture = scene::render(scene::wallAndSquare(756, 1008, 10, 50));
    cv::rotate(capture.main, capture.main, cv::ROTATE_90_CLOCKWISE);
    cv::rotate(capture.aux, capture.aux, cv::ROTATE_90_CLOCKWISE);
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV12), aux = scene::fromBgr(capture.aux, PIXFMT_NV12);
    Camera camera(1008, 756, 504, 378);
    CaliRecord record = camera.engine->camera.caliRecord;
    // Moves the distance between the cameras from the x axis to the y axis, to match the turned
    // pictures.
    std::swap(record.translation[0], record.translation[1]);
    caliSetCalibration(&camera.engine->camera, record);
    // 270 sets the cameras exactly side by side; 260 is ten degrees off and needs a free rotation
    // on top.
    for (int orientation : {270, 260}) {
        ASSERT_EQ(camera.take(main, aux, orientation), 0u) << orientation;
        ASSERT_EQ(camera.map().size(), cv::Size(504, 378));
        const int difference = camera.depthAt(0.5f, 0.1f) - camera.depthAt(0.5f, 0.5f);
        // 50 - 10 pixels in the scene are 20 at half the size.
        EXPECT_NEAR(difference, 20 * 255 / camera.engine->capture.disparityRange, 5) << orientation;
    }
}

// Cameras that lie askew are turned; an angle that would leave them one above the other is refused, also where all is
// so far away that the views match.
TEST(DepthPipeline, BringsTheCamerasSideBySideOrRefuses) {
    const scene::Capture capture = scene::render(scene::wallAndSquare(1008, 756, 10, 60));
    const Pair distant(scene::wallAndSquare(1008, 756, 0, 1)), upright(scene::wallAndSquare(756, 1008, 0, 1));
    for (double skew : {0.0, 10.0, -20.0}) {  // clockwise
        SCOPED_TRACE(skew);
        cv::Mat views[] = {capture.main.clone(), capture.aux.clone()};
        // OpenCV counts angles counterclockwise, so the minus sign turns the views clockwise by
        // skew.
        for (cv::Mat& view : views)
            cv::warpAffine(view, view, cv::getRotationMatrix2D({504, 378}, -skew, 1), view.size(), cv::INTER_CUBIC,
                           cv::BORDER_REFLECT_101);
        const scene::Image main = scene::fromBgr(views[0], PIXFMT_NV21), aux = scene::fromBgr(views[1], PIXFMT_NV21);
        Camera camera(1008, 756, 504, 378);
        CaliRecord record = camera.engine->camera.caliRecord;
        // The offset between the cameras keeps its length of 10 and turns with the views: for a
        // skew of 10 it is about (-9.85, -1.74).
        record.translation[0] = static_cast<float>(-10 * std::cos(skew * CV_PI / 180));
        record.translation[1] = static_cast<float>(-10 * std::sin(skew * CV_PI / 180));
        caliSetCalibration(&camera.engine->camera, record);
        ASSERT_EQ(camera.take(main, aux), 0u);
        const int difference = camera.depthAt(0.1f, 0.5f) - camera.depthAt(0.5f, 0.5f);
        EXPECT_NEAR(difference, 25 * 255 / camera.engine->capture.disparityRange, 5);
        // Here level cameras are told that the phone is held on its side, and below upright
        // pictures that it isn't. With disparities of 0 and 1 the views match almost as they are,
        // so the refusal must come from the geometry and not from a lack of matches.
        for (int wrong : {90, 270}) EXPECT_EQ(camera.take(distant.main, distant.aux, wrong), unsigned(QVX_NOT_READY));
        for (int wrong : {0, 180}) EXPECT_EQ(camera.take(upright.main, upright.aux, wrong), unsigned(QVX_NOT_READY));
    }
}

// The two cameras see a distant point where the calibration says, also in pictures that the app has turned or cut.
TEST(DepthPipeline, AppliesTheCalibrationToTurnedAndCutPictures) {
    const cv::Size full(800, 600), wide(800, 450), square(600, 600);
    const CameraImageInfo sensors = {800, 600, 800, 600}, upright = {600, 800, 600, 800};
    const struct {
        int turn, orientation;  // clockwise
        cv::Size main, aux;     // before the turn
        CameraImageInfo told;
    } cases[] = {
        {0, 0, full, full, sensors},        {90, 270, full, full, sensors},  {270, 90, full, full, upright},
        {90, 260, full, full, sensors},     {0, 0, wide, full, sensors},     {270, 90, wide, square, sensors},
        {90, 270, square, square, sensors}, {180, 180, full, full, sensors}, {180, 180, square, full, sensors}};
    Camera camera(full.width, full.height);
    CaliRecord record = camera.engine->camera.caliRecord;
    const float rotation[] = {0.02f, -0.04f, 0.01f};
    std::copy_n(rotation, 3, record.rotation);
    // The two centres are moved by different amounts. With symmetrical cameras a picture turned
    // the wrong way round could give the same positions.
    record.cxMain += 20, record.cyAux += 30;
    caliSetCalibration(&camera.engine->camera, record);
    // The first two maps hold x and y for the main picture, the next two for the second one. The
    // pointer leads into the engine, so after each set-up it shows the new maps.
    const cv::Mat* maps = camera.engine->maps.rectMaps;
    cv::Mat secondX, secondY;  // for each pixel of the first sensor's picture, from the first case
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.turn << " " << c.orientation << " " << c.main << " " << c.aux);
        // A quarter turn swaps width and height; none or half a turn keeps them.
        auto turned = [&](cv::Size s) { return c.turn % 180 ? cv::Size(s.height, s.width) : s; };
        const cv::Size main = turned(c.main), aux = turned(c.aux);
        caliFitToPictures(&camera.engine->camera, c.told, main, aux);
        // Multiples of 90 go through one set-up and other angles through a second one; both must
        // meet the same calibration.
        ASSERT_EQ((c.orientation % 90 ? dispRectifySetupB : dispRectifySetupA)(
                      camera.engine.get(), main.width, main.height, aux.width, aux.height, c.orientation),
                  0u);
        // The first case is neither turned nor cut, so its maps serve as the reference. They are
        // cloned because the next set-up overwrites them.
        if (secondX.empty()) secondX = maps[2].clone(), secondY = maps[3].clone();
        // Where the sensor has what the turned and cut picture shows there.
        auto onSensor = [&](const cv::Mat* map, cv::Point at, cv::Size cut) {
            // Pictures are cut around their centre, so half of what is missing lies before the
            // first pixel: a main picture of 800 x 450 starts at row 75 of the sensor.
            const cv::Point2f p(map[0].at<float>(at), map[1].at<float>(at)), corner = cv::Point(full - cut) / 2;
            // Undoes the quarter turn. Clockwise, a sensor point (x, y) went to (height - y, x),
            // so x is read from p.y and y from height - p.x. The cases below do the same for the
            // other turns, and the corner is added last because the cut was made before the turn.
            if (c.turn == 90) return cv::Point2f(p.y, cut.height - p.x) + corner;
            if (c.turn == 180) return cv::Point2f(cut.width - p.x, cut.height - p.y) + corner;
            return (c.turn ? cv::Point2f(cut.width - p.y, p.x) : p) + corner;
        };
        for (cv::Point at : {cv::Point(200, 200), {400, 200}, {300, 400}}) {
            // Follows one point in two ways: where this set-up samples it in the second picture,
            // and where the reference says the second camera sees it. Conversion to whole pixels
            // rounds the first position, which uses up a part of the tolerance of 2.
            const cv::Point first = onSensor(maps, at, c.main);
            const cv::Point2f second(secondX.at<float>(first), secondY.at<float>(first));
            EXPECT_LT(cv::norm(onSensor(maps + 2, at, c.aux) - second), 2);
        }
    }
}

TEST(DepthPipeline, WorksInSettingsThatNobodyMakesYet) {
    const Pair pair(scene::wallAndSquare(1344, 1008, 10, 50));
    Camera uncalibrated(1344, 1008), margin(1344, 1008);
    uncalibrated.engine->camera.calibrated = false;
    margin.engine->depthSettings.auxMargin = true;  // the second view is searched beyond the main view's edges
    DisparityRequest upright = {};
    upright.viewAngle = 60;
    for (Camera* camera : {&uncalibrated, &margin}) {
        // An engine without a calibration needs the entry of its own; the one with a margin takes
        // the usual road.
        const auto run = camera == &margin ? dispRunPipeline : dispRunUncalibrated;
        ASSERT_EQ(run(camera->engine.get(), &pair.main.desc, &pair.aux.desc, &upright), 0u);
        // No working size was asked for, and for these pictures the library chooses half of each
        // side. The scene's 40 pixels between wall and square are therefore 20 in the map.
        EXPECT_EQ(camera->map().size(), cv::Size(672, 504));
        const int difference = camera->depthAt(0.9f, 0.5f) - camera->depthAt(0.5f, 0.5f);
        EXPECT_NEAR(difference, 20 * 255 / camera->engine->capture.disparityRange, 3);
    }
    // The same engine can't take the calibrated road: at a tilt of 10 degrees there is no
    // calibration to turn the views by.
    EXPECT_EQ(uncalibrated.take(pair.main, pair.aux, 10), unsigned(QVX_BAD_ARGUMENT));
}

TEST(DepthPipeline, GivesUpTheFarEndOfTooWideARange) {
    // Together the three depths span more than can be searched. Most of the picture is sky.
    scene::Scene s = scene::wallAndSquare(1008, 756, 20, 76);
    scene::Shape sky = s.shapes[0], wall = s.shapes[0], near = s.shapes[1];
    // From -45 for the sky to 76 for the near square the disparities span 121 pixels.
    sky.disparity = -45;
    wall.y = 450;
    near.x = 334, near.y = 416, near.width = near.height = 340;
    // Later shapes cover earlier ones, so the sky fills the whole picture first and the wall hides
    // it from row 450 down.
    s.shapes = {sky, wall, near};
    const Pair pair(s);
    Camera camera(1008, 756, 1008, 756);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    const int wallDepth = camera.depthAt(0.1f, 0.8f);
    // Wall and near square are 76 - 20 = 56 pixels apart and must keep that distance although the
    // sky doesn't fit in.
    EXPECT_NEAR(wallDepth - camera.depthAt(0.5f, 0.8f), 56 * 255 / camera.engine->capture.disparityRange, 4);
    // The sky can't be told from the farthest depth searched, but it must not come out nearer than
    // the wall, beyond the two steps allowed.
    EXPECT_GE(camera.depthAt(0.5f, 0.1f), wallDepth - 2);
}

TEST(DepthPipeline, FindsAThingTooNearForTheSelfCalibration) {
    const Pair pair(scene::wallAndSquare(1008, 756, 5, 95));
    Camera camera(1008, 756, 1008, 756);
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    const int difference = camera.depthAt(0.9f, 0.5f) - camera.depthAt(0.5f, 0.5f);
    // The map has the full size of the pictures here, so all 95 - 5 = 90 pixels count.
    EXPECT_NEAR(difference, 90 * 255 / camera.engine->capture.disparityRange, 3);
}

// Turned views are black where they show nothing. Beside such edges the corners of a pale scene are faint.
TEST(DepthPipeline, FindsPaleThingsBesideBlackEdges) {
    scene::Scene pale = scene::wallAndSquare(640, 480, 5, 20);
    for (scene::Shape& shape : pale.shapes) shape.color = {210, 210, 210}, shape.texture = 18;
    const Pair pair(pale);
    Camera camera(640, 480, 640, 480);
    CaliRecord record = camera.engine->camera.caliRecord;
    // 0.02 radians are a little over one degree, which with the tilt of 5 below turns the views
    // enough to leave black corners.
    record.rotation[2] = 0.02f;
    caliSetCalibration(&camera.engine->camera, record);
    ASSERT_EQ(camera.take(pair.main, pair.aux, 5), 0u);
    // The true distance is 15 pixels. With a range of 64, say, that would be about 60 steps, so
    // more than 40 means that the square was found.
    EXPECT_GT(camera.depthAt(0.9f, 0.5f) - camera.depthAt(0.5f, 0.5f), 40);
}

constexpr ColourRule kReddish = {-40, 0, 40, -5};

TEST(DepthPipeline, GivesAFaceItsDepth) {
    // A person in plain red, of whom the matcher sees only the face and the outline.
    scene::Scene s = scene::wallAndSquare(1344, 1008, 8, 40);
    const scene::Shape face = {scene::Shape::Ellipse, 572, 200, 200, 240, 40, {130, 150, 200}, 45};
    // A texture of 0 leaves the matcher nothing inside the body. The rectangle runs past the lower
    // edge of the picture, so it has no outline there.
    const scene::Shape body = {scene::Shape::Rectangle, 422, 420, 500, 700, 40, {60, 70, 130}, 0};
    // Keeps the wall and drops the square that came with the scene. The face is added after the
    // body and so covers it.
    s.shapes.resize(1);
    s.shapes.insert(s.shapes.end(), {body, face});
    const Pair pair(s);
    // In pixels of the map, which is 504 / 1344 = 3/8 of the picture: the body's columns 422 to
    // 922 become about 158 to 346, so the torso stays clear of the outline.
    const cv::Rect torso(190, 200, 122, 170);

    FaceRect rect = {592, 220, 752, 420};
    uint32_t code = 1;
    DisparityRequest request = {};
    request.faces = {&rect, &code, 1};
    Camera camera(1344, 1008, 504, 378);
    // Sets the loader before each take, so that one camera can go from a working person net to
    // none and back.
    const auto take = [&](NetLoader loader) {
        bkimEngineSetNetLoader(camera.engine.get(), kPhotoPersonNet, loader);
        return camera.take(pair.main, pair.aux, request);
    };
    ASSERT_EQ(take(loadColourNet<kReddish>), 0u);
    const int faceDepth = camera.depthAt(0.5f, 0.32f);
    // 40 - 8 = 32 pixels in the picture are 12 in the map.
    EXPECT_NEAR(camera.depthAt(0.1f, 0.3f) - faceDepth, 12 * 255 / camera.engine->capture.disparityRange, 3);
    // The bare torso must have the face's depth throughout, within four steps.
    EXPECT_EQ(cv::countNonZero(cv::abs(camera.map()(torso) - faceDepth) > 4), 0);

    // Without a mask: as a capture without faces, but the list stays.
    ASSERT_EQ(camera.take(pair.main, pair.aux), 0u);
    // The next takes overwrite the engine's map, so the comparison needs a copy.
    const cv::Mat withoutFace = camera.map().clone();
    for (const NetLoader loader : {refuseToLoad, loadNoNet}) {
        ASSERT_EQ(take(loader), 0u);
        EXPECT_TRUE(sameMap(camera.map(), withoutFace));
        EXPECT_EQ(camera.engine->capture.faceCount, 1);
        // The engine keeps the box in pixels of the map: 592 * 3/8 = 222.
        EXPECT_EQ(camera.engine->capture.faceRects[0].left, 222);
    }
    rect = {2000, 220, 2100, 420};
    ASSERT_EQ(take(loadColourNet<kReddish>), 0u);
    EXPECT_TRUE(sameMap(camera.map(), withoutFace)) << "a face outside the picture";

    // More boxes than the engine keeps.
    rect = {592, 220, 752, 420};
    std::vector<FaceRect> crowd(40, rect);
    std::vector<uint32_t> codes(40, 1);
    // Both lists point at the same 40 boxes, and all of them show the one face, so whichever the
    // engine keeps, its depth must not change.
    request.faces = request.detected = {crowd.data(), codes.data(), 40};
    ASSERT_EQ(take(loadColourNet<kReddish>), 0u);
    EXPECT_NEAR(camera.depthAt(0.5f, 0.32f), faceDepth, 2);

    // The call can end while the search goes on.
    const scene::Image black(PIXFMT_NV21, 1344, 1008);
    EXPECT_EQ(camera.take(black, black, request), unsigned(QVX_NOT_READY));
}

// Here and there any two pictures look alike. A small thing before a bare wall is little to match, but matches.
TEST(DepthPipeline, RefusesASecondViewOfSomethingElse) {
    scene::Capture capture = scene::render(scene::showpiece(640, 480));
    // A mirrored view has the same colours and textures as the first, but its content is in other
    // places, so matches by chance are all there is.
    cv::flip(capture.main, capture.aux, 1);
    Camera camera(640, 480, 640, 480);
    EXPECT_EQ(camera.take(scene::fromBgr(capture.main, PIXFMT_NV21), scene::fromBgr(capture.aux, PIXFMT_NV21)),
              unsigned(QVX_NOT_READY));

    scene::Scene bare = scene::wallAndSquare(640, 480, 5, 15);
    bare.shapes[0].texture = 0, bare.noise = 7;
    // 60 x 60 pixels are a little over one percent of the picture; the rest is noise on a plain
    // wall. This holds the refusal above to captures that really don't belong together.
    bare.shapes[1].width = bare.shapes[1].height = 60;
    const Pair small(bare);
    EXPECT_EQ(camera.take(small.main, small.aux), 0u);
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
    // It has to be negative, because take replaces 0 by 60.
    noAngle.viewAngle = -1;
    RefocusEngine* engine = camera.engine.get();
    // The failing call is made while the arguments are evaluated, so its map is looked at first.
    // That must be all zeros in the working size and marked ready, so no old depths remain. Then a
    // proper capture has to give exactly the map from the start.
    auto fails = [&](uint32_t expected, uint32_t status) {
        EXPECT_EQ(status, expected);
        EXPECT_TRUE(engine->capture.disparityReady);
        EXPECT_TRUE(sameMap(engine->capture.disparity, cv::Mat::zeros(252, 336, CV_8UC1)));
        EXPECT_EQ(camera.take(pair.main, pair.aux), 0u);
        EXPECT_TRUE(sameMap(camera.map(), good));
    };
    fails(QVX_BAD_ARGUMENT, camera.take(pair.main, other.aux));
    fails(QVX_BAD_ARGUMENT, camera.take(rgb, rgb));
    fails(QVX_BAD_ARGUMENT, camera.take(pair.main, pair.aux, noAngle));
    DisparityRequest upright = {};
    upright.viewAngle = 60;
    // A copy of the description, so that the pair itself stays whole for the good takes in
    // between.
    ImageDesc unmapped = pair.aux.desc;
    unmapped.plane[0] = nullptr;
    fails(QVX_BAD_ARGUMENT, dispRunPipelineA(engine, &pair.main.desc, nullptr, &upright));
    fails(QVX_BAD_ARGUMENT, dispRunPipelineA(engine, &pair.main.desc, &unmapped, &upright));
    // A row of interleaved chroma needs as many bytes as the picture is wide, 672: one less is too
    // short, and 0 and a negative step are refused as well.
    for (int32_t pitch : {671, 0, -672}) {
        ImageDesc narrow = pair.main.desc;
        narrow.pitch[1] = pitch;
        fails(QVX_BAD_ARGUMENT, dispRunPipelineA(engine, &narrow, &pair.aux.desc, &upright));
    }
    fails(QVX_NOT_READY, camera.take(black, black));
    fails(QVX_NOT_READY, camera.take(pair.main, pair.aux, 45));

    DisparityRequest tilted = {};
    tilted.orientation = 45, tilted.viewAngle = 60;
    EXPECT_EQ(dispRunPipelineA(engine, &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_BAD_ARGUMENT));
    // Unlike the failures above, this refusal leaves the earlier map in place.
    EXPECT_TRUE(sameMap(camera.map(), good));
    EXPECT_EQ(dispRunPipelineA(nullptr, &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_BAD_ARGUMENT));
    std::unique_ptr<RefocusEngine> renderer;
    ASSERT_EQ(bkimEngineCreate(&renderer, QVX_RENDER_ONLY), 0u);
    EXPECT_EQ(dispRunPipelineB(renderer.get(), &pair.main.desc, &pair.aux.desc, &tilted), unsigned(QVX_FAILED));
    // An engine made for rendering alone answers before it touches the capture, so not even a flat
    // map is marked ready.
    EXPECT_FALSE(renderer->capture.disparityReady);
}

// Apps call from threads of their own, which can have as little as this.
#ifdef __SANITIZE_ADDRESS__
constexpr size_t kStack = 1024 * 1024;  // its frames are large
#else
constexpr size_t kStack = 64 * 1024;
#endif
TEST(DepthPipeline, NeedsLittleStack) {
    // Pictures and camera are made on the test's own stack before the thread starts, so the small
    // stack has to hold just the take.
    struct Call {
        Pair pair{scene::wallAndSquare(1344, 1008, 10, 50)};
        Camera camera{1344, 1008, 1008, 756};
        // Starts as a failure, so a thread that never gets to its result can't pass.
        uint32_t status = 1;
    } call;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, kStack);
    pthread_t thread;
    auto body = [](void* c) -> void* {
        Call& call = *static_cast<Call*>(c);
        call.status = call.camera.take(call.pair.main, call.pair.aux);
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&thread, &attributes, body, &call), 0);
    // The thread works on call, which lives in this function, so it has to end before the status
    // is read and call goes away.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
    EXPECT_EQ(call.status, 0u);
}

}  // namespace
