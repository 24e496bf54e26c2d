// The stage around the matcher: range, bounds, spans and the maps that the depth pipelines get.
#include <gtest/gtest.h>

#include "platform/memory.h"
#include "stereo/match_checks.h"
#include "stereo/optional/work_sizes.h"
#include "stereo/stereo_stage.h"
#include "stereo_fixture.h"

namespace {

// Runs the two stage functions and the checks on matches, from the bounds of the request to the
// byte maps that come out. Stage gathers a full request for a pair: views, bounds and output maps
// of the right size and type, which the caller has to provide. Its args point to its own params,
// and the run writes the chosen lowest disparity back there, so the object has to stay in place
// and a new one is made for each run. The later tests call the helpers for matches, outliers,
// spans and work sizes directly, on small maps with countable cells.
struct Stage {
    StereoLevelParams params = levelParams(3, 0, 128);
    StereoStageArgs args;

    explicit Stage(const TestPair& pair, int minDisparity, int maxDisparity, ParallelEngine* pool = nullptr) {
        const StereoViews views = pair.views();
        args.pool = pool;
        args.p = &params;
        args.main = views.main;
        args.mainChroma = views.mainChroma;
        args.second = views.second;
        args.roi = views.roi;
        args.minDisparity = minDisparity;
        args.maxDisparity = maxDisparity;
        for (cv::Mat* map : {&args.dispMap, &args.rawDispMap, &args.textureMap}) map->create(pair.main.size(), CV_8UC1);
        args.confMap.create(pair.main.size(), CV_32SC1);
    }
};

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::countNonZero(a != b) == 0; }

TEST(StereoStage, WritesDisparitiesAsBytes) {
    // The pair may be a temporary, since the matrices in args share its pixels by reference count.
    Stage s(TestPair(97, 160, 9), 0, 30);
    ASSERT_EQ(stereoStageA(s.args), 0u);
    EXPECT_EQ(s.args.shiftOut, 15);
    EXPECT_EQ(s.args.numDisparitiesOut, 64);
    // The stage moved the range down by its shift, so disparity 9 is the 24th step above the
    // lowest: 24 of 64 is 96 of 255, and 255 - 96 = 159, the byte expected below.
    EXPECT_EQ(s.params.minDisparity, -15);
    const cv::Rect inside(20, 0, 130, 97);  // the odd last row belongs to the last grid row
    for (const cv::Mat& map : {s.args.dispMap, s.args.rawDispMap})
        EXPECT_LE(cv::norm(map(inside), cv::Mat(inside.size(), CV_8UC1, cv::Scalar(159)), cv::NORM_INF), 2);
}

// The cases fit two rules. The shift is 15 - min, held to 0..60. The count is max + shift + 9,
// rounded up to a multiple of 16 and held to 32..128: for {0, 8} that is 32, for {0, 9} it is 33
// and becomes 48. The widest integers must end at the same limits without overflowing.
TEST(StereoStage, ChoosesTheRangeFromTheBounds) {
    struct Case {
        int min, max, shift, count;
    };
    const TestPair pair(16, 24, 0);
    for (const Case& c :
         {Case{0, 8, 15, 32}, Case{0, 9, 15, 48}, Case{0, 88, 15, 112}, Case{0, 89, 15, 128}, Case{-100, 0, 60, 80},
          Case{20, 23, 0, 32}, Case{20, 24, 0, 48}, Case{-100, -90, 60, 32}, Case{INT32_MIN, INT32_MAX, 60, 128}}) {
        Stage s(pair, c.min, c.max);
        ASSERT_EQ(stereoStageA(s.args), 0u);
        EXPECT_EQ(s.args.shiftOut, c.shift) << c.min << " " << c.max;
        EXPECT_EQ(s.args.numDisparitiesOut, c.count) << c.min << " " << c.max;
    }
}

