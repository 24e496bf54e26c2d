// What a viewer sees of a refocused photograph.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

using scene::Shape;

// The caller has to end the handle with QVX_BKIM_Uninit. The calibration is made for the size of
// the picture, so a handle serves pictures of that size.
StillContext* open(uint32_t mode, cv::Size size) {
    StillContext* handle = nullptr;
    std::vector<uint8_t> bytes = scene::levelCalibration(size.width, size.height);
    CaliData calibration = {bytes.data(), uint32_t(bytes.size())};
    EXPECT_EQ(QVX_BKIM_Init(&handle, mode), 0u);
    EXPECT_EQ(QVX_BKIM_SetCaliData(handle, &calibration), 0u);
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS), 0u);
    return handle;
}

// Y, Cr and Cb of the result. padding: bytes between its rows; the source has twice as many.
cv::Mat refocus(StillContext* handle, const DepthImage& depth, const cv::Mat& photo, const RenderParam& param,
                uint32_t format = PIXFMT_NV21, int padding = 0) {
    // Source and result get different pitches as soon as padding isn't 0, so code that takes one
    // for the other gives a skewed picture.
    const scene::Image source = scene::fromBgr(photo, format, 2 * padding);
    scene::Image result(format, photo.cols, photo.rows, padding);
    EXPECT_EQ(QVX_BKIM_GProcess(handle, &depth, &source.desc, &param, &result.desc), 0u);
    cv::Mat seen;
    // Channel 0 is then brightness and channel 1 is Cr, which stands out for red. The tests pick
    // their channel by these numbers.
    cv::cvtColor(scene::toBgr(result.desc), seen, cv::COLOR_BGR2YCrCb);
    return seen;
}

// With a depth map that is right. coarseness: how many pixels of the photograph one of the map stands for, each way.
cv::Mat refocus(const cv::Mat& photo, const cv::Mat& disparity, double coarseness, const RenderParam& param,
                uint32_t format = PIXFMT_NV21, int padding = 0) {
    cv::Mat map;
    // Nearest neighbour keeps depths unmixed: averaging at an outline would invent some that
    // nothing in the scene has. A coarseness of 4 turns 1000 x 400 into 250 x 100, and one below 1
    // makes the map larger than the photograph.
    cv::resize(disparity, map, {}, 1 / coarseness, 1 / coarseness, cv::INTER_NEAREST);
    // Turns disparity into codes that fall towards the camera: 10 becomes 190 and 40 becomes 160.
    map.convertTo(map, CV_8U, -1, 200);
    uint32_t extra[] = {0xFFF00001, 0};
    DepthImage depth = {};
    // The descriptor only points into map and extra, so both must live until the render is done.
    // The pitch equals the width because a newly made matrix has no gaps between its rows.
    depth.image = {PIXFMT_GRAY, map.cols, map.rows, {map.data}, {map.cols}};
    depth.extra = extra;
    depth.extraSize = sizeof extra;
    // This handle never takes a capture. All that it knows of depth is the map handed to it.
    StillContext* gallery = open(QVX_RENDER_ONLY, photo.size());
    const cv::Mat seen = refocus(gallery, depth, photo, param, format, padding);
    QVX_BKIM_Uninit(&gallery);
    return seen;
}

