// Results back into the main working image.
#include <gtest/gtest.h>

#include <cmath>

#include "calib/optional/geometry_tools.h"
#include "calib/splat.h"

namespace {

using E = RectificationMaps;
constexpr int kWidth = 60, kHeight = 42;  // of the back maps

// Each element holds its own column and row, so a result stays where it is until a test changes
// the maps.
RectificationMaps identityMaps() {
    RectificationMaps maps;
    for (int map : {E::BackMapX, E::BackMapY}) maps.rectMaps[map].create(kHeight, kWidth, CV_32F);
    for (int r = 0; r < kHeight; ++r)
        for (int c = 0; c < kWidth; ++c) {
            maps.rectMaps[E::BackMapX].at<float>(r, c) = c;
            maps.rectMaps[E::BackMapY].at<float>(r, c) = r;
        }
    return maps;
}

// The four result maps, random and without zeros.
struct Maps {
    cv::Mat map[4];
    Maps(int rows, int cols) {
        for (int i = 0; i < 4; ++i) {
            map[i].create(rows, cols, i == 1 ? CV_32S : CV_8U);
            // The upper bound is exclusive: bytes run from 1 to 255. As no element starts at zero,
            // a zero after a call means that nothing landed there.
            cv::randu(map[i], 1, i == 1 ? 1000000 : 256);
        }
    }
    Maps copy() const {
        // The size is a placeholder; the clones replace it. Plain assignment of a cv::Mat would
        // share the pixels, and the copy would change along with the original.
        Maps out(1, 1);
        for (int i = 0; i < 4; ++i) out.map[i] = map[i].clone();
        return out;
    }
    // Works in place: the same four maps are input and output, so a test needs a copy() from
    // before.
    uint32_t splatA(const E& maps, int orientation) {
        return caliSplatBackA(&maps, &map[0], &map[1], &map[2], &map[3], orientation);
    }
    // Counts elements over all four maps, so one position lost in each of them counts as 4. Both
    // sides must have equal sizes.
    int changed(const Maps& other) const {
        int count = 0;
        for (int i = 0; i < 4; ++i) {
            cv::Mat different = map[i] != other.map[i];
            count += cv::countNonZero(different);
        }
        return count;
    }
};

TEST(SplatBack, MovesResultsWhereTheMapsPoint) {
    RectificationMaps back = identityMaps();
    // 45 is no quarter turn and is expected to act like 0.
    for (int orientation : {0, 90, 180, 270, 45}) {
        SCOPED_TRACE(orientation);
        // True for 90 and 270, where rows and columns of the results trade places against the back
        // maps.
        const bool turned = orientation % 180 == 90;
        Maps maps = turned ? Maps(kWidth, kHeight) : Maps(kHeight, kWidth);
        const Maps before = maps.copy();
        EXPECT_EQ(maps.splatA(back, orientation), 0u);
        EXPECT_EQ(maps.changed(before), 0);
    }
    // Ten columns to the right in the unturned view: ten rows down after a turn by 90 degrees.
    cv::Mat& x = back.rectMaps[E::BackMapX];
    // The half is dropped, not rounded: column 1 points to 11.5 and lands in 11. The shift is
    // therefore exactly ten.
    x += 10.5;
    for (int orientation : {0, 90}) {
        Maps maps = orientation ? Maps(kWidth, kHeight) : Maps(kHeight, kWidth);
        const Maps before = maps.copy();
        maps.splatA(back, orientation);
        for (int i = 0; i < 4; ++i) {
            auto along = [&](const cv::Mat& m, int from, int to) {
                return orientation ? m.rowRange(from, to) : m.colRange(from, to);
            };
            // Nothing points to the first ten, so they must be cleared even though the maps were
            // full.
            EXPECT_EQ(cv::countNonZero(along(maps.map[i], 0, 10)), 0);
            // Results 0 to 49 land in 10 to 59; the last ten point past the edge and vanish.
            EXPECT_EQ(cv::norm(along(maps.map[i], 10, kWidth), along(before.map[i], 0, kWidth - 10), cv::NORM_INF), 0);
        }
    }
}

TEST(SplatBack, DropsWhatPointsOutside) {
    // 60 is the first column past the edge, and 1e38f * 10 overflows to infinity.
    for (const float bad : {1e9f, -1e9f, -2.0f, 60.0f, 1e38f * 10, NAN}) {
        SCOPED_TRACE(bad);
        RectificationMaps back = identityMaps();
        back.rectMaps[E::BackMapX].at<float>(0, 0) = bad;  // the only one that reaches the corner
        Maps maps(kHeight, kWidth);
        const Maps before = maps.copy();
        EXPECT_EQ(maps.splatA(back, 0), 0u);
        // The corner in each of the four maps, and no other element.
        EXPECT_EQ(maps.changed(before), 4);
        EXPECT_EQ(maps.map[0].at<uint8_t>(0, 0), 0);
    }
}

TEST(SplatBack, PipelineBTakesOnlyTheSpans) {
    RectificationMaps back = identityMaps();
    back.resultRowSpans = Buffer<ValidSpan>(kHeight);
    // Row 20 offers columns 5 to 8; the other rows have no result at all.
    for (int r = 0; r < kHeight; ++r) back.resultRowSpans[r] = r == 20 ? ValidSpan{5, 9} : ValidSpan{-1, -1};
    const Maps from(kHeight, kWidth);
    Maps to(30, 50);  // the working image has a size of its own
    ASSERT_EQ(caliSplatBackB(&back, &from.map[0], &from.map[1], &from.map[2], &from.map[3], &to.map[0], &to.map[1],
                             &to.map[2], &to.map[3], 0),
              0u);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(cv::norm(to.map[i](cv::Rect(5, 20, 4, 1)), from.map[i](cv::Rect(5, 20, 4, 1)), cv::NORM_INF), 0);
        // Four columns plus one, times one row plus one, make 10. The targets began without zeros,
        // so this also shows that the rest was cleared.
        EXPECT_EQ(cv::countNonZero(to.map[i]), 10);  // a row and a column more than the span
    }
}