TEST(StereoStage, GivesTheSameMapsWithAnyNumberOfWorkers) {
    TestPair pair(200, 320, 6);
    pair.addSquare({100, 50, 90, 80}, 30);
    pair.addNoise(10);
    std::vector<ValidSpan> spans(200, {10, 320});
    // A row without valid columns, among rows that start at column 10.
    spans[40] = {-1, -1};
    std::vector<SelfCalibMatch> matches;
    for (int i = 0; i < 200; ++i) {
        const float x = static_cast<float>(pair.random() % 300), y = static_cast<float>(pair.random() % 200);
        // All matches state disparity 6, that of the wall, so they agree with most of the map.
        matches.push_back({x, y, x - 6, y});
    }
    for (auto stage : {stereoStageA, stereoStageB}) {
        Stage first(pair, 0, 40);
        for (uint32_t workers : {1, 2, 4, 16}) {
            const TaskPool pool(parallelEngineCreate(nullptr, workers));
            // Matches are compacted in place when they are selected, so every run needs an
            // untouched copy.
            std::vector<SelfCalibMatch> own = matches;
            Stage s(pair, 0, 40, pool.get());
            s.args.rowSpans = spans.data();
            s.args.matches = own.data();
            s.args.matchCount = static_cast<int32_t>(own.size());
            ASSERT_EQ(stage(s.args), 0u);
            // The first run, with one worker, only sets the maps to compare with.
            if (workers > 1) {
                EXPECT_TRUE(same(s.args.dispMap, first.args.dispMap)) << workers;
                EXPECT_TRUE(same(s.args.rawDispMap, first.args.rawDispMap)) << workers;
                EXPECT_TRUE(same(s.args.confMap, first.args.confMap)) << workers;
                EXPECT_TRUE(same(s.args.textureMap, first.args.textureMap)) << workers;
            }
            // Assigning matrices shares their pixels, so these maps outlive s and the next worker
            // count is compared with them.
            first.args = s.args;
        }
    }
}

TEST(StereoStage, KeepsASmallThingNearerThanEveryMatch) {
    TestPair pair(200, 320, 6);
    const cv::Rect near(200, 60, 40, 40);
    pair.addSquare(near, 26);
    pair.addNoise(10);
    std::vector<SelfCalibMatch> matches;
    for (int i = 0; i < 200; ++i) {
        // The matches cover columns 30 to 182, so none lies on the square, which starts at 200.
        // Its disparity of 26 is beyond both their 6 and the requested 20, yet within the 48
        // disparities searched from -15.
        const float x = static_cast<float>(30 + i % 20 * 8), y = static_cast<float>(20 + i / 20 * 16);
        matches.push_back({x, y, x - 6, y});
    }
    Stage s(pair, 0, 20);
    s.args.matches = matches.data();
    s.args.matchCount = static_cast<int32_t>(matches.size());
    ASSERT_EQ(stereoStageA(s.args), 0u);
    const cv::Mat inner = s.args.dispMap(cv::Rect(near.x + 8, near.y + 8, near.width - 16, near.height - 16));
    // Byte 0 stands for no disparity. Of the 24 x 24 inner cells at least 519 must have one.
    EXPECT_GT(cv::countNonZero(inner), 9 * static_cast<int>(inner.total()) / 10);
}

TEST(StereoStage, RefusesWhatDoesNotFit) {
    const TestPair pair(20, 40, 0);
    Stage small(pair, 0, 9), wrongType(pair, 0, 9), noSpans(pair, 0, 9), noParams(pair, 0, 9);
    // A view of 39 columns on the same pixels: the type is right, the width is not.
    small.args.dispMap = small.args.dispMap.colRange(0, 39);
    wrongType.args.confMap = wrongType.args.textureMap;
    noParams.args.p = nullptr;
    EXPECT_EQ(stereoStageA(small.args), 2u);
    EXPECT_EQ(stereoStageA(wrongType.args), 2u);
    EXPECT_EQ(stereoStageA(noParams.args), 2u);
    // Stage leaves rowSpans unset; stage A runs without them, stage B requires them.
    EXPECT_EQ(stereoStageB(noSpans.args), 2u);
}

