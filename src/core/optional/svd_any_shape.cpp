#include "core/optional/svd_any_shape.h"

#include <algorithm>

void caliSvdMatD(SvdMatD& out, const MatD& a) {
    // Rows of zeros make a wide matrix square and change neither V nor the singular values.
    const Eigen::Index n = a.cols();
    MatD u = MatD::Zero(std::max(a.rows(), n), n), v(n, n);
    VecD w(n);
    u.topRows(a.rows()) = a;
    svdInPlace(u.data(), static_cast<int>(u.rows()), static_cast<int>(n), w.data(), v.data());
    out = {MatD(u.topRows(a.rows())), std::move(v), std::move(w)};
}

MatD caliSvdCompose(const SvdMatD& svd) { return svd.U * svd.S.asDiagonal() * svd.V.transpose(); }