TEST(Refocus, SpotsBecomeDiscsAndLampsShine) {
    // Disparities: the larger, the nearer to the camera.
    const float far = 10, behind = 18, focus = 26, front = 42;
    const cv::Scalar white(255, 255, 255), gray(200, 200, 200), red(0, 0, 255);
    const struct {
        const char* name;
        scene::Light spot;
        int focusX, intensity, channel;
        double brightness, diameter;  // above the dark wall; of the brighter part, in pixels
    } cases[] = {
        // The widest discs measure 1.4 pixels for each step of intensity.
        {"a lamp hanging before a far wall", {100, 100, 6, far + 4, white}, 650, 40, 0, 46, 56},
        {"a lamp blurred half as much", {300, 100, 6, far, white}, 650, 20, 0, 120, 28},
        {"something gray", {100, 300, 30, far, gray}, 650, 80, 0, 46, 112},
        {"something red", {300, 300, 12, far, red}, 650, 40, 1, 25, 56},
        {"a lamp nearer the focus", {500, 100, 6, behind, white}, 650, 40, 0, 169, 19},
        {"something red there", {500, 300, 10, behind, red}, 650, 40, 1, 115, 18.5},
        {"a lamp in focus", {700, 100, 6, focus, white}, 650, 40, 0, 215, 12},
        {"a lamp in front", {900, 100, 6, front, white}, 650, 40, 0, 31, 30},  // only those behind shine
        {"a lamp before a far focus", {700, 100, 6, focus, white}, 50, 40, 0, 157, 12},
    };
    // Five upright strips of 200 pixels: far, far, behind, focus and front. A focusX of 650 falls
    // into the fourth and one of 50 into the first. size() is read before the shape is added, so
    // the first strip starts at 0.
    scene::Scene scene;
    scene.width = 1000, scene.height = 400;
    for (const float depth : {far, far, behind, focus, front})
        scene.shapes.push_back(
            {Shape::Rectangle, 200.0f * float(scene.shapes.size()), 0, 200, 400, depth, {40, 40, 40}, 0});
    // All spots are in one picture, which is then rendered once for each case with its own focus
    // and intensity.
    for (const auto& c : cases) scene.lights.push_back(c.spot);
    const scene::Capture capture = scene::render(scene);
    for (const auto& c : cases) {
        const cv::Mat seen = refocus(capture.main, capture.disparity, 4, {c.focusX, 50, c.intensity});
        // A square of 140 pixels around the spot, which is in its middle. With the spots 100
        // pixels from the edges of their strips, the square shows one strip only.
        cv::Mat around, disc = cv::Mat::zeros(140, 140, CV_8U);
        cv::extractChannel(seen(cv::Rect(int(c.spot.x) - 70, int(c.spot.y) - 70, 140, 140)), around, c.channel);
        // The corner of the square is about 99 pixels from the spot, beyond the widest disc with
        // its radius of 56, so it shows the bare wall.
        const int wall = around.at<uint8_t>(0, 0), brightness = around.at<uint8_t>(70, 70) - wall;
        EXPECT_NEAR(brightness, c.brightness, c.brightness / 2) << c.name;
        const cv::Mat bright = around > wall + brightness / 2;
        // The shift of 4 means sixteenths of a pixel. The centre is at 69.5, and diameter * 8 is
        // the radius: 56 gives 448, which is 28 pixels.
        cv::circle(disc, {70 * 16 - 8, 70 * 16 - 8}, int(c.diameter * 8), 255, cv::FILLED, cv::LINE_8, 4);
        // Counts pixels that only one of the two discs covers, so a disc that is too large, too
        // small, moved or ragged fails alike.
        EXPECT_LT(cv::countNonZero(bright != disc), 0.3 * cv::countNonZero(disc))
            << c.name << " has another size or shape";
    }
}

// Before a chequered wall with red specks, of which a lens makes a plain one.
TEST(Refocus, TheSubjectStaysSharpUpToItsRimAndLeavesNoHalo) {
    const struct {
        const char* photograph;
        cv::Size size;
        double coarseness;
        uint32_t format;
        int padding;
    } cases[] = {
        {"with a coarse map", {800, 600}, 8, PIXFMT_NV21, 0},
        {"upright, of odd height", {602, 801}, 4, PIXFMT_NV12, 6},
        {"smaller than its map", {400, 300}, 0.8, PIXFMT_RGB24, 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.photograph);
        // For 800 x 600 the middle is (560, 240), and the ellipse reaches 160 pixels to the sides
        // and 180 up and down.
        const cv::Point middle(c.size.width * 7 / 10, c.size.height * 4 / 10);
        cv::Mat subject = cv::Mat::zeros(c.size, CV_8U), disparity(c.size, CV_32F, 10.0f), inside, outside;
        cv::ellipse(subject, middle, {c.size.width / 5, c.size.height * 3 / 10}, 0, 0, 360, 255, cv::FILLED);
        disparity.setTo(40, subject);
        // Distance in pixels from the outline, measured on one side each and 0 on the other.
        // inside > 3 therefore selects subject alone and outside > 3 wall alone.
        cv::distanceTransform(subject, inside, cv::DIST_L2, 5);
        cv::distanceTransform(subject == 0, outside, cv::DIST_L2, 5);

        // The colour of the wall in wanted is the mean of its two squares: 65 and 155 give 110, 45
        // and 135 give 90, 25 and 115 give 70.
        cv::Mat photo(c.size, CV_8UC3), wanted(c.size, CV_8UC3, cv::Scalar(110, 90, 70));
        for (int y = 0; y < photo.rows; ++y)
            for (int x = 0; x < photo.cols; ++x) {
                // The subject changes by 20 from pixel to pixel, the wall by 90 between squares of
                // 4 pixels. Blur shows as lost texture on the one, sharpness as remaining texture
                // on the other.
                const int fine = (x + y) % 2 * 20, coarse = (x / 4 + y / 4) % 2 * 90;
                auto& pixel = photo.at<cv::Vec3b>(y, x);
                if (subject.at<uint8_t>(y, x))
                    pixel = wanted.at<cv::Vec3b>(y, x) = cv::Vec3b(60 + fine, 120 + fine, 190 + fine);
                else if (x % 24 < 2 && y % 24 < 2)
                    pixel = {0, 0, 255};
                else
                    pixel = cv::Vec3b(65 + coarse, 45 + coarse, 25 + coarse);
            }
        const cv::Mat seen = refocus(photo, disparity, c.coarseness, {middle.x, middle.y, 40}, c.format, c.padding);
        cv::cvtColor(wanted, wanted, cv::COLOR_BGR2YCrCb);
        // A blurred subject would be off by 10, a sharp wall by 45.
        auto error = [&](const cv::Mat& where) {
            // The root of the mean squared error for each selected pixel, with the errors of all
            // three channels added up.
            return cv::norm(seen, wanted, cv::NORM_L2, where) / std::sqrt(cv::countNonZero(where));
        };
        // Strict well inside the subject, looser from 3 to 8 pixels, and strict again on the wall
        // just outside, where a halo would be. The 3 pixels on either side of the outline aren't
        // judged.
        EXPECT_LT(error(inside > 8), 4);
        EXPECT_LT(error((inside > 3) & (inside <= 8)), 20);
        EXPECT_LT(error((outside > 3) & (outside <= 20)), 4);
        // The largest error of any single pixel, since one remaining speck would vanish in a mean.
        EXPECT_LT(cv::norm(seen, wanted, cv::NORM_INF, outside > 8), 12);  // no speck is left
    }
}

