// Lenses, projections and the rotations that make two views stereo-rectified.
#pragma once

#include <array>
#include <vector>

#include "calib/rectification.h"
#include "core/small_matrix.h"

// Width or height that a packed calibration value holds, and the tangential coefficient beside it.
int32_t packedSize(float packed);
float packedCoefficient(float packed);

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

// a (m x n, row by row) = U * diag(w) * transposed v, U replacing a, w descending. 0, with a line on standard error,
// when m < n, else 1.
int32_t caliSvdF(float* a, int32_t m, int32_t n, float* w, float* v);
