// Lenses bend the frames, and the map that comes back lies on what the frame shows, up to its rim.
#include <gtest/gtest.h>

#include <cmath>

#include "kestrix/depth_context.h"
#include "kestrix/optional/estimator_names.h"
#include "kestrix/remap_tables.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kScale = 4;  // frame pixels to one of the map

// Four levels more or less with each pixel, 0 to 100 pixels along one axis of the map.
double stripes(double at) { return 20 + 4 * std::abs(std::fmod(at + 1000, 100) - 50); }

TEST(KestrixLens, MapLiesOnThePicture) {
    struct Case {
        float k1;
        bool tables;
        int degree;
        double part = 1;  // of the map, around its middle, that has to be right
    };
    for (const Case& c : {Case{-0.2f, false, 0},
                          {-0.1f, true, 90},
                          {-0.05f, false, 270},
                          {0.03f, false, 0},
                          {0.1f, false, 90},
                          {0.15f, true, 0},
                          {0.25f, false, 0},
                          // Such a lens doesn't see the picture's corners: its calibration folds them inwards.
                          {-0.3f, false, 0, 0.7}}) {
        SCOPED_TRACE(testing::Message() << c.k1 << " at " << c.degree);
        KxCameraParams p = {};
        p.fxMain = p.fyMain = p.fxAux = p.fyAux = 0.725f * kWidth;
        p.cxMain = p.cxAux = kWidth / 2, p.cyMain = p.cyAux = kHeight / 2;
        p.k1Main = p.k1Aux = c.k1;
        p.translation[c.degree % 180 == 0 ? 0 : 1] = -10;
        KxDepthContext* ctx = kxDepthCreate(nullptr, kWidth, kHeight, kWidth, kHeight, 0, &p);
        ASSERT_TRUE(ctx);
        float percent[11];
        for (int i = 0; i <= 10; ++i) {
            const double r = i / 10.0 * std::hypot(kWidth, kHeight) / 2 / p.fxMain;
            percent[i] = float(100 * c.k1 * r * r);
        }
        if (c.tables) kxDepthSetDistortionCoef(ctx, percent, percent, 1);
        const float offsets[3] = {};
        ASSERT_EQ(kxDepthSetCaliData(ctx, 38, kWidth, kHeight, kWidth, kHeight, offsets, 1, 1), 0u);
        kxDepthSetImageDegree(ctx, c.degree);

        ctx->mainHomography = KxMatrix3::Identity();
        ctx->mainHomography(0, 2) = 2.5;  // as self-rectification leaves it
        kxBuildRectifyMaps(ctx->mainBaseX.data(), ctx->mainBaseY.data(), ctx->mainJobX.data(), ctx->mainJobY.data(),
                           ctx->rectifiedWidth, ctx->rectifiedHeight, ctx->jobWidth, ctx->jobHeight,
                           &ctx->mainHomography, ctx->quarterTurns, 1, 1, 1, 1);
        for (const bool down : {false, true}) {
            const std::vector<float>& seenAt = down ? ctx->mainJobY : ctx->mainJobX;
            for (size_t i = 0; i < seenAt.size(); ++i) ctx->carriedMap[i] = uint8_t(stripes(seenAt[i] / kScale) + 0.5);
            kxDepthPostProcess(ctx);
            const ImageDesc* map = kxDepthGetDisparityImage(ctx);
            double off = 0, most = 0;
            const int left = int(map->width * (1 - c.part) / 2), top = int(map->height * (1 - c.part) / 2);
            for (int y = top; y < map->height - top; ++y)
                for (int x = left; x < map->width - left; ++x) {
                    const double wrong = std::abs(map->plane[0][y * map->pitch[0] + x] - stripes(down ? y : x)) / 4;
                    off += wrong / (map->width * map->height);
                    most = std::max(most, wrong);
                }
            EXPECT_LT(off, 0.5) << "pixels of the map";
            EXPECT_LT(most, 3);
        }
        kxDepthDestroy(&ctx);
    }
}

}  // namespace
