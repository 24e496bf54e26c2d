// A captured pair through the maps: sampling, borders, spans, brightness.
#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <random>

#include "calib/optional/geometry_tools.h"
#include "calib/remap.h"
#include "calib/valid_spans.h"
#include "support/scene.h"

namespace {

using E = RectificationMaps;

// The outputs are allocated here at the size of the maps, chroma at half of it both ways with two
// bytes an element. Nothing fills them, so a test may not count on zeros before the call.
struct Capture {
    scene::Image main, aux;
    RectificationMaps maps;
    cv::Mat mainLuma, auxLuma, mainChroma;

    // Random pictures, and maps that point all over them and up to 40 pixels outside.
    Capture(int width, int height, int mapW, int mapH, uint32_t format, float outside = 40)
        : main(format, width, height, 3), aux(format, width, height) {
        // The seed depends on the sizes alone, so a failing case shows the same pictures and maps
        // on each run.
        std::mt19937 random(width * 31 + mapW);
        for (scene::Image* image : {&main, &aux})
            for (int plane : {0, 1})
                for (int y = 0; y < height >> plane; ++y)
                    for (int x = 0; x < width; ++x)
                        image->desc.plane[plane][y * image->desc.pitch[plane] + x] = uint8_t(random() >> 24);
        maps.mapsReady = true;
        for (int map : {E::MainMapX, E::MainMapY, E::AuxMapX, E::AuxMapY}) {
            maps.rectMaps[map].create(mapH, mapW, CV_32F);
            // Odd map indices get the range of the height, even ones that of the width. This
            // relies on the Y maps having the odd indices; renumbering them would swap the ranges.
            std::uniform_real_distribution<float> at(-outside, (map % 2 ? height : width) + outside);
            // Neighbouring elements are unrelated, so reading the wrong element of a map shows up
            // as a wrong pixel.
            for (int r = 0; r < mapH; ++r)
                for (int c = 0; c < mapW; ++c) maps.rectMaps[map].at<float>(r, c) = at(random);
        }
        mainLuma.create(mapH, mapW, CV_8UC1);
        auxLuma.create(mapH, mapW, CV_8UC1);
        mainChroma.create(mapH / 2, mapW / 2, CV_8UC2);
    }
};

// The mean of 2 x 2 elements at whole positions, from a copy with mirrored borders.
template <class Pixel>
cv::Mat sampled(const ImageDesc& image, int plane, const cv::Mat& mapX, const cv::Mat& mapY) {
    // Must exceed the 40 pixels that the maps reach outside, plus one for the second element of
    // the mean. At -40 the index is 24; at the far side 64 - 40 columns are left.
    constexpr int kBorder = 64;
    // Plane 0 is at full size, plane 1 at half: the plane number doubles as the shift for sizes
    // and positions.
    const int shift = plane;
    cv::Mat padded;
    cv::copyMakeBorder(cv::Mat(image.height >> shift, image.width >> shift, cv::traits::Type<Pixel>::value,
                               image.plane[plane], image.pitch[plane]),
                       padded, kBorder, kBorder, kBorder, kBorder, cv::BORDER_REFLECT_101);
    cv::Mat out(mapX.rows >> shift, mapX.cols >> shift, cv::traits::Type<Pixel>::value);
    for (int r = 0; r < out.rows; ++r)
        for (int c = 0; c < out.cols; ++c) {
            // The cast drops the fraction towards zero and the shift then rounds down, in this
            // order. For chroma -3.7 becomes -3, then -2, and index 62; for luma it stays -3 and
            // gives 61. Chroma takes the map element at the top left of its 2 x 2 block.
            const int x = (int(mapX.at<float>(r << shift, c << shift)) >> shift) + kBorder;
            const int y = (int(mapY.at<float>(r << shift, c << shift)) >> shift) + kBorder;
            // Starting at 2 rounds the division by 4 to nearest, halves upwards: 1, 1, 2, 2 add up
            // to 8 and give 2, where plain division would give 1.
            cv::Scalar sum = cv::Scalar::all(2);
            for (int dy : {0, 1})
                for (int dx : {0, 1}) sum += cv::Scalar(padded.at<Pixel>(y + dy, x + dx));
            // Copying a 1 x 1 matrix of the output's type lets one line serve both one and two
            // channels.
            cv::Mat(1, 1, out.type(), cv::Scalar(int(sum[0]) / 4, int(sum[1]) / 4)).copyTo(out(cv::Rect(c, r, 1, 1)));
        }
    return out;
}

// The largest absolute difference of any element, so 0 means equal throughout. OpenCV throws if
// sizes or types differ.
double difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }

