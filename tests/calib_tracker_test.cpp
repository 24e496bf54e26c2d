// The tracker and its pyramids.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "calib/lk_tracker.h"
#include "calib/optional/flow_images.h"

namespace {

// Soft random texture moved by (dx, dy), in quarters of a pixel: every fourth pixel of a larger one.
cv::Mat texture(int width, int height, double dx = 0, double dy = 0) {
    // 200 elements are 50 pixels of room, enough for the largest shift of 40 used below. Larger
    // shifts or images beyond 400 x 300 would read outside.
    constexpr int kMargin = 200;
    // Built once from a fixed seed and shared, so two calls with different shifts show the same
    // pattern.
    static const cv::Mat large = [] {
        cv::Mat t(4 * 300 + 2 * kMargin, 4 * 400 + 2 * kMargin, CV_32F);
        cv::RNG(9).fill(t, cv::RNG::UNIFORM, 0, 255);
        // The blur of 10 elements is 2.5 pixels after taking every fourth one. It flattens the
        // noise, so the next line stretches the contrast again.
        cv::GaussianBlur(t, t, {}, 10);
        cv::normalize(t, t, 16, 240, cv::NORM_MINMAX);
        return t;
    }();
    // Shifts have to be multiples of 0.25 for the casts below to be exact: 3.25 pixels are 13
    // whole elements.
    cv::Mat image(height, width, CV_8U);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.at<uint8_t>(y, x) = cv::saturate_cast<uint8_t>(
                large.at<float>(kMargin + static_cast<int>(4 * (y - dy)), kMargin + static_cast<int>(4 * (x - dx))));
    return image;
}

// Tests pass temporary images, so the pyramid has to hold its own pixels. `maxLevel` is the
// highest index, hence up to four levels by default.
FlowPyramid pyramid(const cv::Mat& image, int maxLevel = 3) {
    return caliBuildFlowPyramid(image.data, static_cast<int32_t>(image.step), image.cols, image.rows, 21, maxLevel);
}

// Points 20 pixels apart that start 10 from the border; 400 x 300 gives 20 x 15 = 300.
std::vector<cv::Point2f> grid(int width, int height) {
    std::vector<cv::Point2f> points;
    for (int y = 10; y <= height - 10; y += 20)
        for (int x = 10; x <= width - 10; x += 20) points.emplace_back(x, y);
    return points;
}

TEST(FlowPyramid, LevelsEqualOpenCvsIncludingTheMargin) {
    for (cv::Size size : {cv::Size(200, 151), cv::Size(97, 180), cv::Size(24, 23)}) {
        cv::Mat level(size, CV_8U);
        cv::RNG(3).fill(level, cv::RNG::UNIFORM, 0, 256);
        const FlowPyramid built = pyramid(level);
        size_t i = 0;
        for (;; ++i) {
            // The loop has no end condition of its own; this stops it before it reads a level that
            // was not built.
            ASSERT_LT(i, built.levels.size());
            const FlowLevel& l = built.levels[i];
            cv::Mat expected;
            constexpr int kMargin = 21;  // a whole window
            cv::copyMakeBorder(level, expected, kMargin, kMargin, kMargin, kMargin, cv::BORDER_REFLECT_101);
            // `data` points at the first pixel inside the margin, so the start of the margin lies
            // 21 rows and 21 columns before it.
            const cv::Mat actual(l.height + 2 * kMargin, l.width + 2 * kMargin, CV_8U,
                                 const_cast<uint8_t*>(l.data) - kMargin * (l.stride + 1), l.stride);
            ASSERT_EQ(actual.size(), expected.size());
            EXPECT_EQ(cv::norm(actual, expected, cv::NORM_INF), 0) << "level " << i;
            cv::Mat half;
            cv::pyrDown(level, half);
            level = half;
            // Another level needs both sides above 21. 200 x 151 goes to 100 x 76 and 50 x 38,
            // then would be 25 x 19: three levels. 24 x 23 keeps just one.
            if (i == 3 || level.cols <= 21 || level.rows <= 21) break;
        }
        EXPECT_EQ(built.levels.size(), i + 1);
    }
}

TEST(FlowPyramid, ComesWithGradientsAndOtherMargins) {
    const cv::Size window(21, 15);
    cv::Mat large(200, 240, CV_8U);
    cv::RNG(3).fill(large, cv::RNG::UNIFORM, 0, 256);
    // At least 30 columns and 20 rows surround this part, more than the window of 21 x 15, so the
    // image can serve as level 0 without a copy.
    const cv::Mat image = large(cv::Rect(30, 20, 161, 130));
    std::vector<cv::Mat> levels;
    const auto build = [&](const cv::Mat& from, bool derivatives, int border) {
        return caliBuildFlowPyramid(nullptr, from, levels, window, 5, derivatives, border, cv::BORDER_CONSTANT, true);
    };
    // Taken by value, because adjustROI() changes the header it is called on. It grows the view
    // into the memory around it, so the margin must belong to the same allocation.
    const auto withMargin = [&](cv::Mat view) {
        return view.adjustROI(window.height, window.height, window.width, window.width);
    };
    ASSERT_EQ(build(image, true, cv::BORDER_REPLICATE), 2);  // the next one would be 21 wide
    // Three levels, each an image at an even index followed by its gradients at the odd one.
    ASSERT_EQ(levels.size(), 6u);
    EXPECT_EQ(levels[0].data, image.data);
    // A clone has no surroundings. On the cut-out itself OpenCV's filters would read the pixels of
    // `large` beyond the edge instead of mirroring.
    cv::Mat level = image.clone();
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        cv::Mat slopes[2], pairs, expected;
        cv::Scharr(level, slopes[0], CV_16S, 1, 0);
        cv::Scharr(level, slopes[1], CV_16S, 0, 1);
        cv::merge(slopes, 2, pairs);
        cv::copyMakeBorder(pairs, expected, 15, 15, 21, 21, cv::BORDER_CONSTANT);
        EXPECT_EQ(cv::norm(withMargin(levels[2 * i + 1]), expected, cv::NORM_INF), 0);
        cv::copyMakeBorder(level, expected, 15, 15, 21, 21, cv::BORDER_REPLICATE);
        // Level 0 is the caller's image, and around it lies the rest of `large` rather than a
        // repeated edge.
        if (i > 0) {
            EXPECT_EQ(cv::norm(withMargin(levels[2 * i]), expected, cv::NORM_INF), 0);
        }
        // The second header keeps the source pixels alive while `level` gets new, smaller memory.
        cv::pyrDown(cv::Mat(level), level);
    }
    // Without room for a window around it, the image is copied.
    const cv::Mat corner = large(cv::Rect(20, 20, 100, 100));
    // This part has 20 columns to its left, one short of the window's 21. Sides of 100, 50 and 25
    // make three levels, as 13 is too small.
    EXPECT_EQ(build(corner, false, cv::BORDER_REFLECT_101), 2);
    EXPECT_EQ(levels.size(), 3u);
    EXPECT_NE(levels[0].data, corner.data);
    EXPECT_EQ(cv::norm(levels[0], corner, cv::NORM_INF), 0);
}

