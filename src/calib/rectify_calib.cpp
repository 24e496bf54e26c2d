// The calibration adapted to a picture, and the size that the rectified view needs.
#include "calib/rectify_calib.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "calib/calibration_data.h"
#include "calib/camera_geometry.h"
#include "platform/numeric.h"

namespace {

// Inverts the lens: the direction (x, y, 1) that a pixel of the first camera sees.
Vec3 undistort(const RectifyCalib& calib, double u, double v) {
    const RectifyCamera& c = calib.mainCamera;
    const LensModel lens = lensModel(c, calib.extraRadialMain);
    // Skew is removed before the lens is inverted and added again to the result, since the lens
    // model works on coordinates without it.
    const double y0 = (v - c.cy) / c.fy, x0 = (u - c.cx) / c.fx - c.skew * y0;
    double x = x0, y = y0;
    // Fixed-point iteration: the factor and shift at the last estimate correct the measured point.
    // With k1 = -0.1 alone and x0 = 0.5, x goes to 0.5128, then 0.5135, and settles. There is no
    // test for convergence; caliRectifiedSize rejects results that are not finite.
    for (int i = 0; i < 20; ++i) {
        const double f = lens.radial(x * x + y * y);
        const cv::Point2d moved = lens.tangential(x, y);
        x = (x0 - moved.x) / f;
        y = (y0 - moved.y) / f;
    }
    return {x + c.skew * y, y, 1};
}

}  // namespace

// The record holds no Euler angles, so eulerAngles stay 0. They have to be set before
// caliPrepareRectCalib gets an angle offset, because it then rebuilds the rotation from them.
RectifyCalib caliRectifyFromRecord(const CaliRecord& r) {
    RectifyCalib out = {};
    // clang-format off
    out.mainCamera = {r.fxMain, r.fyMain, r.cxMain, r.cyMain, 0,
                      r.k1Main, r.k2Main, r.k3Main, r.packedWidthMain, r.packedHeightMain};
    out.auxCamera = {r.fxAux, r.fyAux, r.cxAux, r.cyAux, 0,
                     r.k1Aux, r.k2Aux, r.k3Aux, r.packedWidthAux, r.packedHeightAux};
    // clang-format on
    std::copy_n(r.rotation, 3, out.rotation);
    std::copy_n(r.translation, 3, out.translation);
    std::copy_n(r.extraRadialMain, 3, out.extraRadialMain);
    std::copy_n(r.extraRadialAux, 3, out.extraRadialAux);
    return out;
}

void caliPrepareRectCalib(const RectifyCalib& src, const RectifyParams& params, RectifyCalib* out) {
    *out = src;
    // Read before adapt runs: when out is &src, adapt removes the packed sizes from src too. The
    // main camera's width decides for both cameras.
    const bool sized = packedSize(src.mainCamera.packedWidth) != 0;
    // The cut is in camera pixels and so comes before the scale: calibrated width 4000, picture
    // 3840, cx 2010 and scale 0.5 give (2010 - 80) * 0.5 = 965. A picture larger than the
    // calibrated size makes the cut negative and moves the centre outwards.
    auto adapt = [&](RectifyCamera& c, int32_t width, int32_t height, float scale) {
        auto centre = [&](float at, float packed, int32_t size) {
            const int64_t cut = sized ? (int64_t(packedSize(packed)) - size) / 2 : 0;
            return (at - static_cast<float>(cut)) * scale;
        };
        c.cx = centre(c.cx, c.packedWidth, width);
        c.cy = centre(c.cy, c.packedHeight, height);
        c.fx *= scale;
        c.fy *= scale;
        // Must follow the centres, which need the sizes. With the sizes gone, the map builders do
        // not shift the principal points a second time.
        c.packedWidth = packedCoefficient(c.packedWidth);
        c.packedHeight = packedCoefficient(c.packedHeight);
    };
    adapt(out->mainCamera, params.mainCamWidth, params.mainCamHeight, params.mainScale);
    adapt(out->auxCamera, params.auxCamWidth, params.auxCamHeight, params.auxScale);

    const float* offset = params.angleOffset;
    // Without a real offset the rotation vector stays exactly as calibrated, instead of passing
    // through Euler angles.
    if (std::any_of(offset, offset + 3, [](float a) { return std::abs(a) > 1e-7f; })) {
        double angles[3], rotation[3];
        // The sum is stored as well, so that angles and rotation agree. Preparing the result once
        // more would add the offset again.
        for (int i = 0; i < 3; ++i) angles[i] = out->eulerAngles[i] += offset[i];
        caliEulerToRotVec(angles, rotation);
        for (int i = 0; i < 3; ++i) out->rotation[i] = static_cast<float>(rotation[i]);
    }
}