// The map has few codes for so little depth.
TEST(Refocus, AWallThatRunsAwayIsBlurredWithoutSteps) {
    cv::Mat photo(300, 1600, CV_8UC3), disparity(photo.size(), CV_32F);
    for (int y = 0; y < photo.rows; ++y)
        for (int x = 0; x < photo.cols; ++x) {
            // Stripes of 8 rows, 40 above and below their mean. The standard deviation of a sharp
            // column is thus 40, and blur lowers it.
            photo.at<cv::Vec3b>(y, x) = y % 16 < 8 ? cv::Vec3b(80, 80, 80) : cv::Vec3b(160, 160, 160);
            // A division of whole numbers: eight flat steps from 0 to 7, each 200 pixels wide. The
            // focus at 1500 lies on the last.
            disparity.at<float>(y, x) = float(x / 200);
        }
    const cv::Mat seen = refocus(photo, disparity, 2, {1500, 150, 40});
    double before = 0, steepest = 0;
    for (int x = 0; x < photo.cols; x += 20) {
        cv::Scalar mean, contrast;
        cv::meanStdDev(seen(cv::Rect(x, 50, 20, 200)), mean, contrast);
        // The largest change of contrast between neighbouring columns of 20 pixels. A visible step
        // in the blur would be a jump here.
        if (x > 0) steepest = std::max(steepest, std::abs(contrast[0] - before));
        before = contrast[0];
    }
    // before now holds the last column, which lies in the plane of focus and must have kept most
    // of its 40.
    EXPECT_GT(before, 30);
    EXPECT_LT(steepest, 10);
}

// Bands of rows are worked on apart from each other: seams between them would lie across the picture.
TEST(Refocus, APictureTurnedOnItsSideIsBlurredAlike) {
    const scene::Capture capture = scene::render(scene::showpiece(640, 476));
    const cv::Mat seen = refocus(capture.main, capture.disparity, 4, {320, 190, 60});
    // Photograph, map and focus are all transposed: (320, 190) becomes (190, 320). Turning the
    // result back makes both comparable pixel by pixel.
    const cv::Mat turned = refocus(capture.main.t(), capture.disparity.t(), 4, {190, 320, 60});
    EXPECT_LT(cv::norm(seen, turned.t(), cv::NORM_L1) / double(seen.total()), 0.6);  // seams make it more than 1
}