TEST(Remap, TakesBlockMeansAndMirrorsTheBorders) {
    struct Case {
        int width, height, mapW, mapH;
        uint32_t format;
    };
    // The second picture has odd sides, so its chroma plane drops the last row and column (65 x
    // 48). The third has very wide maps of four rows, which leaves two rows of chroma.
    for (const Case& t : {Case{320, 240, 200, 152, PIXFMT_NV21}, Case{131, 97, 66, 50, PIXFMT_NV12},
                          Case{800, 600, 1008, 4, PIXFMT_NV21}}) {
        SCOPED_TRACE(t.width);
        Capture c(t.width, t.height, t.mapW, t.mapH, t.format);
        const cv::Mat* maps = c.maps.rectMaps;
        ASSERT_EQ(caliRemapPairA(&c.maps, &c.main.desc, &c.aux.desc, c.mainLuma, c.auxLuma, c.mainChroma), 0u);
        EXPECT_EQ(difference(c.mainLuma, sampled<uint8_t>(c.main.desc, 0, maps[E::MainMapX], maps[E::MainMapY])), 0);
        EXPECT_EQ(difference(c.auxLuma, sampled<uint8_t>(c.aux.desc, 0, maps[E::AuxMapX], maps[E::AuxMapY])), 0);
        cv::Mat chroma = sampled<cv::Vec2b>(c.main.desc, 1, maps[E::MainMapX], maps[E::MainMapY]);
        if (t.format == PIXFMT_NV12) {  // V comes first in the result
            // mixChannels writes into existing memory, so the target needs its size and type
            // first.
            cv::Mat swapped(chroma.size(), chroma.type());
            cv::mixChannels(chroma, swapped, {0, 1, 1, 0});
            chroma = swapped;
        }
        EXPECT_EQ(difference(c.mainChroma, chroma), 0);
    }
}

TEST(Remap, FillsOnlyTheValidSpans) {
    // With nothing outside, the maps stay within the picture, and whatever is missing from the
    // result is due to the masks.
    Capture c(320, 240, 64, 48, PIXFMT_NV21, 0);
    for (int mask : {E::MainValidMask, E::AuxValidMask}) {
        c.maps.rectMaps[mask] = cv::Mat::zeros(48, 64, CV_8U);
        c.maps.rectMaps[mask](cv::Rect(7, 5, 41, 30)) = 255;
        c.maps.rectMaps[mask](cv::Rect(20, 12, 4, 6)) = 0;  // a hole counts as valid
    }
    const cv::Mat* maps = c.maps.rectMaps;
    // The outputs hold whatever the allocation left, while the expected images are zero outside
    // the valid part. The call therefore has to clear the rest as well.
    ASSERT_EQ(caliRemapPairB(&c.maps, &c.main.desc, &c.aux.desc, c.mainLuma, c.auxLuma, c.mainChroma), 0u);
    auto inside = [](const cv::Mat& m, cv::Rect part) {
        cv::Mat out = cv::Mat::zeros(m.size(), m.type());
        m(part).copyTo(out(part));
        return out;
    };
    // A chroma element is filled if any of its luma pixels is valid: columns 7 to 47 halve to 3 to
    // 23, which are 21, and rows 5 to 34 to 2 to 17, which are 16.
    const cv::Rect valid(7, 5, 41, 30), pairs(3, 2, 21, 16);
    EXPECT_EQ(
        difference(c.mainLuma, inside(sampled<uint8_t>(c.main.desc, 0, maps[E::MainMapX], maps[E::MainMapY]), valid)),
        0);
    EXPECT_EQ(difference(c.auxLuma, inside(sampled<uint8_t>(c.aux.desc, 0, maps[E::AuxMapX], maps[E::AuxMapY]), valid)),
              0);
    EXPECT_EQ(difference(c.mainChroma,
                         inside(sampled<cv::Vec2b>(c.main.desc, 1, maps[E::MainMapX], maps[E::MainMapY]), pairs)),
              0);
}

