// What no exported call turns on: render types 1 and 2, spot masks, grain.
#include <gtest/gtest.h>

#include "render/optional/grain.h"
#include "render/optional/spots.h"
#include "render/optional/step_names.h"
#include "render/optional/type12_chains.h"
#include "render/optional/update_io.h"
#include "render/render.h"
#include "still/refocus_engine.h"
#include "support/scene.h"

namespace {

// Reads the first row alone and takes its elements as single bytes.
std::vector<int> list(const cv::Mat& row) { return std::vector<int>(row.ptr(), row.ptr() + row.cols); }

TEST(Grain, TilesWithoutSeams) {
    cv::Mat in(6, 6, CV_8U, cv::Scalar(128)), out(6, 6, CV_8U);
    in.at<uint8_t>(5, 0) = 228;
    bokehGrainResample(nullptr, in, out);
    // An output pixel takes 605/512 of its own input and -93/512 of the one before it, along both
    // axes. The excess of 100 gives 128 + 139.6 in row 5, cut to 255, and 128 - 21.5 = 106 to its
    // right. Row 0 follows row 5 as if the tile were repeated; a filter that stopped at the border
    // would leave it at 128.
    EXPECT_EQ(list(out.row(0)), (std::vector<int>{106, 131, 128, 128, 128, 128}));
    EXPECT_EQ(list(out.row(5)), (std::vector<int>{255, 106, 128, 128, 128, 128}));
    EXPECT_EQ(cv::countNonZero(out.rowRange(1, 5) != 128), 0);

    cv::Mat small(3, 3, CV_8U, cv::Scalar(128));
    small.at<uint8_t>(1, 1) = 228;
    // The bright pixel spreads over columns 1 to 4 and dips below 128 on its far side, while
    // columns 0 and 5 stay as they were in the tile.
    bokehGrainUpsample2x(nullptr, small, out);
    EXPECT_EQ(list(out.row(1)), (std::vector<int>{128, 174, 208, 149, 115, 128}));
    EXPECT_EQ(list(out.row(2)), (std::vector<int>{128, 208, 255, 165, 106, 128}));
}

// Runs the grain step on a flat picture and hands back what it added. gtest builds the fixture
// anew for each test, so changed settings can't reach the next one. The maps have half the width
// and height of grey: one column of levels answers for two of the picture.
class GrainStep : public testing::Test {
protected:
    // The result less the picture it was added to.
    cv::Mat change(const cv::Mat& source) {
        cv::Mat image(source.size(), CV_8U, cv::Scalar(100)), difference;
        bokehGaussianStep(nullptr, settings, source, image, levels, edges, 10);
        // Floats keep the negative half of the grain; a difference in bytes would end at 0.
        image.convertTo(difference, CV_32F, 1, -100);
        return difference;
    }
    RenderSettings settings;
    cv::Mat levels = cv::Mat::zeros(100, 150, CV_8U), edges = cv::Mat::zeros(100, 150, CV_8U);
    cv::Mat grey{200, 300, CV_8U, cv::Scalar(90)};
};

TEST_F(GrainStep, DrawsGrainOfTheWantedStrength) {
    EXPECT_EQ(cv::norm(change(grey)), 0);  // off as shipped
    settings.grainMode = 2;
    settings.layoutMode = 1;
    const cv::Mat grain = change(grey);
    cv::Scalar mean, deviation;
    cv::meanStdDev(grain, mean, deviation);
    EXPECT_NEAR(mean[0], -0.5, 0.1);  // resampled values are rounded down
    // For independent noise, weights a and b along each of two axes multiply the deviation by a *
    // a + b * b. That is 1.43 here, which takes 3 to about 4.29.
    EXPECT_NEAR(deviation[0], 3.0 * (605.0 * 605 + 93.0 * 93) / (512.0 * 512), 0.3);  // the resampler sharpens
    // The same settings must draw the same grain again.
    EXPECT_EQ(cv::norm(grain, change(grey)), 0);

    settings.grainEverywhere = false;
    // Columns 0 to 49 of the half-size map cover columns 0 to 99 of the picture, so the checks
    // divide at 100.
    levels.colRange(0, 50).setTo(2);  // only where the picture is blurred
    EXPECT_GT(cv::norm(change(grey).colRange(0, 100)), 0);
    EXPECT_EQ(cv::norm(change(grey).colRange(100, 300)), 0);

    // On again, so that the zeros below come from the pair under test and not from the map.
    settings.grainEverywhere = true;
    const struct {
        float sigma, sparsity;
    } silent[] = {{0, 0}, {20.5f, 0}, {3, 1}, {3, -0.1f}, {NAN, 0}, {0.1f, 0}, {0.01f, 0}, {3, 0.99999f}};
    for (const auto& s : silent) {
        settings.grainSigma = s.sigma;
        settings.grainSparsity = s.sparsity;
        EXPECT_EQ(cv::norm(change(grey)), 0) << s.sigma << ", " << s.sparsity;
    }
}

TEST_F(GrainStep, TakesOverFaintDetail) {
    settings.grainMode = 1;
    levels.setTo(2);
    grey.at<uint8_t>(50, 50) = 93;    // 3 above its surroundings, as much as the limit
    grey.at<uint8_t>(50, 100) = 110;  // more
    const cv::Mat detail = change(grey);
    EXPECT_EQ(detail.at<float>(50, 50), 3);
    // A difference of 20 is dropped whole, not cut down to 3.
    EXPECT_EQ(detail.at<float>(50, 100), 0);
}

TEST(Spots, AreSmallAndCompact) {
    cv::Mat highlight = cv::Mat::zeros(300, 400, CV_8U), spots(300, 400, CV_8U);
    highlight(cv::Rect(10, 10, 3, 3)).setTo(9);            // a spot
    highlight(cv::Rect(50, 10, 20, 1)).setTo(9);           // too long
    highlight(cv::Rect(100, 10, 30, 20)).setTo(9);         // too large
    bokehMorphType12(nullptr, highlight, spots, 0.0015f);  // 180 pixels
    // 128 marks rejected pixels. The strip fails although its 20 pixels are far below 180, so
    // length counts as well as area.
    EXPECT_EQ(cv::countNonZero(spots == 128), 20 + 600);
    EXPECT_EQ(spots.at<uint8_t>(11, 11), 0);

    // Spots that are bright in the picture too keep their highlight, nothing else does.
    cv::Mat luma = cv::Mat::zeros(300, 400, CV_8U);
    highlight.setTo(0);
    for (const int x : {20, 60}) highlight(cv::Rect(x, 100, 10, 10)).setTo(9);
    highlight(cv::Rect(100, 100, 3, 3)).setTo(9);  // too small
    luma(cv::Rect(20, 100, 10, 10)).setTo(255);
    luma(cv::Rect(100, 100, 3, 3)).setTo(255);
    // The highlight map is changed in place. Of the two equal blobs, the one over bright luma
    // survives, which leaves 10 x 10 = 100 pixels.
    bokehMorphChain(nullptr, highlight, luma, 0, {200, 0.0015f, 5, 3, 0.35f, 20});
    EXPECT_EQ(cv::countNonZero(highlight), 100);
    EXPECT_EQ(highlight.at<uint8_t>(105, 25), 9);
}

TEST(RenderTypes, SplitTheApertureIntoTwoPasses) {
    const struct {
        int radius, luma[2], chroma[2];
    } cases[] = {{3, {3, 3}, {3, 3}},    {6, {5, 3}, {3, 3}},      {10, {7, 7}, {3, 3}},
                 {20, {13, 13}, {7, 7}}, {45, {29, 29}, {15, 15}}, {70, {45, 43}, {23, 21}}};
    for (const auto& c : cases) {
        const TwoPassSizes s = bokehTwoPassSizes(c.radius);
        for (int i = 0; i < 2; ++i) EXPECT_TRUE(s.luma[i] == c.luma[i] && s.chroma[i] == c.chroma[i]) << c.radius;
    }
}

TEST(RenderTypes, DrawLightsAsDiscs) {
    // A light of 5 x 5 pixels in a dark background, beside a subject in focus.
    cv::Mat picture(600, 800, CV_8UC3, cv::Scalar::all(20));
    picture.colRange(0, 300).setTo(cv::Scalar::all(120));
    picture(cv::Rect(600, 300, 5, 5)).setTo(cv::Scalar::all(255));
    // 16 bytes of header, then a depth byte for each of 400 x 300 pixels. That is half the
    // picture's size, so the 150 columns set to 60 lie under the 300 columns of the subject.
    std::vector<uint8_t> blob(16 + 400 * 300, 200);
    const uint32_t header[] = {400, 300, 400, 0};
    memcpy(blob.data(), header, sizeof header);
    for (int y = 0; y < 300; ++y) std::fill_n(blob.begin() + 16 + y * 400, 150, uint8_t(60));

    const scene::Image src = scene::fromBgr(picture, PIXFMT_NV21);
    scene::Image dst(PIXFMT_NV21, 800, 600);
    const RenderParam param = {100, 300, 64};
    auto luma = [&](int x, int y) { return int(dst.desc.plane[0][y * dst.desc.pitch[0] + x]); };
    for (const int type : {1, 2})
        for (const int morph : {0, 1}) {
            std::unique_ptr<RefocusEngine> engine;
            ASSERT_EQ(bkimEngineCreate(&engine, QVX_RENDER_ONLY), 0u);
            engine->blurLook.highlightGain = 255;
            engine->renderSettings.renderType = type;
            engine->renderSettings.morphSwitch = morph;
            engine->renderSettings.morphTuning.spotSize = 0.01f;
            engine->renderSettings.morphTuning.minArea = 1;
            ASSERT_EQ(bokehRender(engine.get(), blob.data(), int(blob.size()), &src.desc, &param, &dst.desc), 0u);
            EXPECT_EQ(luma(100, 300), 120);
            EXPECT_NEAR(luma(500, 100), 20, 1);
            EXPECT_GT(luma(602, 302), 90) << type << morph;  // as wide as the aperture, and as bright all over
            // The light ends at column 604. 25 columns from its middle the disc must still be lit;
            // 60 columns away the background must be back.
            EXPECT_GT(luma(602 + 25, 302), 90) << type << morph;
            EXPECT_LT(luma(602 + 60, 302), 30) << type << morph;

            // With this effect the call returns an error, yet dst must hold the light at its sharp
            // 255.
            bkimEngineSetEffectMode(engine.get(), QVX_EFFECT_PORTRAIT);
            EXPECT_EQ(bokehRender(engine.get(), blob.data(), int(blob.size()), &src.desc, &param, &dst.desc),
                      QVX_UNSUPPORTED);
            EXPECT_EQ(luma(602, 302), 255);
        }
}

TEST(UpdateIO, RendersTheSamePhotographFromOtherMemory) {
    cv::Mat picture(300, 400, CV_8UC3), map(75, 100, CV_8U, cv::Scalar(200));
    cv::randu(picture, 0, 255);
    map.colRange(0, 50) = 60;
    const scene::Image nv21 = scene::fromBgr(picture, PIXFMT_NV21), nv12 = scene::fromBgr(picture, PIXFMT_NV12);
    auto setUp = [&](BokehRenderer& r, const scene::Image& src, scene::Image& dst) {
        ASSERT_EQ(bokehSetIO(&r, &src.desc, &dst.desc), 0u);
        bokehInit(&r, map, 60, 200);
        bokehDepthStretch(&r, map);
    };
    auto render = [](BokehRenderer& r, scene::Image& dst) {
        bokehRenderDefault(r, 112, 20);
        bokehWriteOutput(&r, &dst.desc);
    };
    scene::Image expected(PIXFMT_NV21, 400, 300), first(PIXFMT_NV12, 400, 300), second(PIXFMT_NV21, 400, 300);
    BokehRenderer fresh, kept;
    setUp(fresh, nv12, expected);
    setUp(kept, nv21, first);
    render(fresh, expected);
    render(kept, first);
    // kept has already rendered from NV21 into NV12 and now gets both formats swapped, without a
    // second bokehInit. Anything left from the first run or tied to its layout would show against
    // fresh, which saw the final formats alone.
    EXPECT_EQ(bokehUpdateIO(&kept, &nv12.desc, &second.desc), 0u);
    render(kept, second);
    EXPECT_EQ(cv::norm(lumaOf(second.desc), lumaOf(expected.desc), cv::NORM_INF), 0);
    EXPECT_EQ(cv::norm(chromaOf(second.desc), chromaOf(expected.desc), cv::NORM_INF), 0);

    scene::Image small(PIXFMT_NV21, 200, 300);
    EXPECT_EQ(bokehUpdateIO(&kept, &small.desc, &small.desc), 2u);
    // A refused update must leave the old destination in place.
    EXPECT_EQ(kept.dst.plane[0], second.desc.plane[0]);
}

}  // namespace
