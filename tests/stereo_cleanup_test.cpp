// Speckle filters, region voting and texture.
#include <gtest/gtest.h>

#include <cmath>

#include "stereo/image_filters.h"
#include "stereo/optional/step_names.h"
#include "stereo/speckles.h"
#include "stereo_fixture.h"

namespace {

// Checks the clean-up steps of a disparity map against slow, plain versions written here: a flood
// fill for speckles, and loops over every region for texture and voting. The maps are random but
// seeded, so a failure repeats. The filters change their map in place, so the tests keep a clone
// to work out what should come out. Disparities are in sixteenths: with a lowest disparity of -2,
// values up to -32 count as empty, and a removed speckle is marked -96, below all of them.
constexpr int kDmin = -2, kInvalid = 16 * kDmin, kRemoved = 16 * (kDmin - 4);
// Islands of up to 64 cells go; neighbours belong together while they differ by at most 32, which
// is two whole disparities.
constexpr SpeckleRule kRule = {kDmin, 64, 32};

// Sizes of the islands, found cell by cell; rows [first, end) only.
cv::Mat_<int> islandSizes(const cv::Mat_<int16_t>& map, int first, int end) {
    cv::Mat_<int> sizes(map.size(), 0);
    for (int y = first; y < end; ++y)
        for (int x = 0; x < map.cols; ++x) {
            // A size above zero doubles as the visited mark, so a cell joins one island; empty
            // cells keep size 0.
            if (sizes(y, x) || map(y, x) <= kInvalid) continue;
            std::vector<cv::Point> island = {{x, y}};
            sizes(y, x) = 1;
            // The list grows while it is walked, hence the index instead of iterators. A neighbour
            // is compared with the cell it is reached from, not with the first one, so a gentle
            // slope is one island however far its ends differ.
            for (size_t i = 0; i < island.size(); ++i)
                for (const cv::Point& step : {cv::Point(0, 1), cv::Point(0, -1), cv::Point(1, 0), cv::Point(-1, 0)}) {
                    const cv::Point q = island[i] + step;
                    if (q.y < first || q.y >= end || q.x < 0 || q.x >= map.cols || sizes(q) || map(q) <= kInvalid ||
                        std::abs(map(q) - map(island[i])) > 32)
                        continue;
                    sizes(q) = 1;
                    island.push_back(q);
                }
            for (const cv::Point& p : island) sizes(p) = static_cast<int>(island.size());
        }
    return sizes;
}

// Islands of all sizes; more than a stack's worth of single cells.
cv::Mat_<int16_t> patchyMap(int rows, int cols, int values) {
    std::mt19937 random(3);
    cv::Mat_<int16_t> map(rows, cols);
    // Values lie 32 apart, just within the rule's limit: of 3 values, -32 is empty while 0 and 32
    // join. The unsigned sum wraps for a negative disparity, and the cast to 16 bits brings the
    // right value back.
    for (int16_t& d : map) d = static_cast<int16_t>(16 * (kDmin + random() % values * 2));
    return map;
}

TEST(StereoSpeckles, RemoveSmallIslandsOnly) {
    const TaskPool pool(parallelEngineCreate(nullptr, 4));
    std::mt19937 random(4);
    for (int values : {3, 5, 20})
        for (ParallelEngine* engine : {static_cast<ParallelEngine*>(nullptr), pool.get()}) {
            const cv::Mat_<int16_t> before = patchyMap(378, 300, values);
            cv::Mat_<uint8_t> texture(before.size());
            for (uint8_t& t : texture) t = static_cast<uint8_t>(random() % 16);
            cv::Mat_<int> sizes(before.size());
            for (int b = 0; b < (engine ? 4 : 1); ++b) {  // islands end at the cuts
                // Three bands of 94 rows and a last one of 96, rows 282 to 377; without an engine
                // one band holds all 378.
                const int first = engine ? b * 94 : 0, end = engine && b < 3 ? first + 94 : 378;
                islandSizes(before, first, end).rowRange(first, end).copyTo(sizes.rowRange(first, end));
            }
            // Empty cells have size 0 and must keep their value, hence the lower bound.
            const cv::Mat small = (sizes > 0) & (sizes <= 64);
            cv::Mat all = before.clone(), spared = before.clone();
            cv::Mat_<int16_t> filtered = before.clone(), filteredTextured = before.clone();
            all.setTo(kRemoved, small);
            // Texture spares single cells, not whole islands: in a small island those with 12 to
            // 15 stay.
            spared.setTo(kRemoved, small & (texture < 12));
            stereoFilterSpeckles(engine, filtered, kRule);
            stereoFilterSpecklesTextured(engine, filteredTextured, texture, 12, kRule);
            EXPECT_EQ(cv::countNonZero(filtered != all), 0) << values;
            EXPECT_EQ(cv::countNonZero(filteredTextured != spared), 0) << values;
        }
}

TEST(StereoSpeckles, OfTheBorderGoOnlyInsideTheFrame) {
    for (const SpeckleFrame& frame :
         {SpeckleFrame{5, 6, 20, 9}, SpeckleFrame{0, 0, 0, 0}, SpeckleFrame{70, 2, 3, 300}}) {
        const cv::Mat_<int16_t> before = patchyMap(60, 90, 3);
        // Sizes come from the whole map, so an island that reaches out of the frame is counted in
        // full but loses just its cells inside it. The frame of zeros removes nothing; the one
        // with 300 is wider than the map and covers it all.
        const cv::Mat_<int> sizes = islandSizes(before, 0, 60);
        cv::Mat_<int16_t> expected = before.clone(), filtered = before.clone();
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 90; ++x)
                if (sizes(y, x) > 0 && sizes(y, x) <= 64 &&
                    (y < frame.top || y >= 60 - frame.bottom || x < frame.left || x >= 90 - frame.right))
                    expected(y, x) = kRemoved;
        stereoFilterSpecklesBorder(filtered, frame, kRule);
        EXPECT_EQ(cv::countNonZero(filtered != expected), 0);
    }
}

