// Lenses, projections and the rotations that make two views stereo-rectified.
#pragma once

#include <array>
#include <opencv2/core.hpp>
#include <vector>

#include "calib/rectify_calib.h"
#include "core/small_matrix.h"

// Width or height that a packed calibration value holds, and the tangential coefficient beside it.
int32_t packedSize(float packed);
float packedCoefficient(float packed);

// Radial factor at radius r, in focal lengths from the principal point:
// 1 + k4 r + k1 r^2 + k5 r^3 + k2 r^4 + k6 r^5 + k3 r^6. p1, p2: tangential, as Brown and Conrady have them; the
// maps leave them out.
struct LensModel {
    double k1, k2, k3, k4, k5, k6, p1, p2;
    double radial(double r2) const;                    // r2: squared radius
    cv::Point2d tangential(double x, double y) const;  // what p1 and p2 add to a position
};

LensModel lensModel(const RectifyCamera& camera, const float extraRadial[3]);

// By how many percent a lens moves points outwards, at tenths of a picture's half diagonal. focal in pixels.
using DistortionTable = std::array<double, 11>;
DistortionTable distortionTable(const LensModel& lens, int32_t width, int32_t height, double focal);

// Where a camera with this lens shows the points after turning them by a rotation vector and moving them. alpha is
// the camera's skew.
std::vector<cv::Point2d> caliProjectPoints(const std::vector<Vec3>& points, const Vec3& rotation,
                                           const Vec3& translation, const cv::Point2d& focal, const cv::Point2d& centre,
                                           const LensModel& lens, double alpha);

struct RectifyingRotations {
    Mat3 first, second;
    bool baselineVertical;
};
// The turns after which the second camera sits exactly beside (or above) the first and both look the same way.
// Without a baseline they only undo the rotation between the cameras.
RectifyingRotations rectifyingRotations(const RectifyCalib& calib);