TEST(Tracker, FollowsAShiftToATwentiethOfAPixel) {
    const int w = 400, h = 300;
    const std::vector<cv::Point2f> points = grid(w, h);
    const cv::Point2f shifts[] = {{3.25f, -1.5f}, {-12, 4}, {0.25f, 0}};
    for (cv::Point2f shift : shifts) {
        const FlowPyramid first = pyramid(texture(w, h)), second = pyramid(texture(w, h, shift.x, shift.y));
        std::vector<cv::Point2f> found, again;
        std::vector<uint8_t> status;
        std::vector<float> error;
        caliTrackPyrLK(nullptr, first, second, points, found, status, &error);
        int tracked = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            const cv::Point2f to = points[i] + shift;
            // Points that end near the border or were given up are left out; the count after the
            // loop keeps this from hiding a general failure.
            if (!status[i] || to.x < 20 || to.x > w - 21 || to.y < 20 || to.y > h - 21) continue;
            ++tracked;
            EXPECT_LT(cv::norm(found[i] - to), 0.05) << points[i] << " moved by " << shift;
            EXPECT_LT(error[i], 1.f);
        }
        EXPECT_GT(tracked, 200);

        const TaskPool pool(parallelEngineCreate(nullptr, 3));
        caliTrackPyrLK(pool.get(), first, second, points, again, status, nullptr);
        // Equal to the last bit, with three workers and without the optional error output.
        EXPECT_EQ(found, again);
    }
}

