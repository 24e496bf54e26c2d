// The matcher's other levels.
#include <gtest/gtest.h>

#include <cmath>

#include "stereo/optional/depth_guide.h"
#include "stereo/optional/gray_pyramid.h"
#include "stereo/stereo_stage.h"
#include "stereo_fixture.h"

namespace {

// How much of a part lies within half a disparity of d.
double near(const cv::Mat_<int16_t>& map, const cv::Rect& where, int d) {
    int hits = 0;
    // Eight sixteenths are half a disparity: for d = 20, values from 312 to 328 count.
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
        // The parts are given in picture pixels, so they are divided to land on the level's grid:
        // at level 2, which halves both ways, the first one becomes {44, 16, 22, 16}. It keeps 8
        // pixels or more from the square's edges.
        const int x = params.xDiv, y = params.yDiv;
        EXPECT_GE(near(r.disparity.checked, {88 / x, 32 / y, 44 / x, 32 / y}, 20), 0.95);
        // Right of the square, since the wall it hides from the second view lies to its left.
        EXPECT_GE(near(r.disparity.checked, {150 / x, 8 / y, 40 / x, 80 / y}, 4), 0.95);
        ASSERT_EQ(stereoRunPasses(&pooled, pool.get(), pair.views(), params), 0u);
        EXPECT_EQ(cv::countNonZero(r.disparity.raw != pooled.disparity.raw), 0);
        EXPECT_EQ(cv::countNonZero(r.disparity.confidence != pooled.disparity.confidence), 0);
    }
    // Level 1 comes with cost mode 3 and refuses mode 1, which other levels take.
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
    // Disparities -8 to 23 hold four shifts that fit the stripes equally well: -8, 0, 8 and 16.
    ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), levelParams(1, -8, 32)), 0u);
    // Both parts keep clear of the seam at column 80 over the whole range: 69 + 8 is still flat,
    // and 110 - 23 = 87 is still striped. Rejected cells are marked one disparity below the
    // lowest.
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
    // The weights are 1 4 6 4 1; at the edge those that fall outside go to the edge column, 1 + 4
    // + 6 = 11. Here that gives 128 / 16 = 8.
    EXPECT_EQ(half(2, 0), (11 * 0 + 4 * 20 + 40 + 8) / 16);
    // On an even ramp the weights balance out, which leaves column 6 itself.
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
    SensorGuide sensor;
    sensor.mode = 1;
    sensor.K = 600;
    // 600 / 50 = 12, the same distance that the disparity map states.
    sensor.range = cv::Mat(48, 80, CV_8UC1, cv::Scalar(50));  // 12 pixels
    // This map already contains the shift of 15 that the stage adds for a minimum of 0.
    sensor.disparity = cv::Mat(96, 160, CV_8UC1, cv::Scalar(12 + 15));
    args.guide = &sensor;
    ASSERT_EQ(stereoStageA(args), 0u);
    // Bytes run backwards, nearer is darker: with 64 disparities 27 becomes 108, and 255 - 108 =
    // 147.
    const int expected = 255 - (255 * 16 * (12 + 15) + 8 * args.numDisparitiesOut) / (16 * args.numDisparitiesOut);
    const cv::Rect inside(45, 0, 110, 96);
    EXPECT_EQ(cv::countNonZero(args.dispMap(inside) != expected), 0);
    sensor.orientation = 45;
    EXPECT_EQ(stereoStageA(args), 2u);
}

}  // namespace
