// The matcher as a whole on made pairs: known disparities, occlusion, flat pictures and refused requests.
#include <gtest/gtest.h>

#include "stereo_fixture.h"

namespace {

// How many cells of a part lie no more than half a disparity from `value`.
double share(const cv::Mat& map, const cv::Mat& where, int value) {
    // Divides by the cells of the mask, so the mask must not be empty. Both sides of the & are 0
    // or 255.
    return double(cv::countNonZero((cv::abs(map - value) <= 8) & where)) / cv::countNonZero(where);
}
cv::Mat part(const cv::Mat& like, const cv::Rect& r) {
    cv::Mat mask(like.size(), CV_8UC1, cv::Scalar(0));
    mask(r).setTo(255);
    return mask;
}

TEST(StereoMatcher, FindsAShift) {
    const TestPair pair(96, 160, 9);
    for (int costMode : {1, 2, 3, 7, 8}) {
        SCOPED_TRACE(costMode);
        StereoLevelParams params = levelParams(3, -3, 32);
        params.costMode = costMode;
        StereoResult r;
        ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), params), 0u);
        // Columns below 9 have no partner in the second view, as x - 9 falls outside it; 12 leaves
        // a small margin. Level 3 halves the rows but not the columns, hence 48 rows for 96.
        const cv::Rect inside(12, 0, 145, 48);
        // Cost mode 1 must get every cell of the part right; for the others up to one percent may
        // miss.
        const double all = costMode == 1 ? 1.0 : 0.99;
        EXPECT_GE(share(r.disparity.raw, part(r.disparity.raw, inside), 16 * 9), all);
        EXPECT_GE(share(r.disparity.checked, part(r.disparity.raw, inside), 16 * 9), all);
    }
}

TEST(StereoMatcher, SeparatesASquareFromTheWallBehindIt) {
    TestPair pair(96, 160, 4);
    pair.addSquare({70, 24, 50, 48}, 20);
    pair.addNoise(12);
    StereoResult r;
    ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), levelParams(3, -11, 48)), 0u);
    const cv::Mat& map = r.disparity.checked;
    // The square's rows 24 to 71 are grid rows 12 to 35.
    EXPECT_GE(share(map, part(map, {70, 12, 50, 24}), 16 * 20), 0.9);
    cv::Mat wall = part(map, {4, 0, 156, 48});
    // Takes out the square, the strip it hides on its left and 4 columns on either side. The wall
    // starts at column 4, the first with a partner at disparity 4.
    wall(cv::Rect(50, 12, 74, 24)).setTo(0);
    EXPECT_GE(share(map, wall, 16 * 4), 0.97);
    // What the square hides from the second camera.
    EXPECT_GE(share(map, part(map, {54, 12, 16, 24}), 16 * (-11 - 2)), 0.9);
}

TEST(StereoMatcher, CallsAFlatPictureNearAndUncertain) {
    TestPair pair(96, 160, 0);
    pair.main = 100;
    pair.second = 100;
    StereoResult r;
    ASSERT_EQ(stereoRunPasses(&r, nullptr, pair.views(), levelParams(3, -3, 32)), 0u);
    // The highest of the 32 disparities from -3. Where all cost the same, the raw map takes the
    // highest, so the whole picture comes out nearest.
    const int dmax = 28;
    EXPECT_EQ(cv::countNonZero(r.disparity.raw != 16 * dmax), 0);
    EXPECT_EQ(cv::countNonZero(r.disparity.confidence), 0);
    EXPECT_EQ(cv::countNonZero(r.texture), 0);
    // Left of column 28 the partner x - 28 lies outside the second view, so the check rejects what
    // the raw map still holds.
    EXPECT_EQ(share(r.disparity.checked, part(r.texture, {0, 0, dmax, 48}), 16 * (-3 - 2)), 1.0);
}

