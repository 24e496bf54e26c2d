// The matcher's other levels, and the depth sensor's way into level 4.
#include <gtest/gtest.h>

#include <cmath>

#include "engine/refocus_engine.h"
#include "stereo/depth_guide.h"
#include "stereo/image_filters.h"
#include "stereo/stereo.h"
#include "stereo_fixture.h"

namespace {

// How much of a part lies within half a disparity of d.
double near(const cv::Mat_<int16_t>& map, const cv::Rect& where, int d) {
    int hits = 0;
    for (int16_t v : cv::Mat_<int16_t>(map(where).clone())) hits += std::abs(v - 16 * d) <= 8;
    return double(hits) / where.area();
}

TEST(StereoLevels, SeparateASquareFromTheWallBehindIt) {
    TestPair pair(96, 200, 4);
    pair.addSquare({80, 24, 60, 48}, 20);
    pair.addNoise(4);
    const TaskPool pool(parallelEngineCreate(nullptr, 3));
    for (int level : {1, 2, 5}) {
        SCOPED_TRACE(level);
        StereoResult r, pooled;
        const StereoLevelParams params = levelParams(level, 0, 48);
        ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), params), 0u);
        const int x = params.xDiv, y = params.yDiv;
        EXPECT_GE(near(r.disparity.checked, {88 / x, 32 / y, 44 / x, 32 / y}, 20), 0.95);
        EXPECT_GE(near(r.disparity.checked, {150 / x, 8 / y, 40 / x, 80 / y}, 4), 0.95);
        ASSERT_EQ(stereoRunPasses(&pooled, pool.get(), pair.views(), params), 0u);
        EXPECT_EQ(cv::countNonZero(r.disparity.raw != pooled.disparity.raw), 0);
        EXPECT_EQ(cv::countNonZero(r.disparity.confidence != pooled.disparity.confidence), 0);
    }
    StereoLevelParams wrongCost = levelParams(1, 0, 48);
    wrongCost.costMode = 1;
    StereoResult r;
    EXPECT_EQ(stereoRunPasses(&r, nullptr, pair.views(), wrongCost), 2u);
}

TEST(StereoLevels, BlockMatchingRejectsFlatAndRepeatingAreas) {
    TestPair pair(60, 160, 0);
    pair.main.colRange(0, 80) = 70;
    for (int x = 80; x < 160; ++x) pair.main.col(x) = x / 4 % 2 ? 200 : 40;  // again every 8 columns
    pair.second = pair.main.clone();
    StereoResult r;
    ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), levelParams(1, -8, 32)), 0u);
    for (const cv::Rect& part : {cv::Rect(0, 0, 70, 60), cv::Rect(110, 0, 40, 60)}) {
        EXPECT_EQ(cv::countNonZero(r.disparity.checked(part) != 16 * (-8 - 1)), 0);
        EXPECT_EQ(cv::countNonZero(r.disparity.confidence(part)), 0);
    }
}

TEST(StereoLevels, HalveImages) {
    cv::Mat_<uint8_t> image(9, 12);
    for (int y = 0; y < 9; ++y)
        for (int x = 0; x < 12; ++x) image(y, x) = static_cast<uint8_t>(20 * x);
    const cv::Mat_<uint8_t> half = stereoPyrDownGray(nullptr, image);
    ASSERT_EQ(half.size(), cv::Size(6, 4));
    EXPECT_EQ(half(2, 0), (11 * 0 + 4 * 20 + 40 + 8) / 16);
    EXPECT_EQ(half(2, 3), 120);
    EXPECT_EQ(half(2, 5), (11 * 200 + 4 * 180 + 160 + 8) / 16);  // column 11 has no part in it
}

// A flat picture, where only the sensor knows the distance.
TEST(StereoDepthGuide, SpeaksWhereThePictureSaysNothing) {
    TestPair pair(96, 160, 0);
    pair.main = 100;
    pair.second = 100;
    StereoLevelParams params = levelParams(4, 0, 128);
    StereoStageArgs args;
    args.p = &params;
    args.main = pair.main;
    args.mainChroma = pair.chroma;
    args.second = pair.second;
    args.roi = cv::Rect(0, 0, 160, 96);
    args.maxDisparity = 40;
    for (cv::Mat* map : {&args.dispMap, &args.rawDispMap, &args.textureMap}) map->create(96, 160, CV_8UC1);
    args.confMap.create(96, 160, CV_32SC1);
    args.guideUsable = true;
    args.guideMode = 1;
    args.K = 600;
    args.guideRange = cv::Mat(48, 80, CV_8UC1, cv::Scalar(50));  // 12 pixels
    args.guideDisparity = cv::Mat(96, 160, CV_8UC1, cv::Scalar(12 + 15));
    ASSERT_EQ(stereoStageA(args), 0u);
    const int expected = 255 - (255 * 16 * (12 + 15) + 8 * args.numDisparitiesOut) / (16 * args.numDisparitiesOut);
    const cv::Rect inside(45, 0, 110, 96);
    EXPECT_EQ(cv::countNonZero(args.dispMap(inside) != expected), 0);
    args.orientation = 45;
    EXPECT_EQ(stereoStageA(args), 2u);
}

