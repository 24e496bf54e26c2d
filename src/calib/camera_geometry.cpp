// Lenses, projections and rotations.
#include "calib/camera_geometry.h"

#include <Eigen/Geometry>
#include <cmath>

#include "platform/numeric.h"

namespace {

constexpr float kSmallestTranslation = 0.05f;  // anything below is calibration noise

}  // namespace

// Adding a half lets a negative coefficient share the number: 63999.98 gives 640.4998 and so 640,
// leaving -0.02 for packedCoefficient.
int32_t packedSize(float packed) { return saturateToInt<int32_t>(packed / 100.0f + 0.5f); }

float packedCoefficient(float packed) { return packed - 100.0f * static_cast<float>(packedSize(packed)); }

double LensModel::radial(double r2) const {
    const double r = std::sqrt(r2);
    // The even powers are a polynomial in r2; the odd ones share the factor r, so one square root
    // is enough. At the centre the result is 1.
    return 1 + r2 * (k1 + r2 * (k2 + r2 * k3)) + r * (k4 + r2 * (k5 + r2 * k6));
}

cv::Point2d LensModel::tangential(double x, double y) const {
    const double r2 = x * x + y * y;
    return {2 * p1 * x * y + p2 * (r2 + 2 * x * x), p1 * (r2 + 2 * y * y) + 2 * p2 * x * y};
}

LensModel lensModel(const RectifyCamera& camera, const float extraRadial[3]) {
    const float* k = extraRadial;
    const float p1 = packedCoefficient(camera.packedWidth), p2 = packedCoefficient(camera.packedHeight);
    // The braces fill LensModel by position, so this order must follow its fields.
    return {camera.k1, camera.k2, camera.k3, k[0], k[1], k[2], p1, p2};
}

DistortionTable distortionTable(const LensModel& lens, int32_t width, int32_t height, double focal) {
    // std::hypot rounds differently on Arm and x86.
    const double halfDiagonal = std::sqrt(double(width) * width + double(height) * height) / 2;
    DistortionTable table;
    for (int i = 0; i <= 10; ++i) {
        // For 640 x 480 and a focal length of 500, the half diagonal is 400 and the last r is 0.8.
        // With k1 = 0.1 alone, the last value is 100 * 0.064 = 6.4 percent; the first is 0.
        const double r = i / 10.0 * halfDiagonal / focal;
        table[i] = 100 * (lens.radial(r * r) - 1);
    }
    return table;
}

std::vector<cv::Point2d> caliProjectPoints(const std::vector<Vec3>& points, const Vec3& rotation,
                                           const Vec3& translation, const cv::Point2d& focal, const cv::Point2d& centre,
                                           const LensModel& lens, double alpha) {
    const Mat3 turn = rodrigues(rotation);
    std::vector<cv::Point2d> out;
    out.reserve(points.size());
    for (const Vec3& point : points) {
        const Vec3 p = turn * point + translation;
        // Needs a depth other than 0 after the move; points behind the camera are not filtered
        // out.
        const double x = p[0] / p[2], y = p[1] / p[2];
        const cv::Point2d seen = cv::Point2d(x, y) * lens.radial(x * x + y * y) + lens.tangential(x, y);
        // The lens acts on normalised positions, before skew, focal length and centre.
        out.emplace_back(centre.x + focal.x * (seen.x + alpha * seen.y), centre.y + focal.y * seen.y);
    }
    return out;
}

RectifyingRotations rectifyingRotations(const RectifyCalib& calib) {
    // Each view takes half of the rotation r between the cameras: the first turns by r/2, the
    // second by -r/2. The translation belongs to the second camera's frame, so it is turned by the
    // same half.
    const Mat3 half = rodrigues(-0.5 * Eigen::Map<const Eigen::Vector3f>(calib.rotation).cast<double>());
    Vec3 baseline = Eigen::Map<const Eigen::Vector3f>(calib.translation).cast<double>();
    for (double& t : baseline)
        if (std::abs(t) <= kSmallestTranslation) t = 0;
    baseline = half * baseline;

    // The larger component picks the axis; a tie, including no baseline at all, counts as
    // vertical.
    const bool vertical = std::abs(baseline[0]) <= std::abs(baseline[1]);
    const double along = baseline[vertical ? 1 : 0];
    // The axis takes the baseline's sign, so the correction stays below a quarter turn: (-10, 1,
    // 0) is turned towards (-1, 0, 0), not all the way round.
    const Vec3 axis = Vec3::Unit(vertical ? 1 : 0) * (along < 0 ? -1 : 1), across = baseline.cross(axis);
    const double length = across.norm();
    // With length 0 the baseline lies on the axis already, or there is none.
    const Vec3 turn = length == 0 ? Vec3::Zero() : Vec3(across * (std::atan2(length, std::abs(along)) / length));
    const Mat3 align = rodrigues(turn);
    // Both views get the same align on top of their halves, so they stay parallel to each other.
    return {align * half.transpose(), align * half, vertical};
}