// The second view may be larger than the main one: what lies beside the main view's place is used.
TEST(StereoMatcher, ReadsTheSecondViewBesideTheRoi) {
    TestPair pair(96, 200, 9);
    StereoViews views = pair.views();
    // The main view starts at column 20 of the second, so its column 0 has its partner at 11, left
    // of the roi. That is why the part below starts at 0, where the other tests leave a margin.
    views.roi = {20, 2, 160, 92};
    views.main = pair.main(views.roi);
    StereoResult r;
    ASSERT_EQ(stereoRunPasses(&r, nullptr, views, levelParams(3, -3, 32)), 0u);
    EXPECT_GE(share(r.disparity.raw, part(r.disparity.raw, {0, 0, 155, 46}), 16 * 9), 0.98);
}

TEST(StereoMatcher, TakesPicturesSmallerThanItsWindows) {
    for (const cv::Size size : {cv::Size(2, 2), cv::Size(3, 9), cv::Size(31, 2), cv::Size(5, 40)}) {
        const TestPair pair(size.height, size.width, 0);
        for (int costMode : {1, 7, 8}) {
            // The range is wider than most of these pictures, so many disparities have no pixel at
            // all; what counts here is that the run ends with 0.
            StereoLevelParams params = levelParams(3, -20, 64);
            params.costMode = costMode;
            StereoResult r;
            EXPECT_EQ(stereoRunPasses(&r, nullptr, pair.views(), params), 0u) << size << costMode;
        }
    }
}

TEST(StereoMatcher, RefusesWhatDoesNotFit) {
    const TestPair pair(20, 40, 0);
    const StereoLevelParams good = levelParams(3, 0, 32);
    auto run = [&](const StereoViews& views, StereoLevelParams params) {
        StereoResult r;
        return stereoRunPasses(&r, nullptr, views, params);
    };
    for (int level : {0, 6}) {
        // One value is spoiled at a time in a fresh copy, so that a refusal can be traced to it.
        StereoLevelParams p = good;
        p.level = level;
        EXPECT_EQ(run(pair.views(), p), 2u) << level;
    }
    for (int mode : {0, 4, 5, 6, 9}) {
        StereoLevelParams p = good;
        p.costMode = mode;
        EXPECT_EQ(run(pair.views(), p), 2u) << mode;
    }
    // One is narrower than the main view, one ends at column 41 of 40, and one starts above the
    // picture.
    for (const cv::Rect& roi : {cv::Rect(0, 0, 39, 20), cv::Rect(1, 0, 40, 20), cv::Rect(0, -1, 40, 20)}) {
        StereoViews views = pair.views();
        views.roi = roi;
        EXPECT_EQ(run(views, good), 2u) << roi;
    }
    StereoLevelParams noGrid = good;
    noGrid.yDiv = 0;
    EXPECT_EQ(run(pair.views(), noGrid), 2u);
    noGrid.yDiv = 1, noGrid.yMul = 2;  // more rows than the picture has
    EXPECT_EQ(run(pair.views(), noGrid), 2u);
}

TEST(StereoMatcher, BuildsItsGrid) {
    StereoLevelParams p = levelParams(3, 0, 32);
    const StereoGrid half = stereoBuildGridTables(7, 4, p);
    // Both tables follow one rule: a picture row belongs to the last grid row that starts at or
    // above it. Seven rows make three grid rows, and row 6, left over, joins the last.
    EXPECT_EQ(half.rowToGrid, (std::vector<int16_t>{0, 0, 1, 1, 2, 2, 2}));
    EXPECT_EQ(half.gridToRow, (std::vector<int16_t>{0, 2, 4}));
    EXPECT_EQ(half.colToGrid, (std::vector<int16_t>{0, 1, 2, 3}));
    p.yDiv = 3;
    p.yMul = 2;
    const StereoGrid twoOfThree = stereoBuildGridTables(7, 4, p);
    // 7 * 2 / 3 gives four grid rows, and grid row g starts at g * 3 / 2 rounded down: 0, 1, 3, 4.
    EXPECT_EQ(twoOfThree.rowToGrid, (std::vector<int16_t>{0, 1, 1, 2, 3, 3, 3}));
    EXPECT_EQ(twoOfThree.gridToRow, (std::vector<int16_t>{0, 1, 3, 4}));
}

}  // namespace
