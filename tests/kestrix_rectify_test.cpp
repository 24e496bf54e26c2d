// Self-rectification: features, the row model, the turn of both views and the search range.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <random>

#include "kestrix/epipolar_rectify/rectify_solve.h"
#include "kestrix/epipolar_rectify/self_rectify.h"
#include "kestrix/epipolar_rectify/surf.h"
#include "kestrix/optional/estimator_names.h"
#include "kestrix/remap_tables.h"

namespace {

// A cv::Mat takes these as rows first, so kHeight precedes kWidth wherever one is built below.
constexpr int kWidth = 480, kHeight = 270;

// Random blocks of 4 x 4 pixels; aux(x) = main(x + shift).
struct Pair {
    // Both views are stored row by row without padding, kWidth bytes to a row.
    std::vector<uint8_t> main, aux;
};
Pair noisePair(int shift, uint32_t seed = 5) {
    std::mt19937 random(seed);
    // Far more blocks than the picture shows: a row of the table is kWidth blocks long, while 480
    // pixels use 120. Reading at x + shift therefore finds fresh blocks beyond the right edge. The
    // shift must not be negative, or it could reach before the table.
    std::vector<uint8_t> blocks(size_t(kWidth) * kHeight);
    for (uint8_t& b : blocks) b = static_cast<uint8_t>(40 + random() % 160);
    auto at = [&](int x, int y) { return blocks[size_t(y / 4) * kWidth + x / 4]; };
    Pair pair;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            pair.main.push_back(at(x, y));
            pair.aux.push_back(at(x + shift, y));
        }
    return pair;
}

TEST(KestrixSelfRectification, FindsAnAlignedPairAlignedAndItsRange) {
    const Pair pair = noisePair(12);
    const std::vector<KxPointMatch> matches =
        kxMatchFeatures(pair.main.data(), kWidth, kHeight, pair.aux.data(), kWidth, kHeight);
    EXPECT_GT(matches.size(), 150u);
    for (const KxPointMatch& m : matches) {
        // What aux shows at x2 lies at x2 + 12 in main, so each match has to give exactly the
        // shift, on the same row.
        EXPECT_EQ(m.x1 - m.x2, 12);
        EXPECT_EQ(m.y1, m.y2);
    }

    KxDepthContext ctx;
    ctx.rectifiedWidth = kWidth, ctx.rectifiedHeight = kHeight;
    ASSERT_EQ(kxComputeRectification(&ctx, pair.main.data(), pair.aux.data()), 1);
    EXPECT_EQ(ctx.rectifyFlag, 0u);
    EXPECT_TRUE(ctx.mainHomography.isIdentity() && ctx.auxHomography.isIdentity());
    // The true shift of 12 lies inside, with 20 to spare below and 19 above.
    EXPECT_EQ(ctx.disparityMin, -8);
    EXPECT_EQ(ctx.disparityMax, 31);
}

TEST(KestrixSelfRectification, WithoutFeaturesOnlyModeOneGoesOn) {
    const std::vector<uint8_t> flat(size_t(kWidth) * kHeight, 90);
    for (const uint32_t mode : {0u, 1u}) {
        KxDepthContext ctx;
        ctx.mode = mode;
        ctx.rectifiedWidth = kWidth, ctx.rectifiedHeight = kHeight;
        // Flat views give no matches. Mode 0 reports failure with 0, while mode 1 returns 1 and
        // goes on with unturned views and the fixed range of -60 to 20.
        ASSERT_EQ(kxComputeRectification(&ctx, flat.data(), flat.data()), int(mode));
        EXPECT_EQ(ctx.rectifyFlag, 1u);
        if (mode == 1) {
            EXPECT_TRUE(ctx.mainHomography.isIdentity());
            EXPECT_EQ(ctx.disparityMin, -60);
            EXPECT_EQ(ctx.disparityMax - ctx.disparityMin, 80);
        }
    }
}

// 60 points that a second camera sees, turned about all three axes.
std::vector<KxPointMatch> turnedMatches(const Vec3& turn) {
    const double f = kWidth + kHeight;
    const Mat3 rotation = rodrigues(turn);
    std::mt19937 random(3);
    auto between = [&](double a, double b) { return std::uniform_real_distribution<double>(a, b)(random); };
    std::vector<KxPointMatch> matches;
    while (matches.size() < 60) {
        // Chosen so that the points stay in the first view: 0.3 * 750 is 225 pixels to each side
        // of column 240, and 0.17 * 750 is 127.5 above and below row 135.
        const Vec3 p(between(-0.3, 0.3), between(-0.17, 0.17), 1);
        const double depth = between(500, 3000);
        // The second camera stands 40 units to the side. Without the turn this shifts a point by
        // 750 * 40 / depth, from 60 pixels at 500 down to 10 at 3000, and leaves its row alone.
        const Vec3 q = rotation * (p * depth - Vec3(40, 0, 0));
        auto pixel = [&](double v, int size) { return static_cast<float>(f * v + size * 0.5); };
        matches.push_back(
            {pixel(p[0], kWidth), pixel(p[1], kHeight), pixel(q[0] / q[2], kWidth), pixel(q[1] / q[2], kHeight), 0});
    }
    return matches;
}