// Lens coefficients work in units of the focal length and need no scaling. Packed sizes are not
// scaled either, so calib should have been through caliPrepareRectCalib.
RectifyCalib caliScaleRectCalib(const RectifyCalib& calib, float factor) {
    RectifyCalib out = calib;
    for (RectifyCamera* c : {&out.mainCamera, &out.auxCamera})
        for (float* value : {&c->fx, &c->fy, &c->cx, &c->cy}) *value *= factor;
    return out;
}

uint32_t caliRectifiedSize(const RectifyCalib* calib, int32_t width, int32_t height, uint32_t* outWidth,
                           uint32_t* outHeight) {
    if (!calib || !outWidth || !outHeight || width < 1 || height < 1) return QVX_BAD_ARGUMENT;
    const double right = width - 1, bottom = height - 1;
    // Corners, then the middles of the sides: some lenses see farther there.
    std::vector<Vec3> rim;
    // clang-format off
    for (const auto& [x, y] : {std::pair{0.0, 0.0}, {right, 0.0}, {right, bottom}, {0.0, bottom},
                               {0.0, bottom / 2}, {right, bottom / 2}, {right / 2, 0.0}, {right / 2, bottom}})
        // clang-format on
        rim.push_back(undistort(*calib, x, y));
    // Only differences between the projected points matter, hence the principal point at 0, 0.
    const Vec3 turn = rodriguesInverse(rectifyingRotations(*calib).first);
    const std::vector<cv::Point2d> p = caliProjectPoints(
        rim, turn, Vec3::Zero(), {calib->mainCamera.fx, calib->mainCamera.fy}, {0, 0}, LensModel{}, 0);
    // A little more than they span, so that the whole picture fits.
    const double wide = 1.03 * std::max({p[2].x - p[0].x, p[1].x - p[3].x, p[5].x - p[4].x});
    // Both diagonals are tried because a rolled view makes one of them span more than the other;
    // the last term compares the middles of opposite sides.
    const double high = 1.03 * std::max({p[2].y - p[0].y, p[3].y - p[1].y, p[7].y - p[6].y});
    const double most = 4.0 * std::max(width, height);
    const cv::Point2d sum = std::accumulate(p.begin(), p.end(), cv::Point2d());
    // The sum exposes a single bad coordinate among the eight points, which std::max could pass
    // over. The limits keep the conversion to integers in range and the result at 8 or more.
    // Rounding down uses up part of the surplus: a span of 1000 becomes 1030, then 1024.
    if (!std::isfinite(sum.x + sum.y) || wide < 8 || wide > most || high < 8 || high > most) return QVX_NOT_READY;
    *outWidth = static_cast<uint32_t>(wide) & ~7u;
    *outHeight = static_cast<uint32_t>(high) & ~7u;
    return QVX_OK;
}

void caliSizeForTilt(uint32_t width, uint32_t height, uint32_t outSize[2], uint32_t margin[2], float focal,
                     float angle) {
    const double a = angle / 180 * kRectifyPi;
    const uint32_t size[2] = {width, height};
    // Follows the top left corner through a tilt about both axes, which for a positive angle
    // drives it outwards. 640 x 480 with focal length 500 and 2 degrees moves it to about (-31.3,
    // -27.9), so the margins are 32 and 28 and the size becomes 704 x 536.
    const Vec3 corner = rodrigues({a, -a, 0}) * Vec3(-double(width / 2) / focal, -double(height / 2) / focal, 1);
    for (int i = 0; i < 2; ++i) {
        const double moved = focal * (corner[i] / corner[2]) + size[i] / 2;
        // Without a tilt the corner stays at 0, and the 1 added here is rounded away to a margin
        // of 0.
        margin[i] = saturateToInt<uint32_t>(std::abs(moved) + 1) & ~1u;
        outSize[i] = size[i] + 2 * margin[i];
    }
}