TEST(StereoSpeckles, HoldToTheirLimits) {
    const TaskPool pool(parallelEngineCreate(nullptr, 1));
    auto left = [&](ParallelEngine* engine, const cv::Rect& island, int step) {
        cv::Mat_<int16_t> map(80, 40, int16_t(kInvalid));
        map(island) = 160;
        // The neighbour has 100 cells, enough to stay by itself, so the count tells whether the
        // island was joined to it: 16 + 100 or 100.
        if (step) map(cv::Rect(island.x + island.width, island.y, 10, 10)) = static_cast<int16_t>(160 + step);
        stereoFilterSpeckles(engine, map, kRule);
        return cv::countNonZero(map > kInvalid);
    };
    EXPECT_EQ(left(nullptr, {3, 3, 8, 8}, 0), 0);        // 64 cells
    EXPECT_EQ(left(nullptr, {3, 3, 13, 5}, 0), 65);      // 65
    EXPECT_EQ(left(nullptr, {3, 3, 4, 4}, 32), 116);     // held by a large neighbour
    EXPECT_EQ(left(nullptr, {3, 3, 4, 4}, 33), 100);     // not held
    EXPECT_EQ(left(nullptr, {3, 15, 10, 10}, 0), 100);   // 100 cells across a cut
    // A quarter of the 80 rows ends at row 20, which splits rows 15 to 24 into 50 and 50 cells,
    // both under the limit. One worker is enough to get the cuts.
    EXPECT_EQ(left(pool.get(), {3, 15, 10, 10}, 0), 0);  // the two halves count by themselves
}

// A near cell on a row of ten, of which `far` are far.
int16_t voteOfTen(int far) {
    cv::Mat_<int16_t> map(1, 40);
    for (int x = 0; x < 40; ++x) map(0, x) = static_cast<int16_t>(x < 10 && x >= far ? 16 * 20 : 16 * 3);
    SupportArms arms;
    for (auto* plane : {&arms.left, &arms.right, &arms.up, &arms.down}) *plane = cv::Mat_<uint8_t>(1, 40, uint8_t(0));
    // The region of cell 9 is cells 0 to 9; with all other arms at 0, the other cells vote just
    // for themselves.
    arms.left(0, 9) = 9;
    stereoRegionVote(nullptr, map, arms, {kDmin, 32}, 1);
    return map(0, 9);
}

