// Singular values of matrices of any shape.
#pragma once

#include "core/small_matrix.h"

// a = U * diag(S) * V^T. U is m x n, so with m < n the last n - m singular values are 0 and the last columns of V span
// the null space.
struct SvdMatD {
    MatD U, V;
    VecD S;
};
void caliSvdMatD(SvdMatD& out, const MatD& a);
MatD caliSvdCompose(const SvdMatD& svd);