// Both views are the same pyramid, so there is no difference to follow, and the points must come
// back unchanged and not merely close.
TEST(Tracker, IdenticalViewsKeepEveryPointExactly) {
    const FlowPyramid view = pyramid(texture(300, 200));
    const std::vector<cv::Point2f> points = grid(300, 200);
    std::vector<cv::Point2f> found;
    std::vector<uint8_t> status;
    std::vector<float> error;
    caliTrackPyrLK(nullptr, view, view, points, found, status, &error);
    EXPECT_EQ(found, points);
    EXPECT_EQ(status, std::vector<uint8_t>(points.size(), 1));
    EXPECT_EQ(error, std::vector<float>(points.size(), 0));
}

TEST(Tracker, GivesUpOnFlatAreasAndOutsideTheView) {
    cv::Mat image = texture(300, 200);
    // The left half is flat. The first point lies well inside it and the second in the texture;
    // the others are outside the view or not a number.
    image(cv::Rect(0, 0, 150, 200)).setTo(90);
    const FlowPyramid view = pyramid(image);
    const std::vector<cv::Point2f> points = {{60, 100}, {220, 100}, {-20, 100}, {150, 1e9f}, {std::nanf(""), 5}};
    std::vector<cv::Point2f> found;
    std::vector<uint8_t> status;
    std::vector<float> error;
    caliTrackPyrLK(nullptr, view, view, points, found, status, &error);
    EXPECT_EQ(status, (std::vector<uint8_t>{0, 1, 0, 0, 0}));
    EXPECT_EQ(error[2], 0);
    // An empty list has to empty the outputs too, which still hold five entries from the call
    // before.
    caliTrackPyrLK(nullptr, view, view, {}, found, status, &error);
    EXPECT_TRUE(found.empty() && status.empty() && error.empty());
}

TEST(Tracker, Options) {
    const int w = 400, h = 300;
    // Level 0 alone, so no coarser level can bridge the shift.
    const FlowPyramid first = pyramid(texture(w, h), 0), second = pyramid(texture(w, h, 40, 0), 0);
    const std::vector<cv::Point2f> points = {{200, 150}, {250, 120}};
    // Start positions about a pixel off the true targets (240, 150) and (290, 120). The call reads
    // them and then overwrites them.
    std::vector<cv::Point2f> found = {{241, 150}, {289, 121}};
    std::vector<uint8_t> status;
    std::vector<float> strength;
    LkParams params;
    params.useInitialFlow = true;  // without it 40 pixels are too far for one level
    // The last output now tells how well a point can be followed, not how much the views differ.
    params.minEigenvalues = true;
    params.winSize = {15, 17};
    caliTrackPyrLK(nullptr, first, second, points, found, status, &strength, params);
    for (int i = 0; i < 2; ++i) {
        EXPECT_LT(cv::norm(found[i] - points[i] - cv::Point2f(40, 0)), 0.05);
        EXPECT_GT(strength[i], 1e-4f);
    }
    // Back to the defaults, which also stops the positions left in `found` from being used as a
    // start.
    params = {};
    // No iterations are allowed, so each point must come back where it started.
    params.criteria = {cv::TermCriteria::COUNT, 0, 0};
    caliTrackPyrLK(nullptr, first, second, points, found, status, nullptr, params);
    EXPECT_EQ(found, points);
}

}  // namespace
