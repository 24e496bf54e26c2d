// Matrices of 3 x 3 and vectors of 3, row by row, for homographies and rotations.
#pragma once

#include "core/small_matrix.h"

#include <Eigen/LU>

using KxMatrix3 = Mat3;
using KxVector3 = Vec3;
using KxMatrix3f = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;
using KxVector3f = Eigen::Vector3f;

// A singular matrix gives the identity. The result must not be the operand.
inline void kxMatrix3fInverse(const KxMatrix3f* m, KxMatrix3f* inverse) {
    bool invertible;
    m->computeInverseWithCheck(*inverse, invertible, 2.220446e-16f);
    if (!invertible) inverse->setIdentity();
}