TEST(SplatInverse, AveragesWhatLandsTogether) {
    RectificationMaps back = identityMaps();
    // The pointers run through the whole map, which works because create() allocates its rows
    // without gaps.
    float* x = back.rectMaps[E::BackMapX].ptr<float>();
    const float* y = back.rectMaps[E::BackMapY].ptr<float>();
    // The 77 must disappear wherever no value lands, or the count below would be far above 4.
    cv::Mat src = cv::Mat::zeros(kHeight, kWidth, CV_8U), dst(kHeight, kWidth, CV_8U, 77);
    src.at<uint8_t>(10, 20) = 100;
    ImageDesc from = {}, to = {};
    imgDescGrayFromMat(&from, &src);
    imgDescGrayFromMat(&to, &dst);
    caliSplatInverse(&from, &to, x, y);
    EXPECT_EQ(cv::countNonZero(dst), 4);
    // A pixel spreads over 2 x 2 targets, and each of these also receives three zeros from
    // neighbours: 100 / 4 = 25.
    EXPECT_EQ(cv::countNonZero(dst(cv::Rect(20, 10, 2, 2)) == 25), 4);

    std::fill(x, x + kWidth * kHeight, 1e20f);  // everything in the last two columns
    // Fills the existing pixels, so the description made above still refers to them.
    src = 9;
    caliSplatInverse(&from, &to, x, y);
    // Far positions are pulled in to the edge here, not dropped as in caliSplatBackA(). Two
    // columns of 42 rows make 84, and the mean of many nines is still 9.
    EXPECT_EQ(cv::countNonZero(dst), 2 * kHeight);
    EXPECT_EQ(dst.at<uint8_t>(5, kWidth - 1), 9);
}

}  // namespace
