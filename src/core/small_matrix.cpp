// The small-matrix toolkit.
#include "core/small_matrix.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <Eigen/SVD>
#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Below this a determinant or a rotation's angle counts as zero.
constexpr double kSmallestScale = 2.220446049250313e-16;

// Row by row, as the callers' plain buffers are laid out.
template <class T>
using Dynamic = Eigen::Matrix<T, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

}  // namespace

Mat3 mat3Inverse(const Mat3& a) {
    Mat3 inverse;
    bool invertible;
    // The limit on the determinant is absolute: 1e-6 times the identity has the determinant 1e-18
    // and counts as singular.
    a.computeInverseWithCheck(inverse, invertible, kSmallestScale);
    return invertible ? inverse : Mat3::Identity();
}

Mat3 rodrigues(const Vec3& r) {
    const double angle = r.norm();
    // Also keeps the division by the angle below from meeting zero.
    if (angle < kSmallestScale) return Mat3::Identity();
    return Eigen::AngleAxisd(angle, r / angle).toRotationMatrix();
}

Vec3 rodriguesInverse(const Mat3& matrix) {
    Mat3 u = matrix, v;
    Vec3 w;
    svdInPlace(u.data(), 3, 3, w.data(), v.data());
    // Leaving out the singular values removes scaling and shear.
    const Mat3 r = u * v.transpose();

    // The differences across the diagonal are the unit axis times 2 * sin(angle). A quarter turn
    // about z gives (0, 0, 2), so sine = 1 and the result is (0, 0, pi / 2).
    const Vec3 axis(r(2, 1) - r(1, 2), r(0, 2) - r(2, 0), r(1, 0) - r(0, 1));
    // Rounding can push the cosine slightly past 1, where acos would give NaN.
    const double sine = axis.norm() / 2, cosine = std::clamp((r.trace() - 1) / 2, -1.0, 1.0);
    const double angle = std::acos(cosine);
    // Written with a negation so that a NaN takes this branch and shows in the result instead of
    // passing for no rotation.
    if (!(sine < 1e-5)) return axis * (angle / (2 * sine));
    if (cosine > 0) return Vec3::Zero();
    // Half a turn: the axis' signs follow from the products in the matrix.
    auto half = [](double diagonal) { return std::sqrt(std::max((diagonal + 1) / 2, 0.0)); };
    // At half a turn the matrix is 2 * a * a^T - 1, so the diagonal gives the sizes and the first
    // row the signs relative to x, which is taken as not negative.
    Vec3 a(half(r(0, 0)), half(r(1, 1)) * (r(0, 1) < 0 ? -1 : 1), half(r(2, 2)) * (r(0, 2) < 0 ? -1 : 1));
    // With x near 0 the first row says little about signs, so r(1, 2) decides. For the axis (0,
    // 0.6, -0.8) the line above yields (0, 0.6, 0.8), but r(1, 2) = -0.96, so z is flipped.
    if (a[0] < std::abs(a[1]) && a[0] < std::abs(a[2]) && (r(1, 2) > 0) != (a[1] * a[2] > 0)) a[2] = -a[2];
    return a * (angle / a.norm());
}

void rodriguesInverse(const double matrix[9], double rotationVector[3]) {
    Eigen::Map<Vec3>{rotationVector} = rodriguesInverse(Mat3(Eigen::Map<const Mat3>(matrix)));
}

template <class T>
bool svdInPlace(T* a, int m, int n, T* w, T* v) {
    if (m < n) return false;
    if (n < 1) return true;
    Eigen::Map<Dynamic<T>> u(a, m, n), right(v, n, n);
    Eigen::Map<Eigen::Matrix<T, Eigen::Dynamic, 1>> values(w, n);
    const Eigen::JacobiSVD<Dynamic<T>> svd(u, Eigen::ComputeThinU | Eigen::ComputeThinV);
    if (svd.info() == Eigen::Success) {
        // The decomposition keeps its own results, so U may overwrite the input that u maps.
        u = svd.matrixU(), values = svd.singularValues(), right = svd.matrixV();
    } else {
        constexpr T kNaN = std::numeric_limits<T>::quiet_NaN();
        u.setConstant(kNaN), values.setConstant(kNaN), right.setConstant(kNaN);
    }
    return true;
}

