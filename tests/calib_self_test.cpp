// The whole self-calibration on made pairs whose true geometry is known.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "calib/optional/shared_focal.h"
#include "support/scene.h"

namespace {

constexpr int kWidth = 640, kHeight = 480;
// 464 pixels. run() fills it in where a test leaves the focal length at 0.
constexpr float kFocal = 0.725f * kWidth;

struct Pair {
    cv::Mat first, second;
};

cv::Mat gray(const cv::Mat& bgr) {
    cv::Mat out;
    cv::cvtColor(bgr, out, cv::COLOR_BGR2GRAY);
    return out;
}

// The first two arguments are the disparities of the wall and the square in pixels, which the
// tests expect back as the range. Equal values leave one disparity in the scene. `wallTexture`
// sets how strong the wall's pattern is.
Pair wall(float far, float near, float wallTexture = 45) {
    scene::Scene scene = scene::wallAndSquare(kWidth, kHeight, far, near);
    scene.shapes[0].texture = wallTexture;
    const scene::Capture capture = scene::render(scene);
    return {gray(capture.main), gray(capture.aux)};
}

uint32_t run(const Pair& pair, SelfCalibArgs& args, ParallelEngine* pool = nullptr) {
    args.pool = pool;
    // The arguments borrow the pixels, so the pair has to outlive the call.
    args.img1 = pair.first.data;
    args.img2 = pair.second.data;
    args.width = pair.first.cols;
    args.height = pair.first.rows;
    // The step in bytes, not the width: the narrow cut-outs below keep the 640 byte rows of their
    // parent.
    args.pitch = static_cast<int32_t>(pair.first.step);
    args.maxShift = 128;
    // Zero alone counts as unset. Negative numbers and NaN compare unequal to 0 and reach the
    // calibration as they are.
    if (args.focal == 0) args.focal = kFocal;
    return caliSelfCalibrate(args);
}

// How far apart the rows of a point of the wall end up, on average. `moved` took the second view away from being level.
double rowError(const SelfCalibArgs& args, double disparity, const cv::Matx23d& moved) {
    // Views of the nine numbers in each array, read row by row, without a copy.
    const Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>> H1(args.H1), H2(args.H2);
    double total = 0;
    int count = 0;
    // A grid of 12 x 15 points, 180 in all. Starting at column 60 keeps x - disparity inside the
    // second view.
    for (int y = 20; y < kHeight; y += 40)
        for (int x = 60; x < kWidth; x += 40, ++count) {
            // A point at x in the first view lies at x - disparity in the second, and `moved` then
            // carries it along just as warpAffine did the picture.
            const cv::Vec2d to = moved * cv::Vec3d(x - disparity, y, 1);
            double x1 = x, y1 = y, x2 = to[0], y2 = to[1];
            caliMapPointH(H1, x1, y1);
            caliMapPointH(H2, x2, y2);
            // Rows alone are compared; the columns are meant to differ by the disparity.
            total += std::abs(y1 - y2);
        }
    return total / count;
}

TEST(SelfCalibration, BringsATurnedAndMovedViewBackToItsRows) {
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    for (bool calibrated : {true, false}) {
        SCOPED_TRACE(calibrated);
        Pair pair = wall(10, 25);
        const cv::Point2f centre(kWidth / 2.f, kHeight / 2.f);
        // The scale of 1.02 mimics a different focal length, so it goes with the fit that is
        // switched on below.
        cv::Matx23d moved = cv::getRotationMatrix2D(centre, 0.5, calibrated ? 1 : 1.02);
        // With these three rows and the turn left uncorrected, rowError() would be about 3, ten
        // times the limit below.
        moved(1, 2) += 3;
        cv::warpAffine(pair.second, pair.second, moved, pair.second.size(), cv::INTER_CUBIC, cv::BORDER_REFLECT_101);

        SelfCalibArgs args;
        if (!calibrated) args.fit = caliFitSharedFocal;
        ASSERT_EQ(run(pair, args, pool.get()), 0u);
        EXPECT_LT(rowError(args, 10, moved), 0.3);
        EXPECT_GT(args.matchCount, 200);
        EXPECT_NEAR(args.minDisparity, 10, 3);
        EXPECT_NEAR(args.maxDisparity, 25, 3);
        // Before correction some rows differ by more than 5, so the matches have to come out in
        // corrected coordinates. The extra 0.001 allows for float rounding.
        for (int i = 0; i < args.matchCount; ++i)
            EXPECT_LE(std::abs(args.matchesOut[i].y1 - args.matchesOut[i].y2), 1.501f);
    }
}

TEST(SelfCalibration, ReportsTheRangeAndIgnoresTheNumberOfWorkers) {
    const Pair pair = wall(16, 16);
    SelfCalibArgs alone, first;
    ASSERT_EQ(run(pair, alone), 0u);
    EXPECT_GE(alone.minDisparity, 15);
    EXPECT_LE(alone.maxDisparity, 17);
    // One worker has to come first, as its result is what the others are compared with. The run
    // without a pool is held to the range alone.
    for (uint32_t workers : {1, 2, 4}) {
        const TaskPool pool(parallelEngineCreate(nullptr, workers));
        SelfCalibArgs args;
        ASSERT_EQ(run(pair, args, pool.get()), 0u);
        EXPECT_GE(args.minDisparity, 15);
        EXPECT_LE(args.maxDisparity, 17);
        if (workers == 1) first = args;
        // Must stop the test on a mismatch, since the count sets how many bytes are compared next.
        ASSERT_EQ(args.matchCount, first.matchCount);
        // Compared byte by byte: the split of the work may not change even the last bit.
        EXPECT_EQ(std::memcmp(args.matchesOut, first.matchesOut, args.matchCount * sizeof(SelfCalibMatch)), 0);
        EXPECT_EQ(std::memcmp(args.H2, first.H2, sizeof args.H2), 0);
    }
}

// The views must not fit at the most contrasty thing alone.
TEST(SelfCalibration, GoesByFaintSurroundingsToo) {
    // A third of the usual texture on the wall, so the square stands out. rowError() measures on
    // the wall's disparity and fails if the square alone decides.
    Pair pair = wall(10, 25, 15);
    const cv::Matx23d moved = cv::getRotationMatrix2D({kWidth / 2.f, kHeight / 2.f}, 0.5, 1);
    cv::warpAffine(pair.second, pair.second, moved, pair.second.size(), cv::INTER_CUBIC, cv::BORDER_REFLECT_101);
    SelfCalibArgs args;
    ASSERT_EQ(run(pair, args), 0u);
    EXPECT_LT(rowError(args, 10, moved), 0.3);
    EXPECT_NEAR(args.minDisparity, 10, 3);
}

// Strips of another scene: most points are followed to a wrong place.
TEST(SelfCalibration, FindsTheRowsWhereMostMatchesAreWrong) {
    const cv::Mat other = gray(scene::render(scene::showpiece(kWidth, kHeight)).main);
    // Without an offset the wrong matches must not pull a level pair apart; with one the true
    // shift must still be found among them.
    for (double offset : {0, 3}) {
        SCOPED_TRACE(offset);
        Pair pair = wall(10, 10);
        const cv::Matx23d moved(1, 0, 0, 0, 1, offset);
        cv::warpAffine(pair.second, pair.second, moved, pair.second.size(), cv::INTER_LINEAR, cv::BORDER_REFLECT_101);
        // Four strips of 100 columns replace 400 of 640, about 62 percent. They go in after the
        // shift, so they carry nothing of it.
        for (int x = 0; x < kWidth; x += 160) {
            const cv::Rect strip(x, 0, 100, kHeight);
            other(strip).copyTo(pair.second(strip));
        }
        SelfCalibArgs args;
        ASSERT_EQ(run(pair, args), 0u);
        EXPECT_LT(rowError(args, 10, moved), 0.3);
    }
}

TEST(SelfCalibration, SenselessInputEndsInAStatus) {
    const Pair good = wall(10, 25);
    const cv::Mat plain(kHeight, kWidth, CV_8U, cv::Scalar(128)), black(kHeight, kWidth, CV_8U, cv::Scalar(0));
    cv::Mat edge = good.first.clone();
    // Leaves a frame nine pixels wide of the picture and makes all inside it flat.
    edge(cv::Rect(9, 9, kWidth - 18, kHeight - 18)).setTo(128);
    const cv::Rect small(100, 100, 19, 300), corner(0, 0, 1, 1);
    const struct {
        const char* what;
        Pair pair;
        float focal;
    } cases[] = {
        {"plain", {plain, good.second}, kFocal},
        {"black", {black, black}, kFocal},
        {"nothing but an edge", {edge, edge}, kFocal},
        {"the same view twice", {good.first, good.first}, kFocal},
        {"too narrow", {good.first(small), good.second(small)}, kFocal},
        {"one pixel", {good.first(corner), good.second(corner)}, kFocal},
        {"negative focal length", good, -kFocal},
        {"focal length not a number", good, NAN},
    };
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    for (const auto& c : cases)
        for (bool calibrated : {true, false}) {
            SelfCalibArgs args;
            // Set before run(), which replaces a focal length of 0 and nothing else.
            args.focal = c.focal;
            if (!calibrated) args.fit = caliFitSharedFocal;
            // A marker: a failed call has to leave the results alone, so 77 must survive and H1
            // must keep its initial zero.
            args.matchCount = 77;
            EXPECT_EQ(run(c.pair, args, calibrated ? pool.get() : nullptr), 5u) << c.what;
            EXPECT_EQ(args.matchCount, 77);
            EXPECT_EQ(args.H1[0], 0);
        }
    SelfCalibArgs args;
    // Without images or sizes the status is 2, apart from the 5 for images that give no result.
    EXPECT_EQ(caliSelfCalibrate(args), 2u);
}

}  // namespace
