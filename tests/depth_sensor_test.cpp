// The depth sensor's way into the matcher.
#include "depth/optional/depth_sensor.h"

#include "depth_camera.h"

namespace {

class DepthSensor : public testing::Test {
protected:
    // Three sizes meet here: the picture has 160 by 120 pixels, the working frame 80 by 60 and the
    // sensor 40 by 30. A sensor sample thus covers two working pixels or four picture pixels each
    // way.
    DepthSensor() {
        EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u);
        DepthSensorMap& sensor = engine->sensor;
        sensor.guideMode = 1;
        sensor.depth16Width = 40;
        sensor.depth16Height = 30;
        sensor.depth16Map = Buffer<uint16_t>(1200);
        for (int i = 0; i < 1200; ++i) sensor.depth16Map[i] = sample(i % 40);
        engine->camera.calibrated = true;
        engine->workWidth = 80;
        engine->workHeight = 60;
        engine->camera.caliRecord.fxMain = engine->camera.caliRecord.fyMain = 128;
        engine->camera.caliRecord.translation[0] = -10;
        // The working frame is the picture at half its size.
        cv::Mat* maps = engine->maps.rectMaps;
        // These are references into the engine's own maps, so create and the loop below fill what
        // the engine will read.
        cv::Mat &x = maps[RectificationMaps::MainMapX], &y = maps[RectificationMaps::MainMapY];
        x.create(60, 80, CV_32FC1);
        y.create(60, 80, CV_32FC1);
        for (int r = 0; r < 60; ++r)
            for (int c = 0; c < 80; ++c) {
                x.at<float>(r, c) = 2.0f * static_cast<float>(c);
                y.at<float>(r, c) = 2.0f * static_cast<float>(r);
            }
    }
    // Confidence 5 and 320 mm on the left, confidence 1 and 1280 mm on the right.
    static uint16_t sample(int column) { return column < 20 ? (5 << 13) | 320 : (1 << 13) | 1280; }

    std::unique_ptr<RefocusEngine> engine;
    const cv::Size picture = {160, 120};
};

// Of 1200 samples, 1080 zeros leave 120, exactly a tenth, which still counts; one zero more leaves
// 119, which does not.
TEST_F(DepthSensor, CountsWhenATenthIsMeasured) {
    for (int zeros : {1080, 1081}) {
        std::fill(engine->sensor.depth16Map.begin(), engine->sensor.depth16Map.begin() + zeros, uint16_t(0));
        EXPECT_EQ(stereoCheckDepth16(engine.get()), zeros == 1080);
    }
    // Width and height still say 40 by 30, but without samples the check has to fail.
    engine->sensor.depth16Map = Buffer<uint16_t>();
    EXPECT_FALSE(stereoCheckDepth16(engine.get()));
}

