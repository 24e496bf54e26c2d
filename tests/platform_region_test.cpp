// Flood fill, value ranges and the tone curve.
#include <deque>

#include "platform/flood_fill.h"
#include "platform/optional/filter_names.h"
#include "platform_plane.h"

// Compares the fill with a plain breadth-first search that also collects the area and the bounds.
// With connectivity 8 diagonal neighbours count, with 64 just the four direct ones.
TEST(FloodFill, ReachesExactlyTheConnectedPixels) {
    for (int connectivity : {8, 64})
        for (uint32_t seed = 1; seed <= 6; ++seed) {
            Plane plane = Plane::noise(200, 200, 1, seed);
            // 154 of 256 values make about 60 % of the pixels fillable, near the density where
            // four-connected regions begin to span an image, so the regions are large and ragged.
            for (int y = 0; y < 200; ++y)
                for (int x = 0; x < 200; ++x) plane.row(y)[x] = plane.row(y)[x] < 154 ? 1 : 0;
            const int sx = 100, sy = 90;
            // Noise may have left a 0 here, and the search below spreads over ones.
            plane.row(sy)[sx] = 1;

            Plane expected = plane;
            FloodFillRegion want = {0, sx, sy, sx, sy};
            std::deque<cv::Point> queue = {{sx, sy}};
            // A pixel is marked when it is queued, not when it is taken out, so none is queued
            // twice and the area counts each once.
            expected.row(sy)[sx] = 9;
            for (; !queue.empty(); queue.pop_front()) {
                const cv::Point p = queue.front();
                ++want.area;
                want.minX = std::min(want.minX, p.x);
                want.maxX = std::max(want.maxX, p.x);
                want.minY = std::min(want.minY, p.y);
                want.maxY = std::max(want.maxY, p.y);
                for (int i = 0; i < 9; ++i) {
                    // i runs through the 3 x 3 neighbourhood: 0 is (-1, -1), 5 is (1, 0). The
                    // centre, 4, already holds 9 and drops out below.
                    const int dx = i % 3 - 1, dy = i / 3 - 1, x = p.x + dx, y = p.y + dy;
                    if ((connectivity != 8 && dx && dy) || x < 0 || x >= 200 || y < 0 || y >= 200) continue;
                    if (expected.row(y)[x] != 1) continue;
                    expected.row(y)[x] = 9;
                    queue.push_back({x, y});
                }
            }
            FloodFillRegion got = {};
            EXPECT_EQ(imgFloodFill(plane.data(), 200, 200, plane.pitch, sx, sy, 9, &got, uint8_t(connectivity)), 0u);
            EXPECT_TRUE(plane.is([&](int x, int y, int) { return expected.at(x, y); }));
            EXPECT_EQ(got.area, want.area);
            EXPECT_EQ(cv::Vec4i(got.minX, got.minY, got.maxX, got.maxY),
                      cv::Vec4i(want.minX, want.minY, want.maxX, want.maxY));
        }
}

TEST(FloodFill, RefusesASeedOutsideOrAlreadyFilled) {
    Plane plane(5, 4, 1, 3);
    for (cv::Point seed : {cv::Point(-1, 0), cv::Point(5, 0), cv::Point(0, 4)})
        EXPECT_EQ(imgFloodFill(plane.data(), 5, 4, plane.pitch, seed.x, seed.y, 9, nullptr, 8), 2u);
    // Filling with the value the seed already has is refused too, and like the other refusals
    // changes nothing.
    EXPECT_EQ(imgFloodFill(plane.data(), 5, 4, plane.pitch, 1, 1, 3, nullptr, 8), 2u);
    EXPECT_TRUE(plane.is([](int, int, int) { return 3; }));
}

TEST(ValueRange, DropsAShareOfTheSampleAtBothEnds) {
    // Columns 0, 2, ... hold 0, 1, ... 49, each 50 times in the sample; odd ones are never looked at.
    Plane plane(100, 100, 1, 255);
    // 50 rows of 50 columns make a sample of 2500.
    for (int y = 0; y < 100; y += 2)
        for (int x = 0; x < 100; x += 2) plane.row(y)[x] = uint8_t(x / 2);
    const cv::Mat map = plane.mat();
    // 20 per mille of 2500 is 50, exactly one value at each end, giving 1 to 48; 10 per mille is
    // 25 and removes no value completely. A share of 500 acts like 100. imgHistPercentile leaves
    // zeros out, so its sample is 2450: the 245 dropped use up four values and part of a fifth,
    // leaving 5 to 45.
    const struct {
        void (*range)(const cv::Mat*, uint32_t*, uint32_t*, int32_t);
        int perMille;
        uint32_t low, high;
    } cases[] = {
        {imgHistPercentileRange, 0, 0, 49},   {imgHistPercentileRange, 10, 0, 49},  {imgHistPercentileRange, 20, 1, 48},
        {imgHistPercentileRange, 100, 5, 44}, {imgHistPercentileRange, 500, 5, 44}, {imgHistPercentile, 0, 1, 49},
        {imgHistPercentile, 100, 5, 45},  // 245 of 2450
    };
    for (const auto& c : cases) {
        uint32_t low = 0, high = 0;
        c.range(&map, &low, &high, c.perMille);
        EXPECT_EQ(low, c.low) << c.perMille;
        EXPECT_EQ(high, c.high) << c.perMille;
    }
    uint32_t low = 0, high = 0;
    // Without zeros this image has no sample at all, and the result is a reversed range, low above
    // high.
    const cv::Mat empty = cv::Mat::zeros(10, 10, CV_8U);
    imgHistPercentile(&empty, &low, &high, 10);
    EXPECT_EQ(low, 255u);
    EXPECT_EQ(high, 0u);
}

TEST(ToneCurve, LiftsDarkTonesUpToTheWhitePoint) {
    uint8_t lut[256];
    imgLogToneLut(lut, 1.6, 224);
    const int expected[][2] = {{0, 1}, {1, 1}, {2, 3}, {223, 254}, {224, 255}, {255, 255}};
    for (const auto& e : expected) EXPECT_EQ(lut[e[0]], e[1]) << e[0];
    imgLogToneLut(lut, 1.0, 224);
    // A strength of 1.0 gives the identity, even above the white point: 224 stays 224, where 1.6
    // made it 255.
    for (int v = 0; v < 256; ++v) EXPECT_EQ(lut[v], v);
}
