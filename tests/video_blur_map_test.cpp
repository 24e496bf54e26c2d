// The way from a depth map to a blur map, and the engine's settings.
#include <gtest/gtest.h>

#include <limits>

#include "video/blur_map.h"
#include "video/depth_job.h"
#include "video/optional/engine_extras.h"
#include "video_plain_kernels.h"

namespace {

// The description points into the plane and copies nothing, so the plane must stay alive and
// results are written straight to it.
ImageDesc gray(Plane& p) { return {PIXFMT_GRAY, p.width, p.height, {p.data()}, {p.pitch}}; }

// One row that holds all 256 values.
Plane ramp() {
    // After a mapping, the pixel at column v is the answer for depth v.
    Plane p(256, 1);
    for (int i = 0; i < 256; ++i) p.row(0)[i] = uint8_t(i);
    return p;
}

}  // namespace

TEST(VideoBlurMap, TakesTheMedianAroundTheFocus) {
    Plane map(5, 4);
    // The tens digit is the row and the ones digit the column, so a median tells which pixels were
    // taken.
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 5; ++x) map.row(y)[x] = uint8_t(10 * y + x);
    const ImageDesc image = gray(map);
    EXPECT_EQ(bkvdSampleFocusPoint(&image, 0, 0, 8), 11u);    // 3 x 3: 0 1 2 10 [11] 12 20 21 22
    // With 8 frame pixels to one of the map, (16, 15) falls on (2, 1). Two pixels each way, cut at
    // the edges, cover the whole map here and only 3 x 3 at the corner. An even count takes the
    // mean of the middle two: (14 + 20) / 2 = 17.
    EXPECT_EQ(bkvdSampleFocusPoint(&image, 16, 15, 8), 17u);  // all 20: between 14 and 20
    // The frame's last rows may lie beyond the map's.
    EXPECT_EQ(bkvdSampleFocusPoint(&image, 45, 60, 8), bkvdSampleFocusPoint(&image, 32, 24, 8));

    // The rectangles are in pixels of the 40 x 32 frame. An empty one still gets a sample, but one
    // that starts at 40, below the last row, gives 255.
    const FaceRect inside = {8, 8, 24, 24}, empty = {16, 16, 16, 16}, below = {0, 40, 40, 48};
    EXPECT_EQ(bkvdSampleFocusRect(&image, 40, 32, &inside), 11u);
    EXPECT_EQ(bkvdSampleFocusRect(&image, 40, 32, &empty), 11u);
    EXPECT_EQ(bkvdSampleFocusRect(&image, 40, 32, &below), 255u);
}

TEST(VideoBlurMap, StretchesTheShorterSideOfTheFocus) {
    Plane map = ramp(), radius(256, 1);
    const ImageDesc from = gray(map);
    ImageDesc to = gray(radius);
    // Far things reach as far as the near side's 80; near ones stop at 12 16ths of it.
    bkvdBuildRadiusMap(&from, &to, 144, 48, 80, 12);
    EXPECT_EQ(radius.at(144, 0), 0);
    // 192 is the full 48 away from the focus and is stretched by 80 / 48, which ends at 79 after
    // rounding. On the other side 134 keeps its distance of 10, and 64, at a distance of 80, is
    // held at 80 * 12 / 16 = 60.
    EXPECT_EQ(radius.at(192, 0), 79);
    EXPECT_EQ(radius.at(134, 0), 10);
    EXPECT_EQ(radius.at(64, 0), 60);
    bkvdBuildRadiusMap(&from, &to, 100, 92, 36, 12);
    // Now the far side is the longer one and both keep their plain distances: 192 - 100 = 92 and
    // 100 - 64 = 36.
    EXPECT_EQ(radius.at(192, 0), 92);
    EXPECT_EQ(radius.at(64, 0), 36);
}

TEST(VideoBlurMap, BlurSetsInGentlyAndEndsAtTheLevel) {
    uint8_t table[256];
    bkvdBuildBlurTable(table, 100, 40, 0.4f, 0.2f);
    EXPECT_EQ(table[0], 0);
    EXPECT_EQ(table[8], 13);
    EXPECT_EQ(table[9], 15);
    // Full blur comes before the end of the range: 40 * (1 - 0.4) = 24 is the first entry at 255.
    EXPECT_EQ(table[23], 239);
    EXPECT_EQ(table[24], 255);
    EXPECT_EQ(table[255], 255);
    bkvdBuildBlurTable(table, 50, 4000, 0.4f, 0.2f);  // a range far beyond the table
    EXPECT_EQ(table[0], 0);
    // 255 is a small part of a range of 4000, so the table stops partway up the curve.
    EXPECT_EQ(table[255], 79);
}

