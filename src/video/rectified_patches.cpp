// Rectifies and samples the patches. Only their own pixels are worked out, never a whole frame.
#include "video/rectified_patches.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "platform/image_desc.h"
#include "video/optional/frame_colours.h"

namespace {

constexpr int kIterations = 20;
constexpr double kSmallestDeterminant = 1e-10;
constexpr int kLongestRow = (16 << (FocusDistContext::kMaxLevels - 1)) + FocusDistContext::kBlock;

// The two cameras' values stand at 0 .. 9 and 10 .. 19.
DistRectification::Camera cameraOf(const float* v) {
    // Tangential terms are what a packed value holds beside whole hundreds.
    auto tangential = [](float packed) { return packed - 100 * std::round(packed / 100); };
    DistRectification::Camera camera;
    camera.intrinsics << v[0], v[4], v[2], 0, v[1], v[3], 0, 0, 1;
    const float distortion[5] = {v[5], v[6], tangential(v[8]), tangential(v[9]), v[7]};
    std::copy_n(distortion, 5, camera.distortion);
    return camera;
}

// Undoes the lens distortion of a point at focal length 1.
template <class T>
void undistort(const float (&d)[5], T& x, T& y) {
    const T x0 = x, y0 = y, k1 = d[0], k2 = d[1], p1 = d[2], p2 = d[3], k3 = d[4];
    for (int i = 0; i < kIterations; ++i) {
        const T r2 = x * x + y * y, radial = 1 + r2 * (k1 + r2 * (k2 + r2 * k3));
        const T dx = 2 * p1 * x * y + p2 * (r2 + 2 * x * x), dy = p1 * (r2 + 2 * y * y) + 2 * p2 * x * y;
        x = (x0 - dx) / radial;
        y = (y0 - dy) / radial;
    }
}

// The vertical focal length, smaller where the lens draws the corners in.
double focalFor(const DistRectification::Camera& camera, const ImageDesc& frame) {
    const double f = camera.intrinsics(1, 1), k1 = camera.distortion[0];
    const double corner = double(frame.width) * frame.width + double(frame.height) * frame.height;
    return k1 >= 0 ? f : f * (1 + k1 * corner / (4 * f * f));
}

// How far the frame's middle lies from the middle of its rectified corners.
Eigen::Vector2d offCentre(const DistRectification::Camera& camera, const ImageDesc& frame, double focal) {
    const Mat3& k = camera.intrinsics;
    const double right = frame.width - 1, bottom = frame.height - 1;
    Eigen::Vector2d mean(0, 0);
    for (const auto& corner : {Eigen::Vector2d(0, 0), {right, 0}, {right, bottom}, {0, bottom}}) {
        double y = (corner[1] - k(1, 2)) / k(1, 1), x = (corner[0] - k(0, 2)) / k(0, 0) - k(0, 1) * y;
        undistort(camera.distortion, x, y);
        const Vec3 ray = camera.rotation * Vec3(x + k(0, 1) * y, y, 1);
        mean += ray.head<2>() / ray[2] * (focal / 4);
    }
    return Eigen::Vector2d(right, bottom) / 2 - mean;
}

// Reads the frame at each position: `at` plus the column and the row times their steps, in the rectified view.
void samplePatch(const ImageDesc& frame, const DistRectification::Camera& camera, const Vec3& at,
                 const Vec3& columnStep, const Vec3& rowStep, DistReadRow read, DistPatch& patch) {
    const Vec3 start = camera.toRay * at, across = camera.toRay * columnStep, down = camera.toRay * rowStep;
    const Mat3& k = camera.intrinsics;
    const float fx = float(k(0, 0)), fy = float(k(1, 1)), cx = float(k(0, 2)), cy = float(k(1, 2));
    const float k1 = camera.distortion[0], k2 = camera.distortion[1], k3 = camera.distortion[4];
    const float p1 = camera.distortion[2], p2 = camera.distortion[3];
    float u[kLongestRow], v[kLongestRow];
    for (int row = 0; row < patch.height; ++row) {
        const Vec3 first = start + row * down;
        for (int i = 0; i < patch.width; ++i) {
            const double z = first[2] + i * across[2];
            const float x = float((first[0] + i * across[0]) / z), y = float((first[1] + i * across[1]) / z);
            const float r2 = x * x + y * y, radial = 1 + r2 * (k1 + r2 * (k2 + r2 * k3));
            u[i] = fx * (x * radial + 2 * p1 * x * y + p2 * (r2 + 2 * x * x)) + cx;
            v[i] = fy * (y * radial + p1 * (r2 + 2 * y * y) + 2 * p2 * x * y) + cy;
        }
        read(frame, u, v, patch.width, patch.pixels.data() + size_t(row) * patch.width);
    }
}

}  // namespace