TEST(StereoStage, KnowsItsLevels) {
    // Sevens show whether a refused call has written anything: the level is still 7 after both.
    StereoLevelParams p = {7, 7, 7, 7, 7, 7, 7, 7};
    EXPECT_EQ(stereoInitLevelParams(nullptr, 3), 2u);
    EXPECT_EQ(stereoInitLevelParams(&p, 0), 3u);
    EXPECT_EQ(stereoInitLevelParams(&p, 6), 3u);
    EXPECT_EQ(p.level, 7);
    EXPECT_EQ(stereoInitLevelParams(&p, 1), 0u);
    // Three fields in one number: 311 is cost mode 3 with full rows and columns, 121 is mode 1
    // with half the rows.
    EXPECT_EQ(p.costMode * 100 + p.yDiv * 10 + p.xDiv, 311);
    EXPECT_EQ(stereoInitLevelParams(&p, 2), 0u);
    EXPECT_EQ(p.costMode * 100 + p.yDiv * 10 + p.xDiv, 122);
    EXPECT_EQ(stereoInitLevelParams(&p, 3), 0u);
    EXPECT_EQ(p.costMode * 100 + p.yDiv * 10 + p.xDiv, 121);

    uint32_t bytes = 1;
    EXPECT_EQ(stereoKernelWorkSize(756, 1008, &p, &bytes), 0u);
    // p still holds level 3 here, so 756 rows make 378 grid rows of full width.
    const uint32_t cells = 378 * 1008;
    // 8w + 508 a grid row, 2w + 135 an image row with its margins; the rest grows with the cells.
    EXPECT_EQ(bytes, 7 * cells + 756 * (2 * 1008 + 128) + 4 * (756 + 1008) + 10 * cells + (8 * 1008 + 508) * 378 +
                         (2 * 1008 + 135) * 760 + (4 << 20));
    // The grid tables take two bytes an entry, for rows and columns both ways, and come on top of
    // the kernel's own memory.
    EXPECT_EQ(stereoQueryWorkSize(756, 1008, &p), 7 * cells + 2 * (756 + 1008 + 378 + 1008) + bytes);
    p.level = 4;
    EXPECT_EQ(stereoKernelWorkSize(756, 1008, &p, &bytes), 2u);
}

TEST(StereoMatchChecks, KeepMatchesThatLookLikeNothingElse) {
    cv::Mat_<uint8_t> image = TestPair(120, 300, 0).main;
    image(cv::Rect(150, 0, 150, 120)) = 90;  // plain: every block looks like its neighbours
    // x2 serves as a name for the match. Number 2 lies in the plain half, 4 and 5 lie exactly on
    // the margins of 10 columns and 15 rows, and 6 is one pixel further in and stays.
    std::vector<SelfCalibMatch> matches = {{50, 60, 1, 1}, {220, 60, 2, 2}, {100, 60, 3, 3},
                                           {10, 60, 4, 4}, {100, 15, 5, 5}, {11, 16, 6, 6}};
    const int kept = stereoSelectMatches(nullptr, image, matches.data(), 6, {15, 15, 10, 10});
    ASSERT_EQ(kept, 3);
    // Those kept move to the front in their old order: 1, 3, 6.
    EXPECT_EQ(matches[0].x2 * 100 + matches[1].x2 * 10 + matches[2].x2, 136);
}

