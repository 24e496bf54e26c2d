// From a calibration to maps: exactness, row-to-row geometry, orientations, lens terms.
#include <gtest/gtest.h>

#include <cmath>

#include "calib/camera_geometry.h"
#include "calib/optional/calibration_tools.h"
#include "calib/optional/geometry_tools.h"
#include "calib/rectification.h"

namespace {

// The work view is exactly a quarter of the picture, so ideal maps hold whole multiples of 4.
constexpr int kPictureW = 4032, kPictureH = 3024, kWorkW = 1008, kWorkH = 756;

// Two equal cameras, side by side unless told otherwise.
CaliRecord levelRecord(float tx = -10, float ty = 0, float tz = 0) {
    // Everything not set here stays 0: no rotation and no lens terms. The centre is at (2016,
    // 1512), and the sizes are stored times 100, as 403200 and 302400.
    CaliRecord r = {};
    r.translation[0] = tx, r.translation[1] = ty, r.translation[2] = tz;
    r.fxMain = r.fyMain = r.fxAux = r.fyAux = 2900;
    r.cxMain = r.cxAux = kPictureW / 2;
    r.cyMain = r.cyAux = kPictureH / 2;
    r.packedWidthMain = r.packedWidthAux = 100 * kPictureW;
    r.packedHeightMain = r.packedHeightAux = 100 * kPictureH;
    return r;
}

using Maps = RectificationMaps;

uint32_t setupA(Maps* maps, const CaliRecord& record, const LensDistortion* distortion = nullptr) {
    const RectifyCalib calib = caliRectifyFromRecord(record);
    return caliSetupRectifyA2(maps, kPictureW, kPictureH, kPictureW, kPictureH, kWorkW, kWorkH, &calib, distortion);
}

// Takes the size of the rectified views separately from the work size, unlike setupA, whose maps
// have the work size.
uint32_t setupB(Maps* maps, const CaliRecord& record, int orientation, int rectW, int rectH) {
    const RectifyCalib calib = caliRectifyFromRecord(record);
    return caliSetupRectifyB(maps, kPictureW, kPictureH, kPictureW, kPictureH, rectW, rectH, kWorkW, kWorkH, &calib,
                             orientation);
}

// Entries that are not (scale * column, scale * row) exactly.
int wrongEntries(const cv::Mat& mapX, const cv::Mat& mapY, float scale) {
    // An entry counts once even if both coordinates are off. NaN is unequal to everything, so it
    // counts as wrong too.
    int wrong = 0;
    for (int r = 0; r < mapX.rows; ++r)
        for (int c = 0; c < mapX.cols; ++c)
            wrong += mapX.at<float>(r, c) != scale * c || mapY.at<float>(r, c) != scale * r;
    return wrong;
}

TEST(Rectification, IdealCamerasGiveExactMaps) {
    Maps made;
    ASSERT_EQ(setupA(&made, levelRecord()), 0u);
    // Points at the array inside made, so it also shows the maps of the second setup below.
    const cv::Mat* maps = made.rectMaps;
    EXPECT_EQ(maps[Maps::MainMapX].size(), cv::Size(kWorkW, kWorkH));
    EXPECT_EQ(wrongEntries(maps[Maps::MainMapX], maps[Maps::MainMapY], 4), 0);
    EXPECT_EQ(wrongEntries(maps[Maps::AuxMapX], maps[Maps::AuxMapY], 4), 0);
    // The back maps have scale 1, as they lead from one view of work size to another.
    EXPECT_EQ(wrongEntries(maps[Maps::BackMapX], maps[Maps::BackMapY], 1), 0);

    // Tables without distortion change nothing.
    LensDistortion none;
    none.enabled = true;
    ASSERT_EQ(setupA(&made, levelRecord(), &none), 0u);
    EXPECT_EQ(wrongEntries(maps[Maps::AuxMapX], maps[Maps::AuxMapY], 4), 0);
    EXPECT_EQ(wrongEntries(maps[Maps::BackMapX], maps[Maps::BackMapY], 1), 0);
}

// Any two pixels of one rectified row see rays that lie in one plane with the baseline, so that a point of the
// scene appears on the same row in both views.
TEST(Rectification, RowsOfBothViewsMatch) {
    struct Case {
        float rotation[3], translation[3];
        int orientation;  // 90: the cameras lie above each other, and columns match instead
    };
    const Case cases[] = {{{0, 0, 0}, {-10, 0, 0}, 10},
                          {{0.02f, -0.03f, 0.015f}, {-10, 0.4f, -0.3f}, 10},
                          {{0.02f, -0.03f, 0.015f}, {0.3f, -12, 0.5f}, 90}};
    Maps made;
    for (const Case& t : cases) {
        SCOPED_TRACE(t.translation[0]);
        CaliRecord record = levelRecord(t.translation[0], t.translation[1], t.translation[2]);
        std::copy_n(t.rotation, 3, record.rotation);
        ASSERT_EQ(setupB(&made, record, t.orientation, 1040, 784), 0u);

        const double angle = std::hypot(t.rotation[0], std::hypot(t.rotation[1], t.rotation[2]));
        // The axis is scaled to length 1. Without a rotation it becomes zero instead of a division
        // by zero, and turned() then returns its input.
        const cv::Vec3d axis = cv::Vec3d(t.rotation[0], t.rotation[1], t.rotation[2]) * (angle > 0 ? 1 / angle : 0);
        const cv::Vec3d baseline(t.translation[0], t.translation[1], t.translation[2]);
        // Turns a map entry, a position in the picture, into a ray by taking off the centre and
        // dividing by the focal length. The map for y must directly follow the one for x. The main
        // camera's values serve both views, because levelRecord makes the cameras equal.
        auto ray = [&](int firstMap, int x, int y) {
            return cv::Vec3d((made.rectMaps[firstMap].at<float>(y, x) - record.cxMain) / record.fxMain,
                             (made.rectMaps[firstMap + 1].at<float>(y, x) - record.cyMain) / record.fyMain, 1);
        };
        auto turned = [&](const cv::Vec3d& v) {  // into the second camera
            // Rodrigues' formula for turning a vector about a unit axis.
            return v * std::cos(angle) + axis.cross(v) * std::sin(angle) + axis * axis.dot(v) * (1 - std::cos(angle));
        };
        const bool vertical = t.orientation == 90;
        double worst = 0;
        for (int i = 0; i < 200; ++i) {
            // Spreads the samples over the view and keeps them inside the 1040 x 784 maps, even
            // one step further on: x reaches at most 1019 and y at most 759.
            const int x = 20 + i * 37 % 1000, y = 20 + i * 53 % 740, other = vertical ? i * 91 % 740 : i * 91 % 1000;
            // The normal of the plane through the baseline and the first view's ray, in the second
            // camera's coordinates. A ray of the second view that can see the same point has a dot
            // product of 0 with it.
            const cv::Vec3d plane = baseline.cross(turned(ray(Maps::MainMapX, x, y)));
            auto off = [&](int d) {
                return plane.dot(vertical ? ray(Maps::AuxMapX, x + d, other) : ray(Maps::AuxMapX, other, y + d));
            };
            // off(0) alone has no useful unit. Divided by its change over one row, or one column
            // when the cameras lie above each other, it tells how far away the exact match lies.
            worst = std::max(worst, std::abs(off(0) / (off(1) - off(0))));  // in rows
        }
        EXPECT_LT(worst, 0.01);
    }
}

TEST(Rectification, OrientationsSnapToRightAngles) {
    struct Case {
        float tx, ty;
        int orientation;
        uint32_t status;
        int snapped;  // -1: left as it was
    };
    // An orientation close to a right angle snaps to it, but must also suit the way the cameras
    // lie: at 100, side-by-side cameras are refused after 90 has been stored. The last two cases
    // use 10 * cos 20 = 9.397 and 10 * sin 20 = 3.42; orientation 5 is 25 degrees from -20 and
    // refused, 355 only 15.
    const Case cases[] = {
        {-10, 0, 10, 0, 0},           {-10, 0, 350, 0, 0},   {-10, 0, 45, 5, -1}, {-10, 0, 100, 5, 90},
        {0, -10, 100, 0, 90},         {0, -10, 260, 0, 270}, {0, -10, 10, 5, 0},  {-10, 0, 170, 0, 180},
        {-9.397f, -3.42f, 5, 5, -1},  // the views are turned by -20 degrees
        {-9.397f, -3.42f, 355, 0, 0},
    };
    Maps made;
    for (const Case& t : cases) {
        SCOPED_TRACE(testing::Message() << t.tx << ", " << t.ty << " at " << t.orientation);
        // The maps object is used again for each case, so the angle is reset to show whether this
        // call stored one.
        made.snappedAngle = -1;
        EXPECT_EQ(setupB(&made, levelRecord(t.tx, t.ty), t.orientation, 64, 48), t.status);
        EXPECT_EQ(made.snappedAngle, t.snapped);
    }
}

TEST(Rectification, RectifiedSizeFitsOrIsRefused) {
    auto sizeOf = [](const CaliRecord& record, uint32_t* width, uint32_t* height) {
        // The calibration is for the full picture, and 0.25 brings it down to the work size given
        // to caliStereoRectify.
        const RectifyCalib calib = caliScaleRectCalib(caliRectifyFromRecord(record), 0.25f);
        return caliStereoRectify(&calib, kWorkW, kWorkH, width, height);
    };
    uint32_t width = 0, height = 0;
    EXPECT_EQ(sizeOf(levelRecord(), &width, &height), 0u);
    EXPECT_EQ(width, 1032u);
    EXPECT_EQ(height, 776u);

    CaliRecord bad = levelRecord();
    // 1.3 radians is a turn of about 74 degrees between the cameras, too much for a common view.
    bad.rotation[1] = 1.3f;
    EXPECT_EQ(sizeOf(bad, &width, &height), 5u);
    bad = levelRecord();
    bad.k1Main = NAN;
    EXPECT_EQ(sizeOf(bad, &width, &height), 5u);
    // Neither refused call may have changed the size from the good one.
    EXPECT_EQ(width, 1032u);
}

TEST(Rectification, CalibrationFollowsThePicture) {
    CaliRecord record = levelRecord();
    // Packs a width of 4000 and the fraction 0.25, which a float of this size still holds exactly.
    record.packedWidthMain = 400000.25f;
    const RectifyParams params = {38, 3000, kPictureH, 0.5f, kPictureW, kPictureH, 1, {0, 0, 0}};
    RectifyCalib calib = caliRectifyFromRecord(record);
    caliPrepareRectCalib(calib, params, &calib);
    // The cut is shared by both sides, 500 columns each, and must come off before the scaling:
    // (2016 - 500) * 0.5 = 758.
    EXPECT_EQ(calib.mainCamera.cx, (kPictureW / 2 - 500) * 0.5f);  // cut by 1000 columns, then halved
    EXPECT_EQ(calib.mainCamera.fx, 1450);
    EXPECT_EQ(calib.mainCamera.packedWidth, 0.25f);  // the tangential coefficient stays
    EXPECT_EQ(calib.auxCamera.cx, record.cxAux);
    const CaliRecord back = caliRecordFromRectify(calib);
    EXPECT_EQ(back.fxMain, 1450);
    EXPECT_EQ(back.fyAux, 2900);

    uint32_t size[2], margin[2];
    caliMapPointRect(1000, 750, size, margin, 1000, 2);
    EXPECT_EQ(margin[0], 52u);
    EXPECT_EQ(margin[1], 48u);
    // The margin is added on both sides: 1000 + 2 * 52 = 1104.
    EXPECT_EQ(size[0], 1104u);
}

TEST(Projection, ShowsPointsWhereTheCameraSeesThem) {
    const Vec3 none(0, 0, 0), quarterTurn(0, 0, 1.5707963267948966), right(4, 0, 0);
    auto at = [&](const Vec3& rotation, const Vec3& translation, const LensModel& lens) {
        // The point (1, 2, 4) with focal length 100 and the centre at 0 lands on (100 * 1 / 4, 100
        // * 2 / 4) = (25, 50).
        return caliProjectPoints({{1, 2, 4}}, rotation, translation, {100, 100}, {0, 0}, lens, 0)[0];
    };
    EXPECT_LT(cv::norm(at(none, none, {}) - cv::Point2d(25, 50)), 1e-9);
    // The rotation comes before the translation: a quarter turn about z makes (1, 2) into (-2, 1),
    // and adding 4 gives (2, 1) at depth 4.
    EXPECT_LT(cv::norm(at(quarterTurn, right, {}) - cv::Point2d(50, 25)), 1e-9);
    const LensModel tangential = {0, 0, 0, 0, 0, 0, 0.01, 0};  // adds p1 (2xy, r^2 + 2y^2)
    // With x = 0.25, y = 0.5 and r^2 = 0.3125 the term adds 0.01 * 0.25 and 0.01 * 0.8125, or 0.25
    // and 0.8125 pixels.
    EXPECT_LT(cv::norm(at(none, none, tangential) - cv::Point2d(25.25, 50.8125)), 1e-9);
}

// Each coefficient has its own power of the radius.
TEST(Rectification, LensTermsBendTheMaps) {
    // The powers are in the order of the terms below: first k1 to k3 with even powers, then the
    // extra radial terms with odd ones.
    const int powers[] = {2, 4, 6, 1, 3, 5};
    for (int k = 0; k < 6; ++k) {
        SCOPED_TRACE(k);
        CaliRecord record = levelRecord();
        float* const terms[] = {&record.k1Main,
                                &record.k2Main,
                                &record.k3Main,
                                record.extraRadialMain,
                                record.extraRadialMain + 1,
                                record.extraRadialMain + 2};
        *terms[k] = 0.1f;
        Maps made;
        ASSERT_EQ(setupA(&made, record), 0u);
        // On the middle row the offset is purely horizontal: (904 - 504) * 4 = 1600. For k1 the
        // squared radius is about 0.304, which moves the point by some 49 pixels.
        const int column = 904;  // 1600 picture pixels right of the centre
        const double radius = 1600.0 / 2900;
        EXPECT_NEAR(made.rectMaps[Maps::MainMapX].at<float>(kWorkH / 2, column),
                    kPictureW / 2 + 1600 * (1 + 0.1 * std::pow(radius, powers[k])), 0.01);
    }
}

// Percentages at tenths of the half diagonal: the corner of the picture takes the last one.
TEST(Rectification, DistortionTablesBendTheCorners) {
    Maps made;
    const LensDistortion distortion = {true, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, -5}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 10}};
    ASSERT_EQ(setupA(&made, levelRecord(), &distortion), 0u);
    // -5 percent pulls the corner inwards by 0.05 * 2016, about 101 pixels. The other table's 10
    // percent pushes it out of the picture, to about row -151.
    EXPECT_NEAR(made.rectMaps[Maps::MainMapX].at<float>(0, 0), 0.05 * kPictureW / 2, 2);
    EXPECT_NEAR(made.rectMaps[Maps::AuxMapY].at<float>(0, 0), -0.1 * kPictureH / 2, 2);
    // Nine tenths out, and half way in, where only the lens model counts.
    EXPECT_NEAR(made.rectMaps[Maps::AuxMapX].at<float>(38, 50), 200 - 0.04 * (kPictureW / 2 - 200), 2);
    // Column 252 times 4 is exactly 1008. Half the radius falls on table entry 5, which is 0 with
    // zeros around it, so no shift is allowed at all.
    EXPECT_EQ(made.rectMaps[Maps::AuxMapX].at<float>(kWorkH / 4, kWorkW / 4), kWorkW);
}

}  // namespace