DistRectification bkvdDistStereoRectify(const float v[32], const ImageDesc& main, const ImageDesc& aux) {
    DistRectification r;
    r.main = cameraOf(v);
    r.aux = cameraOf(v + 10);
    const Vec3 rotation(v[20], v[21], v[22]), translation(v[26], v[27], v[28]);

    // Each camera turns half the way, then both together until they stand beside or above each other.
    const Mat3 half = rodrigues(-0.5 * rotation);
    const Vec3 t = half * translation;
    Vec3 axis = std::abs(t[0]) > std::abs(t[1]) ? Vec3(1, 0, 0) : Vec3(0, 1, 0);
    if (axis.dot(t) < 0) axis = -axis;
    const Vec3 turn = t.cross(axis);
    const double length = turn.norm();
    const Mat3 both =
        length > 0 ? rodrigues(turn / length * std::acos(std::min(axis.dot(t) / t.norm(), 1.0))) : Mat3::Identity();
    r.main.rotation = both * half.transpose();
    r.aux.rotation = both * half;

    const double focal = std::max(focalFor(r.main, main), focalFor(r.aux, aux));
    const Eigen::Vector2d centre = (offCentre(r.main, main, focal) + offCentre(r.aux, aux, focal)) / 2;
    r.newIntrinsics << focal, 0, centre[0], 0, focal, centre[1], 0, 0, 1;
    r.baseline = r.newIntrinsics * translation;
    for (auto* camera : {&r.main, &r.aux}) camera->toRay = mat3Inverse(r.newIntrinsics * camera->rotation);
    return r;
}

DistPoint bkvdDistRectifyPoint(DistPoint point, const DistRectification& r) {
    const Mat3 &k = r.main.intrinsics, &n = r.main.toRay;
    float x = float((point.x - k(0, 2)) / k(0, 0)), y = float((point.y - k(1, 2)) / k(1, 1));
    undistort(r.main.distortion, x, y);
    // The position whose ray is (x, y, 1): two lines that cross.
    const Eigen::RowVector3d p = n.row(0) - double(x) * n.row(2), q = n.row(1) - double(y) * n.row(2);
    const double determinant = p[0] * q[1] - p[1] * q[0];
    if (!(determinant >= kSmallestDeterminant)) return point;
    return {saturateToInt<int32_t>(std::round((p[1] * q[2] - p[2] * q[1]) / determinant)),
            saturateToInt<int32_t>(std::round((p[2] * q[0] - p[0] * q[2]) / determinant))};
}

void bkvdDistReadGray(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    if (isRgb24(frame.format)) return readRgbAsGray(frame, x, y, count, out);
    readPositions(frame, x, y, count, out, [&](int column, int row) { return meanOfFour(frame, column, row); });
}

void bkvdDistRectifyPyramid(FocusDistContext* context, DistPoint point, DistReadRow read) {
    const DistRectification r = bkvdDistStereoRectify(context->working, context->main, context->aux);
    if (context->depthScale < 1) context->depthScale = float(r.baseline.cwiseAbs().maxCoeff() / 10);

    // A thing seen by the second camera lies this way from where the main one sees it.
    const bool sideways = std::abs(r.baseline[0]) > std::abs(r.baseline[1]);
    const bool forward = r.baseline[sideways ? 0 : 1] > 0;
    const Vec3 along = (forward ? 1 : -1) * (sideways ? Vec3(1, 0, 0) : Vec3(0, 1, 0));
    const Vec3 cross = sideways ? Vec3(0, 1, 0) : Vec3(1, 0, 0);

    const DistPoint at = bkvdDistRectifyPoint(point, r);
    const Vec3 centre(at.x, at.y, 1);
    constexpr int kMiddle = (FocusDistContext::kBlock - 1) / 2;
    for (int level = 0; level < context->levels; ++level) {
        const int step = 1 << (context->levels - 1 - level);
        const Vec3 columnStep = step * along, rowStep = step * cross;
        const Vec3 stripStart = centre - kMiddle * (columnStep + rowStep);
        // Backwards the template's middle is the other of its two middle columns.
        const Vec3 templateStart = forward ? stripStart : Vec3(stripStart - columnStep);
        samplePatch(context->main, r.main, templateStart, columnStep, rowStep, read, context->templates[level]);
        samplePatch(context->aux, r.aux, stripStart, columnStep, rowStep, read, context->strips[level]);
    }
}
