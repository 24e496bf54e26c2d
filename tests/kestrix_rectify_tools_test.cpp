// What the estimator offers to callers that link it: fixed rectifications, the general fundamental matrix, points of
// every size, the matrix records and image helpers.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <numeric>
#include <random>

#include "kestrix/optional/axis_rotation.h"
#include "kestrix/optional/estimator_extras.h"
#include "kestrix/optional/fast_hessian.h"
#include "kestrix/optional/fundamental_ransac.h"
#include "kestrix/optional/linear_algebra.h"
#include "kestrix/optional/rectified_views.h"
#include "kestrix/optional/rectify_config.h"

namespace {

// Checks helpers of the estimator against results found by hand or by a second route: slopes
// against differences, mapped rows against each other, an integral image against a plain sum. Each
// test builds its own input, and several preset an output so that a call which fails to write it
// shows. The settings file is the one thing kept outside memory: its name holds the process
// number, so test processes side by side don't meet, and it goes when its owner leaves scope, even
// after a failed ASSERT.
struct TempFile {
    std::string path = testing::TempDir() + "kestrix_" + std::to_string(getpid()) + ".txt";
    ~TempFile() { std::remove(path.c_str()); }
};

TEST(KestrixAxisRotation, TurnsAndSlopes) {
    const double angle = 0.3, step = 1e-6;
    // The quarter turns fix the sense of each axis: x takes y to z and z takes x to y, but y takes
    // x to +z, the reverse of the right-handed rule.
    const struct {
        char axis;
        Vec3 from, to;  // a quarter turn
    } kCases[] = {{'x', {0, 1, 0}, {0, 0, 1}}, {'y', {1, 0, 0}, {0, 0, 1}}, {'z', {1, 0, 0}, {0, 1, 0}}};
    for (const auto& c : kCases) {
        KxMatrix3 R, before, after, slope;
        EXPECT_EQ(kxAxisRotation(c.axis, false, &R, std::acos(0.0)), 0);
        EXPECT_TRUE((R * c.from).isApprox(c.to)) << c.axis;
        kxAxisRotation(c.axis, false, &before, angle - step);
        kxAxisRotation(c.axis, false, &after, angle + step);
        EXPECT_EQ(kxAxisRotation(c.axis, true, &slope, angle), 0);
        // A central difference: its own error is about 1e-13 here and rounding adds about 1e-10,
        // so 1e-6 leaves room, while a wrong sign or a 1 left on the axis would show.
        EXPECT_TRUE(slope.isApprox((after - before) / (2 * step), 1e-6)) << c.axis;
    }
    KxMatrix3 R = KxMatrix3::Identity();
    EXPECT_EQ(kxAxisRotation('w', false, &R, angle), 2);
    EXPECT_TRUE(R.isZero());
}

TEST(KestrixRectifyConfig, ComesBackAndScalesWithTheWorkSize) {
    const TempFile file;
    KxDepthContext from, to;
    from.workWidth = 800, from.workHeight = 600;
    from.mainHomography = KxMatrix3::Identity();
    from.auxHomography = 0.001 * KxMatrix3::Identity();  // any scale will do
    from.mainHomography(0, 2) = 6;
    from.mainHomography(2, 0) = 1e-4;
    from.disparityMin = 40, from.disparityMax = -10;
    ASSERT_EQ(kxWriteRectifyConfig(file.path.c_str(), &from), 1);

    to.workWidth = 800, to.workHeight = 600;
    ASSERT_EQ(kxReadRectifyConfig(file.path.c_str(), &to), 1);
    EXPECT_TRUE(to.mainHomography.isApprox(from.mainHomography));
    EXPECT_EQ(to.disparityMin, -10);
    EXPECT_EQ(to.disparityMax, 40);

    // The factor is the recorded size over the work size, 800 / 400 = 2. Pixel offsets and
    // disparities grow by it (6 to 12, 40 to 80); the perspective term, which gets multiplied by a
    // pixel position, shrinks by it (1e-4 to 5e-5).
    to.workWidth = 400, to.workHeight = 300;
    ASSERT_EQ(kxReadRectifyConfig(file.path.c_str(), &to), 1);
    EXPECT_DOUBLE_EQ(to.mainHomography(0, 2), 12);
    EXPECT_DOUBLE_EQ(to.mainHomography(2, 0), 5e-5);
    EXPECT_EQ(to.disparityMax, 80);

    // Another shape, a larger work size, damaged files and none at all leave everything as it is.
    for (const auto& [width, height] : {std::pair{400, 400}, {1600, 1200}}) {
        to.workWidth = width, to.workHeight = height;
        EXPECT_EQ(kxReadRectifyConfig(file.path.c_str(), &to), 0);
    }
    const std::string good = "1 0 0 0 1 0 0 0 1\n";
    for (const std::string& damaged :
         {std::string("1 0 0 0 1"), good + "1 0 0 0 nan 0 0 0 1\n-20 20", good + "0 0 0 0 0 0 0 0 0\n-20 20",
          "1 0 0 0 1 0 0 0 inf\n" + good + "-20 20", good + good + "-20 2000000000"}) {
        // The loop above left the context at 1600 x 1200, the size written here, so a refusal
        // comes from the damage and not from the size. The temporary stream closes at the end of
        // the statement, which gets the text into the file before it is read.
        std::ofstream(file.path) << "1600 1200\n" << damaged;
        EXPECT_EQ(kxReadRectifyConfig(file.path.c_str(), &to), 0) << damaged;
    }
    EXPECT_EQ(kxReadRectifyConfig("/no/such/file", &to), 0);
    EXPECT_EQ(to.disparityMax, 80);
}

TEST(KestrixRectifyConfig, CalibratedCamerasEndUpSideBySide) {
    KxCameraParams p = {};
    p.fxMain = p.fyMain = 700, p.cxMain = 320, p.cyMain = 240;
    p.fxAux = p.fyAux = 650, p.cxAux = 310, p.cyAux = 250;
    const float turn[] = {0.02f, -0.03f, 0.05f}, move[] = {12, 2, -1};
    std::copy_n(turn, 3, p.rotation);
    std::copy_n(move, 3, p.translation);
    KxMatrix3 mainH, auxH, turned;
    ASSERT_EQ(kxRotationSetup(&mainH, &auxH, &p, 640, 480, 700, 700), 0);
    kxRodriguesToMatrix(turn, &turned);
    for (const Vec3& point : {Vec3(100, 50, 900), Vec3(-200, 120, 1500), Vec3(0, -100, 700)}) {
        // The second camera sits at `move` in the main one's frame, turned.
        const Vec3 other = turned.transpose() * (point - Vec3(move[0], move[1], move[2]));
        double x1 = 700 * point[0] / point[2] + 320, y1 = 700 * point[1] / point[2] + 240;
        double x2 = 650 * other[0] / other[2] + 310, y2 = 650 * other[1] / other[2] + 250;
        // Both calls replace the coordinates by the mapped ones. Just the rows are compared, since
        // the difference in x depends on the distance of the point.
        caliMapPointH(mainH, x1, y1);
        caliMapPointH(auxH, x2, y2);
        EXPECT_NEAR(y1, y2, 0.01);
    }
    kxRotationSetup(&mainH, &auxH, nullptr, 640, 480, 700, 700);
    EXPECT_TRUE(mainH.isIdentity());
}

TEST(KestrixFundamentalMatrix, FollowsTheMatchesThatBelongToOnePairOfCameras) {
    const Mat3 turn = rodrigues({0.1, -0.2, 0.05});
    std::mt19937 random(4);
    auto between = [&](double a, double b) { return std::uniform_real_distribution<double>(a, b)(random); };
    std::vector<cv::Point2d> m0, m1;
    for (int i = 0; i < 100; ++i) {
        const Vec3 p(between(-2, 2), between(-2, 2), between(4, 9)), q = turn * p + Vec3(1, 0.3, 0.2);
        m0.emplace_back(300 * p[0] / p[2], 300 * p[1] / p[2]);
        m1.emplace_back(300 * q[0] / q[2], 300 * q[1] / q[2]);
        if (i % 5 == 0) m1.back().x += 60, m1.back().y -= 45;
    }
    KxMatrix3 F = KxMatrix3::Zero();
    const std::vector<uint8_t> inlier = FMatrix_RANSAC(m0, m1, &F, 1, 0.99);
    int right = 0, wrong = 0;
    for (int i = 0; i < 100; ++i) (i % 5 ? right : wrong) += inlier[i];
    EXPECT_EQ(right, 80);
    // A match shifted along its own epipolar line still fits the geometry, so a few of the 20
    // strays may pass as inliers.
    EXPECT_LE(wrong, 4);
    // The determinant grows with the cube of the matrix's scale, so dividing by the cube of the
    // norm tests for rank two at any scale. A matrix left at zero gives NaN and fails.
    EXPECT_NEAR(F.determinant() / std::pow(F.norm(), 3), 0, 1e-9);
}

TEST(KestrixFastHessian, FindsSpotsWhereTheyAre) {
    const int width = 200, height = 160, spots[][2] = {{60, 60}, {120, 90}};
    std::vector<uint8_t> image(width * height, 60), copy;
    for (int i = 0; i < width * height; ++i)
        for (const auto& [x, y] : spots)
            if (std::hypot(i % width - x, i / width - y) < 4) image[i] = 200;
    std::vector<uint32_t> sums;
    KxFastHessian detector = {{}, 2, 1, 100000, {}};
    ASSERT_EQ(kxIntegralImageFromBuffer(image.data(), width, height, &sums, &detector.integral), 0);
    EXPECT_EQ(sums.back(), std::accumulate(image.begin(), image.end(), 0u));
    auto expectSpots = [&](const std::vector<KxInterestPoint>& points) {
        ASSERT_FALSE(points.empty());
        for (const auto& [x, y] : spots)
            EXPECT_TRUE(std::any_of(points.begin(), points.end(), [&, x = x, y = y](const KxInterestPoint& p) {
                return std::hypot(p.x - x, p.y - y) < 2 && p.laplacian == 0;
            }));
    };
    expectSpots(kxFastHessianGetIpoints(&detector, 500));
    EXPECT_EQ(detector.layers.size(), 5u);
    for (const int step : {1, 2}) {
        detector.initialStep = step;
        expectSpots(kxFastHessianGetIpointsTh(&detector, 500));
    }
    EXPECT_EQ(kxFastHessianGetIpointsTh(&detector, 2).size(), 1u);
    // The root is rounded down; the largest 32-bit value gives 65535, as the square of 65536 is
    // one more than it.
    for (const auto& [x, root] : {std::pair{0u, 0u}, {15u, 3u}, {16u, 4u}, {4294967295u, 65535u}})
        EXPECT_EQ(kxIntegerSqrt(x), root);
    EXPECT_EQ(kxIntegralImageGray(nullptr, &sums, &detector.integral), 2);
}

TEST(KestrixMatrices, CountMultiplyAndGuard) {
    KxMat *a = KESTRIX_qvxCreateMat(nullptr, 2, 3), *b = KESTRIX_qvxCreateMat(nullptr, 3, 2),
          *c = KESTRIX_qvxCreateMat(nullptr, 2, 2);
    // a holds 1 2 3 over 4 5 6, so a times its transpose is 14 32 over 32 77. Swapping the rows
    // puts 77 at the top right, and adding c to itself in place makes it 154.
    for (uint32_t i = 0; i < 6; ++i) KESTRIX_qvxmSet(a, i / 3, i % 3, i + 1);
    KESTRIX_qvxGetTranspose(a, b);
    KESTRIX_qvxMatMul(a, b, c);
    EXPECT_EQ(KESTRIX_qvxmGet(c, 0, 0), 14);
    EXPECT_EQ(KESTRIX_qvxmGet(c, 1, 0), 32);
    KESTRIX_qvxSwapRows(c, 0, 1);
    KESTRIX_qvxMatAdd(c, c, c);
    EXPECT_EQ(KESTRIX_qvxmGet(c, 0, 1), 154);
    // The failing call runs in a child process, so the matrices stay usable here. The pattern is
    // the text of the failed condition: renaming a variable in it breaks the test.
    EXPECT_DEATH(KESTRIX_qvxmGet(a, 2, 0), "row < mat->rows");
    EXPECT_DEATH(KESTRIX_qvxMatAdd(a, b, c), "A->rows == B->rows");

    double d[9] = {1, 0, 0, 0, 3, 0, 0, 0, 2}, w[3], v[9];
    // Here 1 means success, and fewer rows than columns are refused with 0. The diagonal 1, 3, 2
    // has to come back in falling order: 3 - 2 = 1.
    EXPECT_EQ(kxSvdDecompose(d, 2, 3, w, v), 0u);
    EXPECT_EQ(kxSvdDecompose(d, 3, 3, w, v), 1u);
    EXPECT_NEAR(w[0] - w[1], 1, 1e-12);
    // The pseudo-inverse takes 1e-6 beside 2 for zero instead of turning it into a million; the
    // plain inverse answers a singular matrix with the identity.
    KxMatrix3 m = Vec3(2, 1e-6, 0).asDiagonal().toDenseMatrix(), inverse;
    kxMatrix3PseudoInverse(&m, &inverse);
    EXPECT_TRUE(inverse.isApprox(Vec3(0.5, 0, 0).asDiagonal().toDenseMatrix()));
    kxMatrix3Inverse(&m, &inverse);
    EXPECT_TRUE(inverse.isIdentity());
    for (KxMat** mat : {&a, &b, &c}) kxReleaseMat(mat);
    EXPECT_EQ(a, nullptr);
}

TEST(KestrixExtras, ImagesAndSizes) {
    EXPECT_EQ(kxDepthMemorySize(480, 270), 9 * 480 * 270 + 672000);
    EXPECT_EQ(kxDepthMemorySize(10, 10), 40 + 756004);
    int a = 0, b = 0;
    kxModeToLevels(2, &a, &b);
    EXPECT_EQ(a + b, 6);

    // Alike everywhere: a plain mean.
    std::vector<uint8_t> out(100, 100), flat(100, 50), values(100, 200);
    kxJointSmoothMap(out.data(), flat.data(), values.data(), flat.data(), 10, 10);
    EXPECT_EQ(out, std::vector<uint8_t>(100, 120));

    std::vector<uint8_t> packed(8 * 4 * 3);
    for (size_t i = 0; i < packed.size(); ++i) packed[i] = uint8_t(i);
    ImageDesc image = {PIXFMT_YUV24, 8, 4, {packed.data()}, {24}};
    kxRadialShiftImage(&image, 0);
    EXPECT_EQ(packed[50], 50);
    kxRadialShiftImage(&image, 100);
    EXPECT_EQ(packed[0], 93);  // the last pixel; the centre stays
    EXPECT_EQ(packed[2 * 24 + 4 * 3], 60);

    for (size_t i = 0; i < packed.size(); ++i) packed[i] = uint8_t(i);
    KxColourViews views = {image, {}, {}, 0};
    const ImageDesc* nv21 = kxMainColourToNv21(&views);
    EXPECT_EQ(nv21->format, uint32_t(PIXFMT_NV21));
    EXPECT_EQ(nv21->plane[0][8 + 3], 24 + 9);
    // Each byte held its own offset, so 48 + 7 names row 2, column 2, second channel. The chroma
    // comes from the top left pixel of each block of four: a mean of 55, 58, 79 and 82 would be
    // about 68.
    EXPECT_EQ(nv21->plane[1][8 + 2], 48 + 7);
    EXPECT_EQ(nv21->plane[1][8 + 3], 48 + 8);

    KxDepthContext ctx;
    ctx.workWidth = 2, ctx.workHeight = 1;
    ctx.disparityPixels = {7, 9};
    EXPECT_EQ(kxDepthGetOutput(&ctx, 0).map[1], 9);
    EXPECT_EQ(kxDepthGetOutput(&ctx, 1).map16[0], 7);
}

// Both rectified images through the inverse of a shift by two pixels, and the map through such a shift.
TEST(KestrixExtras, RectifiesPairsOfItsOwn) {
    const int width = 16, height = 10;
    KxDepthContext ctx;
    std::vector<uint8_t> rectified(3 * width * height), main(rectified.size()), aux(rectified.size());
    for (size_t i = 0; i < rectified.size(); ++i) rectified[i] = uint8_t(i / 3 % width * 10);
    const ImageDesc view = {PIXFMT_YUV24, width, height, {rectified.data()}, {3 * width}};
    KxColourViews views = {view, view, view, 3};
    views.auxWork.plane[0] = aux.data();
    ctx.mainWorkColour = view;
    ctx.mainWorkColour.plane[0] = main.data();
    ctx.mainHomography = ctx.auxHomography = KxMatrix3::Identity();
    ctx.mainHomography(0, 2) = -2;
    ctx.auxScale = 1.5f;  // the homography takes it out
    kxRectifyWorkPair(&ctx, &views);
    const int at = 3 * (5 * width + 6);
    // A value is ten times the column it was read from. The inverse of a shift by -2 makes column
    // 6 read column 8; column 15 would need 17, beyond the edge, and gets neutral chroma.
    EXPECT_EQ(main[at], 80);
    EXPECT_EQ(main[3 * (5 * width + 15) + 1], 0x80);  // from outside
    EXPECT_EQ(aux[at], 60);
    EXPECT_EQ(aux[3 * (width + 6)], 0);

    ctx.jobWidth = width, ctx.jobHeight = height;
    ctx.jobMap.assign(rectified.begin(), rectified.begin() + width * height);
    const uint8_t expected = ctx.jobMap[5 * width + 8];
    // The map goes through the homography itself, not its inverse, so +2 makes column 6 read
    // column 8. That entry held 130 and the one it replaces 120, so an unmoved map fails.
    ctx.mainHomography(0, 2) = 2;
    kxWarpMapInPlace(&ctx);
    EXPECT_EQ(ctx.jobMap[5 * width + 6], expected);
}

}  // namespace
