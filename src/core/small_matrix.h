// Small dense matrices and what the cameras' geometry needs of them: rotations, singular values, linear systems and
// the bookkeeping of least-squares steps. Eigen does the work underneath.
#pragma once

// Apps call from threads with little stack: Eigen takes buffers above 8 KB from the heap. Include this file before any
// of Eigen's, everywhere.
#define EIGEN_STACK_ALLOCATION_LIMIT 8192
#include <Eigen/Core>
#include <cstdint>
#include <vector>

// A matrix that changes its size takes over a new one, by swap() or `= MatD(...)`: when memory is out, one that Eigen
// resizes in place is freed twice.
using MatD = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
using VecD = Eigen::VectorXd;
using Mat3 = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
using Vec3 = Eigen::Vector3d;

// By cofactors; a singular matrix gives the identity.
Mat3 mat3Inverse(const Mat3& a);

// ---- Rotations. A rotation vector is the axis times the angle in radians. ----

Mat3 rodrigues(const Vec3& rotationVector);
// The matrix is first replaced by the nearest rotation.
Vec3 rodriguesInverse(const Mat3& matrix);
// The same for plain numbers, the matrix row by row.
void rodriguesInverse(const double matrix[9], double rotationVector[3]);

// ---- Singular values. a = U * diag(w) * V^T with w falling and not negative. ----

// a (m x n, row by row) becomes U; v is n x n. False, with nothing written, when m < n. A matrix that isn't
// finite gives NaN throughout. For float and double.
template <class T>
bool svdInPlace(T* a, int m, int n, T* w, T* v);

// ---- Linear systems and least-squares steps ----

// Solves a * x = b. False when a is singular; x is then b.
bool caliSolveLinear(const MatD& a, const VecD& b, VecD& x);

// Takes the parameters that the data hardly depend on (diagonal at most 1e-9 of the largest) out of the
// normal equations and lists them, rising.
void caliDropWeakParams(MatD& normal, VecD& right, std::vector<uint32_t>& dropped);
// Puts a 0 back for each of them, so that the step has one entry a parameter again.
void caliExpandStep(const std::vector<uint32_t>& dropped, VecD& step);

// Maps a point through a homography. A point on the line at infinity gives infinite or NaN coordinates.
void caliMapPointH(const Mat3& h, double& x, double& y);
