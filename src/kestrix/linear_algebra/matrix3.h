// Matrices of 3 x 3 and vectors of 3, row by row, for homographies and rotations. Results must not be operands, but for
// kxMatrix3Add.
#pragma once

#include "core/small_matrix.h"

#include <Eigen/LU>
#include <limits>

using KxMatrix3 = Mat3;
using KxVector3 = Vec3;
using KxMatrix3f = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;
using KxVector3f = Eigen::Vector3f;

inline void kxMatrix3Zero(KxMatrix3* m) { m->setZero(); }
inline void kxMatrix3fZero(KxMatrix3f* m) { m->setZero(); }
inline void kxMatrix3Identity(KxMatrix3* m) { m->setIdentity(); }
inline void kxMatrix3fIdentity(KxMatrix3f* m) { m->setIdentity(); }
inline void kxMatrix3Transpose(const KxMatrix3* m, KxMatrix3* t) { *t = m->transpose(); }
inline void kxMatrix3fTranspose(const KxMatrix3f* m, KxMatrix3f* t) { *t = m->transpose(); }
inline double kxMatrix3Det(const KxMatrix3* m) { return m->determinant(); }
inline float kxMatrix3fDet(const KxMatrix3f* m) { return m->determinant(); }
inline void kxMatrix3Mul(const KxMatrix3* a, const KxMatrix3* b, KxMatrix3* c) { c->noalias() = *a * *b; }
inline void kxMatrix3fMul(const KxMatrix3f* a, const KxMatrix3f* b, KxMatrix3f* c) { c->noalias() = *a * *b; }
inline void kxMatrix3Add(const KxMatrix3* a, const KxMatrix3* b, KxMatrix3* c) { *c = *a + *b; }
inline void kxMatrix3MulVector(const KxMatrix3* m, const KxVector3* x, KxVector3* y) { y->noalias() = *m * *x; }
inline void kxMatrix3fMulVector(const KxMatrix3f* m, const KxVector3f* x, KxVector3f* y) { y->noalias() = *m * *x; }
inline double kxVector3Dot(const KxVector3* a, const KxVector3* b) { return a->dot(*b); }
inline float kxVector3fDot(const KxVector3f* a, const KxVector3f* b) { return a->dot(*b); }

// A singular matrix gives the identity.
inline void kxMatrix3Inverse(const KxMatrix3* m, KxMatrix3* inverse) { *inverse = mat3Inverse(*m); }
inline void kxMatrix3fInverse(const KxMatrix3f* m, KxMatrix3f* inverse) {
    bool invertible;
    m->computeInverseWithCheck(*inverse, invertible, 2.220446e-16f);
    if (!invertible) inverse->setIdentity();
}

// Singular values below 1e-5 of the largest count as 0.
void kxMatrix3PseudoInverse(const KxMatrix3* a, KxMatrix3* inverse);