TEST(StereoRegionVote, TakesMoreThanThreeTenths) {
    // 3 / 10 equals the limit and the cell stays; 4 / 10 exceeds it and the cell gets -112, a mark
    // apart from that of speckles.
    EXPECT_EQ(voteOfTen(3), 16 * 20);
    EXPECT_EQ(voteOfTen(4), 16 * (kDmin - 5));
}

// Regions row by row, as the sums of both passes must give them.
template <class Use>
void forRegion(const SupportArms& a, int shorten, int y, int x, const Use& use) {
    // The upright arms are those of the centre, the level ones those of the row's own cell in
    // column x. Held at 0, they leave at least the centre, so a region has no zero count to divide
    // by.
    auto arm = [&](const cv::Mat_<uint8_t>& plane, int r, int c) { return std::max(plane(r, c) - shorten, 0); };
    for (int r = y - arm(a.up, y, x); r <= y + arm(a.down, y, x); ++r)
        for (int c = x - arm(a.left, r, x); c <= x + arm(a.right, r, x); ++c) use(r, c);
}

TEST(StereoRegions, EqualTheDefinition) {
    const TaskPool pool(parallelEngineCreate(nullptr, 3));
    std::mt19937 random(9);
    cv::Mat_<uint8_t> gray(50, 90);
    for (uint8_t& v : gray) v = static_cast<uint8_t>(100 + random() % 12);
    cv::Mat_<int16_t> disparity = patchyMap(50, 90, 12);
    const DisparityRange range = {kDmin, 32};
    const SupportArms arms = stereoSupportArms(nullptr, {{gray, gray, gray}, gray});
    cv::Mat_<uint8_t> slope(gray.size());
    // Rows beyond the picture are mirrored without repeating the edge: row 1 stands above row 0,
    // row 48 below row 49.
    for (int y = 0; y < 50; ++y)
        stereoXPrefilterRow(gray[y ? y - 1 : 1], gray[y], gray[y < 49 ? y + 1 : 48], slope[y], 90, 31);

    const cv::Mat_<int16_t> before = disparity.clone();
    // Rounds 32 disparities to 0..255, with 0 for empty cells: disparity 14 gives (256 * 255 +
    // 256) / 512 = 128.
    auto byte = [&](int d) { return d > kInvalid ? ((d - kInvalid) * 255 + 8 * 32) / (16 * 32) : 0; };
    std::vector<int> found;
    for (int16_t d : before)
        if (byte(d)) found.push_back(byte(d));
    std::sort(found.begin(), found.end());
    // One percent, rounded, is left out at both ends, 40 of 4000 cells, so that a few stray values
    // don't move the middle. With ends of 16 and 175 it is 16 + 159 / 2 = 95.
    const size_t cut = (found.size() * 10 + 500) / 1000;
    const int middle = found[cut] + (found[found.size() - 1 - cut] - found[cut]) / 2;

    for (ParallelEngine* engine : {static_cast<ParallelEngine*>(nullptr), pool.get()}) {
        disparity = before.clone();
        const cv::Mat_<uint8_t> texture = stereoArmAggregate(engine, gray, arms);
        stereoRegionVote(engine, disparity, arms, range, 1);
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 90; ++x) {
                int sum = 0, n = 0;
                forRegion(arms, 2, y, x, [&](int r, int c) {
                    const int strength = std::abs(slope(r, c) - 31);
                    sum += strength < 3 ? 0 : strength;
                    ++n;
                });
                ASSERT_EQ(texture(y, x), (sum + n / 2) / n);
                int far = 0, cells = 0;
                forRegion(arms, 0, y, x, [&](int r, int c) {
                    // Counts on the map as it was before the vote: a cell already voted out must
                    // not sway its neighbours. Empty cells have byte 0 and count as far.
                    far += byte(before(r, c)) <= middle;
                    ++cells;
                });
                const bool outvoted = byte(before(y, x)) > middle && float(far) / float(cells) > 0.3f;
                ASSERT_EQ(disparity(y, x), outvoted ? 16 * (kDmin - 5) : before(y, x));
            }
    }
    disparity = static_cast<int16_t>(kInvalid);
    stereoRegionVote(nullptr, disparity, arms, range, 2);
    EXPECT_EQ(cv::countNonZero(disparity != kInvalid), 0);  // nothing to vote on
}

}  // namespace