TEST(Remap, RefusesMapsThatReachTooFar) {
    Capture c(200, 100, 20, 20, PIXFMT_NV21, 0);
    auto remap = [&] {
        return caliRemapPairA(&c.maps, &c.main.desc, &c.aux.desc, c.mainLuma, c.auxLuma, c.mainChroma);
    };
    // A reference into the map itself, so each assignment changes what the next call reads. It
    // holds as long as the map is not reallocated.
    float& frame = c.maps.rectMaps[E::MainMapX].at<float>(3, 0);
    frame = -100;  // half the longer side
    EXPECT_EQ(remap(), 0u);
    // The limit applies to the fraction too: cut to a whole number, this would be -100 again and
    // pass.
    frame = -100.5f;
    EXPECT_EQ(remap(), 5u);
    // Each fault is undone before the next one is made, so that a status has a single cause.
    frame = 0;
    c.maps.mapsReady = false;
    EXPECT_EQ(remap(), 2u);
    c.maps.mapsReady = true;
    c.mainChroma.release();
    EXPECT_EQ(remap(), 2u);
}

TEST(ValidSpans, RunFromTheFirstToTheLastMark) {
    const uint8_t rows[4][5] = {{0, 5, 0, 7, 0}, {0, 0, 0, 0, 9}, {0, 0, 0, 0, 0}, {1, 0, 0, 0, 0}};
    // Spans are half open, and {-1, -1} stands for no mark. Row 0 has marks at 1 and 3, hence {1,
    // 4}, and the gap at 2 is filled below. Any nonzero value is a mark.
    const ValidSpan byRow[] = {{1, 4}, {4, 5}, {-1, -1}, {0, 1}}, byCol[] = {{3, 4}, {0, 1}, {-1, -1}, {0, 1}, {1, 2}};
    const uint8_t wantFilled[4][5] = {{0, 255, 255, 255, 0}, {0, 0, 0, 0, 255}, {}, {255}};
    // Five entries hold the larger of four rows and five columns.
    ValidSpan spans[5];
    uint8_t filled[4][5] = {};
    auto same = [&](const ValidSpan* want, int n) {
        for (int i = 0; i < n; ++i)
            EXPECT_TRUE(spans[i].first == want[i].first && spans[i].end == want[i].end) << i << ": " << spans[i].end;
    };
    caliRowValidSpan(nullptr, 8, rows[0], 5, 4, 5, spans);
    same(byRow, 4);
    caliRowValidSpanFill(nullptr, 8, rows[0], 5, 4, 5, spans, filled[0]);
    same(byRow, 4);
    EXPECT_EQ(std::memcmp(filled, wantFilled, sizeof filled), 0);
    caliColValidSpan(nullptr, 8, rows[0], 5, 4, 5, spans);
    same(byCol, 5);
}

TEST(GammaMatch, BringsTheMeansTogether) {
    cv::Mat main(300, 400, CV_8U);
    // Values stay below 180, so even the gain of 1.3 ends near 233 and no pixel is clipped at 255.
    cv::randu(main, 40, 180);
    for (const double gain : {0.5, 0.8, 0.97, 1.03, 1.3}) {
        SCOPED_TRACE(gain);
        cv::Mat aux = main * gain;
        const cv::Mat before = aux.clone();
        stereoGammaMatchA(&main, &aux);
        if (std::abs(gain - 1) < 0.05)
            EXPECT_EQ(difference(aux, before), 0);  // close enough
        else
            EXPECT_NEAR(cv::mean(aux)[0], cv::mean(main)[0], 0.05 * cv::mean(main)[0]);
    }
    // Only the valid part counts and changes.
    cv::Mat aux = main * 0.5;
    // A bright part outside the spans: it would spoil the mean if it were counted, and it must
    // still be 250 afterwards.
    aux.colRange(0, 100) = 250;
    std::vector<ValidSpan> mainSpans(300, ValidSpan{0, 400}), auxSpans(300, ValidSpan{100, 400});
    std::fill_n(auxSpans.begin(), 90, ValidSpan{-1, -1});  // here the second camera saw nothing
    aux.rowRange(0, 90) = 0;
    stereoGammaMatchB(&main, &aux, mainSpans.data(), auxSpans.data());
    const cv::Mat shown = aux.rowRange(90, 300);
    EXPECT_EQ(cv::countNonZero(aux.rowRange(0, 90)), 0);
    EXPECT_EQ(cv::countNonZero(shown.colRange(0, 100) != 250), 0);
    // The noise is even all over, so the mean of the whole main picture stands in for that of the
    // part compared.
    EXPECT_NEAR(cv::mean(shown.colRange(100, 400))[0], cv::mean(main)[0], 0.05 * cv::mean(main)[0]);
}

}  // namespace
