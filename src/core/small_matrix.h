// Small dense matrices and what the cameras' geometry needs of them: 3 x 3 arithmetic, rotations, singular
// values, linear systems and the bookkeeping of least-squares steps. Eigen does the work underneath.
#pragma once

#include <Eigen/Core>
#include <cmath>
#include <cstdint>
#include <vector>

using MatD = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
using VecD = Eigen::Matrix<double, Eigen::Dynamic, 1>;
using MatF = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

// Below this a determinant or a rotation's angle counts as zero.
constexpr double kSmallestScale = 2.220446049250313e-16;

// ---- 3 x 3 matrices as nine numbers, row by row; outputs don't overlap inputs. T is float or double. ----

template <class T>
void mat3Identity(T out[9]) {
    for (int i = 0; i < 9; ++i) out[i] = i % 4 == 0 ? T(1) : T(0);
}

template <class T>
void mat3Transpose(const T a[9], T out[9]) {
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c) out[3 * c + r] = a[3 * r + c];
}

template <class T>
void mat3Mul(const T a[9], const T b[9], T out[9]) {
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c)
            out[3 * r + c] = a[3 * r] * b[c] + a[3 * r + 1] * b[3 + c] + a[3 * r + 2] * b[6 + c];
}

template <class T>
void mat3MulVec(const T a[9], const T v[3], T out[3]) {
    for (int r = 0; r < 3; ++r) out[r] = a[3 * r] * v[0] + a[3 * r + 1] * v[1] + a[3 * r + 2] * v[2];
}

// By cofactors; a singular matrix gives the identity.
template <class T>
void mat3Inverse(const T a[9], T out[9]) {
    const T c0 = a[4] * a[8] - a[5] * a[7], c1 = a[5] * a[6] - a[3] * a[8], c2 = a[3] * a[7] - a[4] * a[6];
    const T det = a[0] * c0 + a[1] * c1 + a[2] * c2;
    if (!(std::abs(det) > kSmallestScale)) return mat3Identity(out);
    const T s = 1 / det;
    out[0] = c0 * s, out[1] = (a[2] * a[7] - a[1] * a[8]) * s, out[2] = (a[1] * a[5] - a[2] * a[4]) * s;
    out[3] = c1 * s, out[4] = (a[0] * a[8] - a[2] * a[6]) * s, out[5] = (a[2] * a[3] - a[0] * a[5]) * s;
    out[6] = c2 * s, out[7] = (a[1] * a[6] - a[0] * a[7]) * s, out[8] = (a[0] * a[4] - a[1] * a[3]) * s;
}

template <class T>
void vec3Cross(const T a[3], const T b[3], T out[3]) {
    out[0] = a[1] * b[2] - a[2] * b[1];
    out[1] = a[2] * b[0] - a[0] * b[2];
    out[2] = a[0] * b[1] - a[1] * b[0];
}

// A zero vector has no direction: it gives NaN. out may be v.
template <class T>
void vec3Normalize(const T v[3], T out[3]) {
    const T length = std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
    for (int i = 0; i < 3; ++i) out[i] = v[i] / length;
}

// ---- Rotations. A rotation vector is the axis times the angle in radians. For float and double. ----

template <class T>
void rodrigues(const T rotationVector[3], T matrix[9]);

// The matrix is first replaced by the nearest rotation.
template <class T>
void rodriguesInverse(const T matrix[9], T rotationVector[3]);

// ---- Singular values. a = U * diag(w) * V^T with w falling and not negative. ----

// a (m x n, row by row) becomes U; v is n x n. False, with nothing written, when m < n. A matrix that isn't
// finite gives NaN throughout. For float and double.
template <class T>
bool svdInPlace(T* a, int m, int n, T* w, T* v);

// The same for any shape: U is m x n, so with m < n the last n - m singular values are 0 and the last
// columns of V span the null space.
struct SvdMatD {
    MatD U, V;
    VecD S;
};
void caliSvdMatD(SvdMatD& out, const MatD& a);
MatD caliSvdCompose(const SvdMatD& svd);

// ---- Linear systems and least-squares steps ----

// Solves a * x = b. False when a is singular; x is then b.
bool caliSolveLinear(const MatD& a, const VecD& b, VecD& x);

// Takes the parameters that the data hardly depend on (diagonal at most 1e-9 of the largest) out of the
// normal equations and lists them, rising.
void dropWeakParams(MatD& normal, VecD& right, std::vector<uint32_t>& dropped);
// Puts a 0 back for each of them, so that the step has one entry a parameter again.
void expandStep(const std::vector<uint32_t>& dropped, VecD& step);

// Maps a point through a homography. A point on the line at infinity gives infinite or NaN coordinates.
template <class Matrix3>
void caliMapPointH(const Matrix3& h, double& x, double& y) {
    const double u = h(0, 0) * x + h(0, 1) * y + h(0, 2);
    const double v = h(1, 0) * x + h(1, 1) * y + h(1, 2);
    const double scale = 1 / (h(2, 0) * x + h(2, 1) * y + h(2, 2));
    x = u * scale;
    y = v * scale;
}