TEST(KestrixSelfRectification, TurnsAViewBackUntilTheRowsAgree) {
    const std::vector<KxPointMatch> matches = turnedMatches({0.01, 0.01, 0.02});
    KxRectifyWork work;
    float score = 100000;
    ASSERT_EQ(kxEstimateRectifyRotation(&work, matches.data(), 60, kWidth, kHeight, &score), 2);
    // The residual before solving shows that the rows really disagreed, so the low score
    // afterwards is the solver's work.
    EXPECT_GT(work.initialResidual, 3);
    EXPECT_LT(score, 0.5f);
    KxMatrix3 main, aux;
    ASSERT_TRUE(kxBuildRectifyMatrices(&work, &main, &aux));
    for (const KxPointMatch& m : matches) {
        // The mapping changes its arguments in place, so the match is copied first. Only the rows
        // are compared, because the columns differ by the depth.
        double x1 = m.x1, y1 = m.y1, x2 = m.x2, y2 = m.y2;
        caliMapPointH(main, x1, y1);
        caliMapPointH(aux, x2, y2);
        EXPECT_NEAR(y1, y2, 0.7);
    }
    // The turn must keep the middle of the main view where it is, or the picture would drift out
    // of the frame.
    double x = kWidth * 0.5, y = kHeight * 0.5;
    caliMapPointH(main, x, y);
    EXPECT_NEAR(x, kWidth * 0.5, 0.01);
    EXPECT_NEAR(y, kHeight * 0.5, 0.01);
    // Six of the same matches are too few for a solution, and the answer is 0.
    EXPECT_EQ(kxEstimateRectifyRotation(&work, matches.data(), 6, kWidth, kHeight, &score), 0);
}