// The template's body is in this source file, so other files can link only to these two types.
template bool svdInPlace<float>(float*, int, int, float*, float*);
template bool svdInPlace<double>(double*, int, int, double*, double*);

bool caliSolveLinear(const MatD& a, const VecD& b, VecD& x) {
    const int n = static_cast<int>(a.rows());
    MatD lu = a;
    VecD scale(n), y = b;
    // Set before the first return, so that a singular system leaves b in x.
    x = VecD(b);
    for (int i = 0; i < n; ++i) {
        const double largest = lu.row(i).cwiseAbs().maxCoeff();
        if (largest == 0) return false;
        // Pivots are compared relative to their row's largest entry; multiplying an equation by
        // 1000 doesn't change which row is chosen.
        scale[i] = 1 / largest;
    }
    for (int k = 0; k < n; ++k) {
        int pivot = k;
        double best = 0;
        for (int i = k; i < n; ++i) {
            const double size = scale[i] * std::abs(lu(i, k));
            if (size > best) best = size, pivot = i;
        }
        if (best == 0) return false;
        if (pivot != k) {
            lu.row(pivot).swap(lu.row(k));
            std::swap(y[pivot], y[k]);
            // One direction is enough: scale[k] isn't read again after step k.
            scale[pivot] = scale[k];
        }
        for (int i = k + 1; i < n; ++i) {
            const double factor = lu(i, k) / lu(k, k);
            // The entries below the pivot keep their old values instead of zeros; back
            // substitution reads only those right of the diagonal.
            for (int j = k + 1; j < n; ++j) lu(i, j) -= factor * lu(k, j);
            y[i] -= factor * y[k];
        }
    }
    for (int i = n - 1; i >= 0; --i) {
        for (int j = i + 1; j < n; ++j) y[i] -= lu(i, j) * y[j];
        y[i] /= lu(i, i);
    }
    x = y;
    return true;
}

void caliDropWeakParams(MatD& normal, VecD& right, std::vector<uint32_t>& dropped) {
    const int n = static_cast<int>(normal.rows());
    double largest = 0;
    for (int i = 0; i < n; ++i) largest = std::max(largest, normal(i, i));
    dropped.clear();
    std::vector<int> kept;
    for (int i = 0; i < n; ++i) {
        // With a largest entry of 1e6 the limit is 1e-3. If the whole diagonal is 0, each
        // parameter is dropped and the system becomes empty.
        if (normal(i, i) <= 1e-9 * largest)
            dropped.push_back(i);
        else
            kept.push_back(i);
    }
    if (dropped.empty()) return;
    const int k = static_cast<int>(kept.size());
    MatD smaller(k, k);
    VecD shorter(k);
    for (int r = 0; r < k; ++r) {
        for (int c = 0; c < k; ++c) smaller(r, c) = normal(kept[r], kept[c]);
        shorter[r] = right[kept[r]];
    }
    normal.swap(smaller);
    right.swap(shorter);
}

void caliExpandStep(const std::vector<uint32_t>& dropped, VecD& step) {
    if (dropped.empty()) return;
    VecD full(step.size() + dropped.size());
    size_t next = 0;
    for (int i = 0, from = 0; i < full.size(); ++i) {
        // Relies on the list being in rising order: dropped = {1} and step = (5, 7) give (5, 0,
        // 7).
        const bool skip = next < dropped.size() && dropped[next] == static_cast<uint32_t>(i);
        full[i] = skip ? 0 : step[from++];
        next += skip;
    }
    step.swap(full);
}

void caliMapPointH(const Mat3& h, double& x, double& y) {
    const Vec3 p = h * Vec3(x, y, 1);
    const double scale = 1 / p[2];
    x = p[0] * scale;
    y = p[1] * scale;
}