TEST(StereoMatchChecks, TrustTheMatchesWhenTheyAgreeWithTheMap) {
    StereoGrid grid = stereoBuildGridTables(40, 100, levelParams(3, 0, 64));
    cv::Mat_<int16_t> map(20, 100, int16_t(16 * 10));
    std::vector<SelfCalibMatch> matches(32, {50, 20, 40, 20});
    // Disparity 7 against 10 in the map: near enough to widen the range, which spans the matches
    // with 2 to spare on both sides.
    matches[3] = {50, 20, 43, 21};
    // A range that no match could give, so it shows when the fallback is returned.
    const DisparityBounds otherwise = {1, 2};
    auto range = [&](int count) {
        const DisparityBounds b = stereoTrustedRange(map, grid, 0, matches.data(), count, otherwise);
        return std::make_pair(b.low, b.high);
    };
    EXPECT_EQ(range(32), std::make_pair((7 - 2) * 16, (10 + 2) * 16));
    EXPECT_EQ(range(31), std::make_pair(1, 2));  // too few
    map = 16 * 30;
    EXPECT_EQ(range(32), std::make_pair(1, 2));  // none agrees
    map = 16 * 10;
    map(0, 0) = 0;
    // These read the cell at (0, 0), which was set to the lowest value. They do not widen the
    // range, which still starts at 7 - 2.
    for (int i = 0; i < 16; ++i) matches[16 + i] = {0, 0, 0, 0};
    EXPECT_EQ(range(32), std::make_pair((7 - 2) * 16, (10 + 2) * 16));  // just half of them contradict
    // Now 17 of 32 contradict, more than half, and the fallback comes back.
    matches[15] = {0, 0, 0, 0};
    EXPECT_EQ(range(32), std::make_pair(1, 2));
}

TEST(StereoMatchChecks, RejectRareDisparitiesOutsideTheBounds) {
    const int mark = 16 * -6;
    cv::Mat_<int16_t> map(10, 100, int16_t(16 * 20));
    map.colRange(0, 7) = 16 * 40;   // 7 % outside the bounds
    map.colRange(7, 17) = 16 * 50;  // 10 %
    map.colRange(17, 18) = 16 * 21;
    const std::vector<cv::Range> all(10, cv::Range(0, 100));
    std::vector<cv::Range> spans = all;
    spans[3] = cv::Range(0, 0);
    cv::Mat_<int16_t> whole = map.clone(), inSpans = map.clone();
    // With a limit of 8 percent the value 40 goes, while 50, just as far outside the bounds, is
    // too common and stays; that is why the range found reaches up to 50.
    const DisparityBounds found = stereoRejectOutliers(nullptr, whole, all, 0, {16 * 15, 16 * 30}, 0.08f);
    EXPECT_EQ(cv::countNonZero(whole == mark), 70);
    EXPECT_EQ(found.low, 16 * 20);
    EXPECT_EQ(found.high, 16 * 50);
    stereoRejectOutliers(nullptr, inSpans, spans, 0, {16 * 15, 16 * 30}, 0.08f);
    // Row 3 has an empty span and is left alone: 9 rows of 7 cells.
    EXPECT_EQ(cv::countNonZero(inSpans == mark), 63);

    // Both bounds belong to the range: the 7 cells at 40 and the one at 21 stay, and the other 82
    // of the 90 columns are marked.
    stereoClipRawRange(map[0], {0, 90}, 0, {16 * 21, 16 * 40});
    EXPECT_EQ(cv::countNonZero(map == mark), 90 - 7 - 1);
}

TEST(StereoMatchChecks, MapSpansToTheGrid) {
    const StereoGrid grid = stereoBuildGridTables(6, 50, levelParams(3, 0, 64));
    // Grid rows start at picture rows 0, 2 and 4, so the spans {0, 1} between them must not show
    // up. A span of -1 becomes an empty range.
    const ValidSpan spans[] = {{5, 50}, {0, 1}, {-1, -1}, {0, 1}, {7, 9}, {0, 1}};
    const std::vector<cv::Range> columns = stereoValidColumns(grid, spans);
    EXPECT_EQ(columns, (std::vector<cv::Range>{{5, 50}, {0, 0}, {7, 9}}));
}

}  // namespace