class DepthSensor : public testing::Test {
protected:
    DepthSensor() {
        EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u);
        engine->guideMode = 1;
        engine->depth16Width = 40;
        engine->depth16Height = 30;
        engine->depth16Map = Buffer<uint16_t>(1200);
        for (int i = 0; i < 1200; ++i) engine->depth16Map[i] = sample(i % 40);
        picture.width = 160;
        picture.height = 120;
        engine->mainImage = &picture;
        engine->calibrated = true;
        engine->workWidth = 80;
        engine->workHeight = 60;
        engine->caliRecord.fxA = engine->caliRecord.fyA = 128;
        engine->caliRecord.translation[0] = -10;
        // The working frame is the picture at half its size.
        cv::Mat &x = engine->rectMaps[RefocusEngine::MainMapX], &y = engine->rectMaps[RefocusEngine::MainMapY];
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
    ImageDesc picture = {};
};

TEST_F(DepthSensor, CountsWhenATenthIsMeasured) {
    for (int zeros : {1080, 1081}) {
        std::fill(engine->depth16Map.begin(), engine->depth16Map.begin() + zeros, uint16_t(0));
        stereoCheckDepth16(engine.get());
        EXPECT_EQ(engine->guideUsable, zeros == 1080);
    }
    engine->depth16Map = Buffer<uint16_t>();
    stereoCheckDepth16(engine.get());
    EXPECT_FALSE(engine->guideUsable);
}

TEST_F(DepthSensor, PredictsDisparities) {
    cv::Mat range(30, 40, CV_8UC1), confidence(30, 40, CV_8UC1);
    ASSERT_EQ(stereoPrepareDepthGuide(engine.get(), &range, &confidence, 0), 0u);
    EXPECT_EQ(range.at<uint8_t>(10, 5), 10);
    EXPECT_EQ(range.at<uint8_t>(10, 35), 40);
    EXPECT_EQ(confidence.at<uint8_t>(10, 5), 160);
    EXPECT_EQ(confidence.at<uint8_t>(10, 35), 32);
    cv::Mat turnedRange(40, 30, CV_8UC1), turnedConfidence(40, 30, CV_8UC1);
    ASSERT_EQ(stereoPrepareDepthGuide(engine.get(), &turnedRange, &turnedConfidence, 90), 0u);
    EXPECT_EQ(turnedRange.at<uint8_t>(5, 10), 10);  // clockwise: left is up
    EXPECT_EQ(stereoPrepareDepthGuide(engine.get(), &range, &confidence, 45), 3u);

    const cv::Mat still = cv::Mat::eye(3, 3, CV_64F), before = range.clone();
    ASSERT_EQ(stereoWarpGuideMaps(engine.get(), 80, 60, still, &range, &confidence), 0u);
    EXPECT_EQ(cv::countNonZero(range != before), 0);

    // K = 10 * 128 / 2 / 32 = 20: a range of 10 is 2 pixels. The matches lie 3 pixels further.
    const SelfCalibMatch matches[] = {{10, 30, 5, 30}, {12, 20, 7, 20}};
    cv::Mat guide(30, 40, CV_8UC1, cv::Scalar(0));
    int32_t shift, count;
    double K, offset;
    stereoGuideDisparity(engine.get(), range, 60, 80, matches, 2, 0, 30, &shift, &count, &guide, &K, &offset);
    EXPECT_DOUBLE_EQ(K, 20);
    EXPECT_DOUBLE_EQ(offset, 3);
    EXPECT_EQ(shift, 15);
    EXPECT_EQ(count, 64);
    EXPECT_EQ(guide.at<uint8_t>(10, 5), 2 + 3 + 15);
}

}  // namespace