// Blocks at two distances, seen by a second camera that is turned.
Pair turnedPair(const Vec3& turn, uint32_t seed) {
    const double f = 350;
    const Pair level = noisePair(0, seed);
    const cv::Mat blocks(kHeight, kWidth, CV_8U, const_cast<uint8_t*>(level.main.data()));
    // The transpose of a rotation is its inverse. The tables need for each pixel of the turned
    // view the place in the main one it comes from, so rays are turned back.
    const Mat3 back = rodrigues(turn).transpose();
    cv::Mat x(blocks.size(), CV_32F), y(blocks.size(), CV_32F), main, aux;
    for (int v = 0; v < kHeight; ++v)
        for (int u = 0; u < kWidth; ++u) {
            const Vec3 ray = back * Vec3((u - kWidth / 2) / f, (v - kHeight / 2) / f, 1);
            // The near distance is tried first and shifts by 350 * 40 / 1500, about 9.3 pixels. If
            // that lands in the right half it is kept, otherwise the far distance overwrites it
            // with a shift of 3.5.
            for (const double depth : {1500, 4000}) {
                x.at<float>(v, u) = float(f * (ray[0] / ray[2] + 40 / depth) + kWidth / 2);
                y.at<float>(v, u) = float(f * ray[1] / ray[2] + kHeight / 2);
                if (x.at<float>(v, u) > kWidth / 2) break;  // the near half
            }
        }
    cv::GaussianBlur(blocks, main, {3, 3}, 0);
    cv::remap(main, aux, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    // Copies the pixels out of the matrices, which are gone when the function returns.
    return {{main.datastart, main.dataend}, {aux.datastart, aux.dataend}};
}

// By the solver's own measure some solutions are poor. The views stay as they are until there is a sure one.
TEST(KestrixSelfRectification, APoorSolutionGivesWayToTheBestOneSoFar) {
    const Pair poor = turnedPair({-0.03, 0, -0.03}, 9), sure = turnedPair({0.01, 0, 0.02}, 9);
    // One context serves all three measurements, because the best solution so far is kept in it. A
    // new one for each pair would make the last check fail.
    KxDepthContext ctx;
    ctx.rectifiedWidth = kWidth, ctx.rectifiedHeight = kHeight;
    auto measure = [&](const Pair& pair) {
        EXPECT_EQ(kxComputeRectification(&ctx, pair.main.data(), pair.aux.data()), 1);
        return ctx.auxHomography;
    };
    EXPECT_TRUE(measure(poor).isIdentity());
    // Without a sure solution the range is 20 to each side of zero.
    EXPECT_EQ(ctx.disparityMin, -20);
    EXPECT_EQ(ctx.disparityMax, 20);
    const KxMatrix3 best = measure(sure);
    EXPECT_FALSE(best.isIdentity());
    // The same poor pair that gave the identity before now leaves the homography of the sure pair
    // in place.
    EXPECT_EQ(measure(poor), best);
}

// Cameras above each other, as in a film taken upright.
TEST(KestrixSelfRectification, FindsNoScaleInUprightViewsThatHaveNone) {
    auto upright = [](const std::vector<uint8_t>& view) -> cv::Mat {
        // Transposing makes rows into columns, so the shift between the views runs up and down.
        // The declared return type has the result worked out into a matrix of its own.
        return cv::Mat(kHeight, kWidth, CV_8U, const_cast<uint8_t*>(view.data())).t();
    };
    for (const uint32_t seed : {12, 14, 29}) {
        const Pair level = turnedPair({0.0015, 0, 0}, seed);
        const cv::Mat main = upright(level.main), aux = upright(level.aux);
        KxDepthContext ctx;
        ctx.quarterTurns = 1;
        // Width and height change places with the transposed views.
        ctx.rectifiedWidth = kHeight, ctx.rectifiedHeight = kWidth;
        ASSERT_EQ(kxComputeRectification(&ctx, main.data, aux.data), 1);
        EXPECT_EQ(ctx.auxScale, 1) << seed;
    }
}

TEST(KestrixSelfRectification, RowModelLeavesOutWhatIsOnAnotherRow) {
    std::vector<cv::Point2d> main, aux;
    std::mt19937 random(1);
    for (int i = 0; i < 90; ++i) {
        const double x = random() % kWidth, y = random() % kHeight;
        main.emplace_back(x, y);
        // Inliers follow the row model 0.01 x + 0.98 y + 3. Each third point is 5 to 92 rows off.
        // The random shift in x stands for depth and must not count against a point.
        aux.emplace_back(x - random() % 40, 0.01 * x + 0.98 * y + 3 + (i % 3 == 0 ? 5 + i : 0));
    }
    const std::vector<uint8_t> inlier = FMatrix_RANSAC_3_Point(main, aux);
    for (int i = 0; i < 90; ++i) EXPECT_EQ(inlier[i], i % 3 != 0) << i;
}

TEST(KestrixSelfRectification, RangeNeverHoldsMoreThanTheMatcherTakes) {
    std::vector<KxPointMatch> matches;
    // One match for each disparity from -30 to 70, a spread of 100. It has to be cut to 63 between
    // the ends, which is 64 disparities.
    for (int d = -30; d <= 70; ++d) matches.push_back({float(200 + d), 50, 200, 50, 0});
    int low = 0, high = 0;
    kxDisparityRangeFromMatches(matches.data(), 101, kWidth, &low, &high);
    EXPECT_EQ(high - low, 63);
    // Too few to judge by.
    low = 3, high = 9;
    kxDisparityRangeFromMatches(matches.data(), 2, kWidth, &low, &high);
    EXPECT_EQ(low, 3);
    // Two matches leave low as it was, but high still comes back one lower than it went in.
    EXPECT_EQ(high, 8);
}

// Base tables that give each pixel's own position.
struct Tables {
    std::vector<float> x, y;
    // Copying x into y only gives it the same size. This relies on x being declared first, since
    // members are set up in the order of their declaration.
    explicit Tables(int width, int height) : x(size_t(width) * height), y(x) {
        for (size_t i = 0; i < x.size(); ++i) x[i] = float(i % width), y[i] = float(i / width);
    }
};

TEST(KestrixRemapTables, FollowTheHomographyBackToTheFrame) {
    const int width = 64, height = 40;
    const Tables base(width, height);
    Tables job(width, height);
    KxMatrix3 moved = KxMatrix3::Identity(), tilted = moved, turned = moved;
    // A plain shift with half a pixel in it, which also tests positions between pixels. The tilted
    // matrix adds a perspective term and a slight slant.
    moved(0, 2) = 3, moved(1, 2) = -2.5;
    tilted(2, 0) = 1e-4, tilted(0, 1) = 0.02;
    turned(0, 2) = 4;
    struct Case {
        KxMatrix3 H;
        int orientation;
    };
    for (const Case& c : {Case{moved, 0}, Case{tilted, 0}, Case{turned, 1}}) {
        // The function takes a pointer to a matrix it may change, so it gets a copy of the
        // constant one.
        KxMatrix3 H = c.H;
        kxBuildRectifyMaps(base.x.data(), base.y.data(), job.x.data(), job.y.data(), width, height, width, height, &H,
                           c.orientation, 1, 1, 1, 1);
        for (int y = 8; y < height - 8; ++y)
            for (int x = 8; x < width - 8; ++x) {
                // The tables say where in the frame an output pixel is read, which is the way back
                // through the homography. For the plain shift, pixel (20, 20) is read at (17,
                // 22.5), and the matrix takes that to (20, 20) again.
                double bx = job.x[y * width + x], by = job.y[y * width + x];
                caliMapPointH(H, bx, by);
                ASSERT_NEAR(bx, x, 0.02);
                ASSERT_NEAR(by, y, 0.02);
            }
        if (c.orientation != 1) continue;
        EXPECT_NEAR(job.y[20 * width + 20], 16, 0.01);  // the homography's x is the image's y
    }
}

}  // namespace