// All the way from the two pictures. The vase covers so much of them, and nearly everything else is equally far away.
TEST(Refocus, BehindASmallVaseEverythingIsSoft) {
    for (const double share : {0.01, 0.025}) {
        SCOPED_TRACE(share);
        // From the share of the area and sides of 2 to 3: 0.01 gives 45 x 67 pixels, 0.025 gives
        // 71 x 106.
        const int width = int(std::sqrt(share * 640 * 480 / 1.5)), height = width * 3 / 2;
        // The places to be measured keep away from each other: the wall ends at column 250, and
        // the larger vase ends at row 326, above the table.
        const cv::Rect vase(300, 220, width, height), wall(50, 50, 200, 300), table(50, 390, 540, 80);
        scene::Scene scene;
        scene.shapes = {{Shape::Rectangle, -50, -50, 740, 580, 5, {120, 130, 110}},
                        {Shape::Rectangle, -50, 380, 740, 150, 5.5, {60, 90, 120}},
                        {Shape::Rectangle, 300, 220, float(width), float(height), 19, {70, 130, 200}}};
        const scene::Capture capture = scene::render(scene);
        const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV21);
        const scene::Image aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
        StillContext* camera = open(QVX_FULL, capture.main.size());
        DisparityParam param;
        DepthImage depth = {};
        QVX_BKIM_GetDefaultParam(&param);
        EXPECT_EQ(QVX_BKIM_CalcDisparityData(camera, &main.desc, &aux.desc, &param), 0u);
        EXPECT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
        // The result is dropped. The call is there so that the next render shows whether an
        // earlier focus on the same handle leaves anything behind.
        refocus(camera, depth, capture.main, {100, 100, 40});  // a tap on the wall, then one on the vase
        const cv::Mat seen = refocus(camera, depth, capture.main, {300 + width / 2, 220 + height / 2, 40});
        QVX_BKIM_Uninit(&camera);

        cv::Mat photo;
        cv::cvtColor(capture.main, photo, cv::COLOR_BGR2YCrCb);
        auto detail = [](const cv::Mat& picture, const cv::Rect& where) {
            // The sum of the absolute second derivative of brightness, which blur lowers. It grows
            // with the area, so only values of the same rectangle can be compared.
            cv::Mat luma, edges;
            cv::extractChannel(picture(where), luma, 0);
            cv::Laplacian(luma, edges, CV_32F);
            return cv::norm(edges, cv::NORM_L1);
        };
        EXPECT_GT(detail(seen, vase), 0.7 * detail(photo, vase));
        for (const cv::Rect& behind : {wall, table}) EXPECT_LT(detail(seen, behind), 0.45 * detail(photo, behind));
    }
}

TEST(Refocus, WhatStandsBeforeTheFocusHasASoftOutline) {
    // The left half is dark and far, the right half bright and near. The focus at column 100 is on
    // the far side, so the near half is what gets blurred.
    cv::Mat photo(480, 640, CV_8UC3, cv::Scalar::all(40)), disparity(photo.size(), CV_32F, 10.0f), luma;
    photo.colRange(320, 640).setTo(cv::Scalar::all(220));
    disparity.colRange(320, 640).setTo(40);
    cv::extractChannel(refocus(photo, disparity, 4, {100, 240, 60}), luma, 0);
    // Brightness clearly between 40 and 220 marks the transition. Its count divided by the rows is
    // its mean width, rounded down, so at least 10 pixels are needed.
    const cv::Mat outline = (luma > 60) & (luma < 200);
    EXPECT_GT(cv::countNonZero(outline) / luma.rows, 9);  // pixels across; a hard edge has 4
}

// The blur works on pixels twice as large as those of the photograph.
TEST(Refocus, OutlinesHaveNoSteps) {
    const cv::Scalar dark(40, 40, 40), bright(220, 220, 220);
    const float far = 10, behind = 33, focus = 40;
    scene::Scene scene;
    // The strip at the left is there only to be focused on. The disc lies slightly behind it, so
    // that its outline is blurred a little but remains measurable.
    scene.shapes = {{Shape::Rectangle, 0, 0, 640, 480, far, dark, 0},
                    {Shape::Rectangle, 0, 0, 100, 480, focus, dark, 0},
                    {Shape::Ellipse, 190, 60, 360, 360, behind, bright, 0}};
    const scene::Capture capture = scene::render(scene);
    cv::Mat luma, rays, radii;
    cv::extractChannel(refocus(capture.main, capture.disparity, 4, {50, 240, 40}), luma, 0);
    // Unrolls the picture around the centre of the disc: 720 rows of half a degree each, with one
    // column for each pixel of radius. The disc ends near column 180, well within the 220.
    cv::warpPolar(luma, rays, {220, 720}, {369.5f, 239.5f}, 220, cv::INTER_LINEAR);
    // How far the bright disc reaches in each direction, but for a constant.
    cv::reduce(rays, radii, 1, cv::REDUCE_SUM, CV_32F);
    // A pixel of disc adds 180 more to the sum of its row than one of background. The difference
    // of two neighbouring rows divided by 180 is therefore the change of the radius in pixels: 18
    // means 0.1. The constant part cancels out.
    const cv::Mat steps = (radii.rowRange(1, 720) - radii.rowRange(0, 719)) / (bright[0] - dark[0]);
    // Pixels, from one half degree to the next: 0.12, and 0.24 without smoothing.
    EXPECT_LT(cv::norm(steps) / std::sqrt(steps.total()), 0.17);
}

}  // namespace