TEST_F(DepthSensor, PredictsDisparities) {
    cv::Mat range(30, 40, CV_8UC1), confidence(30, 40, CV_8UC1);
    // The guide holds the range in units of 32 mm, so 320 becomes 10 and 1280 becomes 40. The
    // confidence is scaled by 32: 5 becomes 160 and 1 becomes 32.
    ASSERT_EQ(stereoPrepareDepthGuide(engine.get(), picture, &range, &confidence, 0), 0u);
    EXPECT_EQ(range.at<uint8_t>(10, 5), 10);
    EXPECT_EQ(range.at<uint8_t>(10, 35), 40);
    EXPECT_EQ(confidence.at<uint8_t>(10, 5), 160);
    EXPECT_EQ(confidence.at<uint8_t>(10, 35), 32);
    cv::Mat turnedRange(40, 30, CV_8UC1), turnedConfidence(40, 30, CV_8UC1);
    ASSERT_EQ(stereoPrepareDepthGuide(engine.get(), picture, &turnedRange, &turnedConfidence, 90), 0u);
    EXPECT_EQ(turnedRange.at<uint8_t>(5, 10), 10);  // clockwise: left is up
    EXPECT_EQ(stereoPrepareDepthGuide(engine.get(), picture, &range, &confidence, 45), 3u);

    // Warping with the identity must leave the range map as it was, hence the copy to compare
    // with.
    const cv::Mat still = cv::Mat::eye(3, 3, CV_64F), before = range.clone();
    ASSERT_EQ(stereoWarpGuideMaps(engine.get(), 80, 60, still, &range, &confidence), 0u);
    EXPECT_EQ(cv::countNonZero(range != before), 0);

    // K = 10 * 128 / 2 / 32 = 20: a range of 10 is 2 pixels. The matches lie 3 pixels further.
    const SelfCalibMatch matches[] = {{10, 30, 5, 30}, {12, 20, 7, 20}};
    cv::Mat guide(30, 40, CV_8UC1, cv::Scalar(0));
    int32_t shift, count;
    double K, offset;
    stereoGuideDisparity(engine.get(), picture, 0, range, 60, 80, matches, 2, 0, 30, &shift, &count, &guide, &K,
                         &offset);
    EXPECT_DOUBLE_EQ(K, 20);
    EXPECT_DOUBLE_EQ(offset, 3);
    EXPECT_EQ(shift, 15);
    EXPECT_EQ(count, 64);
    // The guide stores disparity plus shift: 20 / 10 = 2 pixels from the range, 3 from the matches
    // and 15 of shift make 20.
    EXPECT_EQ(guide.at<uint8_t>(10, 5), 2 + 3 + 15);
}

// A wall without any texture, around which the picture is far away: only the sensor knows where it stands.
TEST(DepthSensorRoad, LeadsThroughThePipeline) {
    constexpr int kWidth = 1344, kHeight = 1008, kNear = 40;  // pixels of the picture
    scene::Scene s = scene::wallAndSquare(kWidth, kHeight, 8, kNear);
    s.shapes[1].texture = 0;
    const Pair pair(s);
    // The sensor sees the near square in the middle third of its frame, working columns 168 to 335
    // and rows 126 to 251. This window, columns 201 to 300 and rows 151 to 225, keeps well away
    // from its borders.
    const cv::Rect inside(504 * 4 / 10, 378 * 4 / 10, 504 / 5, 378 / 5);
    for (int orientation : {0, 180}) {
        Camera camera(kWidth, kHeight, 504, 378);
        DepthSensorMap& sensor = camera.engine->sensor;
        camera.engine->depthSettings.stereoLevels = 4;
        sensor.guideMode = 1;
        sensor.depth16Width = 96, sensor.depth16Height = 72;
        sensor.depth16Map = Buffer<uint16_t>(96 * 72);
        const CaliRecord& calibration = camera.engine->camera.caliRecord;
        // Range goes with the inverse of disparity, so the square at 40 pixels is five times
        // nearer than the surroundings at 8.
        auto range = [&](int disparity) { return uint16_t(10 * calibration.fxMain / disparity); };  // millimetres
        for (int y = 0; y < 72; ++y)
            for (int x = 0; x < 96; ++x) {
                const bool near = x >= 32 && x < 64 && y >= 24 && y < 48;
                sensor.depth16Map[y * 96 + x] = range(near ? kNear : 8);
            }
        ASSERT_EQ(camera.take(pair.main, pair.aux, orientation), 0u);
        // The working frame is 3/8 of the picture, so disparities of 40 and 8 become 15 and 3.
        // Their difference of 12 is then scaled to the 255 levels of the depth map.
        const int wall = camera.depthAt(0.1f, 0.5f), expected = 12 * 255 / camera.engine->capture.disparityRange;
        // At 180 degrees the depth values run the other way, so the square lies above its
        // surroundings instead of below. Up to 9 levels of error are allowed, and fewer than 375
        // of the 7500 pixels may exceed them.
        const cv::Mat off = cv::abs(camera.map()(inside) - (orientation ? wall + expected : wall - expected)) > 9;
        EXPECT_LT(cv::countNonZero(off), inside.area() / 20) << orientation;
    }
}

}  // namespace