TEST(VideoBlurMap, RangeLeavesOutliersOut) {
    Plane map = Plane(40, 40, 1, 50);
    // 40 of 1600 pixels, 2.5 percent, are enough to set the upper end, while the single 0 is too
    // rare to pull down the lower one.
    for (int x = 0; x < 40; ++x) map.row(20)[x] = 90;
    map.row(0)[0] = 0;
    ImageDesc image = gray(map);
    int32_t low, high;
    bkvdHistPercentileRange(&image, &low, &high, 5);
    EXPECT_EQ(low, 50);
    EXPECT_EQ(high, 90);
}

TEST(VideoBlurMap, EnlargesOntoEverySecondPixel) {
    // A single pixel has no neighbour to blend with, and odd sides leave a rest after any pairwise
    // step.
    for (const cv::Size& size : {cv::Size(1, 1), {2, 1}, {33, 17}}) {
        Plane src = Plane::noise(size.width, size.height), dst(2 * size.width, 2 * size.height);
        const ImageDesc from = gray(src);
        ImageDesc to = gray(dst);
        bkvdUpsamplePlane2x(&from, &to);
        const Plane expected = plain::doubleOnto(src, dst.width, dst.height);
        EXPECT_TRUE(dst.is([&](int x, int y, int) { return expected.at(x, y); }));
    }
}

TEST(VideoBlurMap, TellsSlowMotionFromNoise) {
    // A soft edge that moves by so many pixels a frame.
    for (const double speed : {0.0, 0.25, 1.0, 8.0}) {
        cv::RNG random(5);
        std::vector<int> seen;
        int moved = 0;
        for (int i = 0; i < 60; ++i) {
            Plane frame = plain::make(480, 64, 1, [&](int x, int, int) {
                return 90 + std::clamp(x - 100 - speed * i, 0.0, 60.0) + random.gaussian(3);
            });
            const ImageDesc image = gray(frame);
            moved += bkvdHasMoved(&image, &seen);
        }
        EXPECT_EQ(moved > 1, speed > 0) << speed << ": the first frame is always new, " << moved << " were";
    }
}

TEST(VideoBlurMap, ChangingLightIsNoMotion) {
    std::vector<int> seen;
    int moved = 0;
    for (int i = 0; i < 60; ++i) {
        // The light grows by half a percent of its first value per frame, almost 30 percent at the
        // end, while the pattern stays in place.
        Plane frame = plain::make(480, 64, 1, [&](int x, int, int) { return (40 + x / 4) * (1 + 0.005 * i); });
        const ImageDesc image = gray(frame);
        moved += bkvdHasMoved(&image, &seen);
    }
    EXPECT_EQ(moved, 1) << "the first frame is always new";
}

TEST(VideoEngineSettings, RefuseWhatIsOutOfRange) {
    std::unique_ptr<VideoEngine> engine;
    ASSERT_EQ(bkvdEngineCreate(&engine), 0u);
    VideoEngine* e = engine.get();
    for (float exponent : {0.05f, 2.6f, std::numeric_limits<float>::quiet_NaN()})
        EXPECT_EQ(bkvdSetGamma(e, exponent), 2u);
    // The exponents at the ends are allowed.
    EXPECT_EQ(bkvdSetGamma(e, 0.1f), 0u);
    EXPECT_EQ(e->blurSettings.gammaTable[255], 255) << "the top of the curve would not fit a byte";
    // An exponent of 1 must map each value to itself, without rounding errors.
    EXPECT_EQ(bkvdSetGamma(e, 1), 0u);
    for (int i = 0; i < 256; ++i) EXPECT_EQ(e->blurSettings.gammaTable[i], i);
    EXPECT_EQ(bkvdSetFocusMargins(e, 0.5f, 0), 0u);
    // A refused pair is dropped as a whole: the first margin remains 0.5 and does not become 0.1.
    EXPECT_EQ(bkvdSetFocusMargins(e, 0.1f, 0.6f), 2u);
    EXPECT_EQ(e->blurSettings.fullBlurMargin, 0.5f);
    EXPECT_EQ(bkvdSetSmoothPasses(e, 0) | bkvdSetSmoothPasses(e, 6), 2u);
    EXPECT_EQ(bkvdSetBlendFactor(e, 0), 2u);
    FaceRect faces[20] = {};
    int32_t values[20] = {};
    const KxFaceList list = {faces, values, 20};
    // More faces than there is room for are no error: 20 are accepted and 16 kept.
    EXPECT_EQ(bkvdSetFaces(e, &list), 0u);
    EXPECT_EQ(e->faceCount, 16);
    EXPECT_EQ(bkvdSetImageDegree(nullptr, 0), 2u);
}
