// Decompositions, rotations and linear systems of the small-matrix toolkit.
#include "core/small_matrix.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "core/optional/svd_any_shape.h"

namespace {

// Checks decompositions, rotations and linear solvers mostly by putting their results back into
// the defining equation, so the tests do not depend on stored numbers or on the free choice of
// signs. Random matrices come from a generator with its default seed and are the same in each run.
// Small hand-made matrices cover the degenerate cases, where the exact fallback result is part of
// the contract.
MatD randomMatrix(int rows, int cols, std::mt19937& random) {
    std::uniform_real_distribution<double> number(-1, 1);
    return MatD::NullaryExpr(rows, cols, [&] { return number(random); });
}

TEST(SmallMatrix, SvdGivesTheMatrixBackInEveryShape) {
    std::mt19937 random;
    for (const auto& size : {std::pair<int, int>{3, 3}, {8, 9}, {20, 6}, {1, 1}}) {
        const MatD a = randomMatrix(size.first, size.second, random);
        SvdMatD svd;
        caliSvdMatD(svd, a);
        ASSERT_EQ(svd.V.rows(), size.second);
        EXPECT_LT((caliSvdCompose(svd) - a).cwiseAbs().maxCoeff(), 1e-13);
        EXPECT_LT((svd.V.transpose() * svd.V - MatD::Identity(size.second, size.second)).norm(), 1e-13);
        for (int i = 1; i < svd.S.size(); ++i) EXPECT_GE(svd.S[i - 1], svd.S[i]);
        if (size.first < size.second) {
            // With 8 rows and 9 columns there still are nine singular values and a full 9 x 9 V.
            // The last value is zero, and its column spans the null space of the matrix.
            EXPECT_NEAR(svd.S[8], 0, 1e-14);
            EXPECT_LT((a * svd.V.col(8)).norm(), 1e-13);
        }
    }
}

template <class T>
class SmallMatrixOf : public testing::Test {};
using Numbers = testing::Types<float, double>;
TYPED_TEST_SUITE(SmallMatrixOf, Numbers);

TYPED_TEST(SmallMatrixOf, SvdInPlace) {
    TypeParam a[9] = {1, 0, 0, 0, 3, 0, 0, 0, 2}, w[3], v[9];
    ASSERT_TRUE(svdInPlace(a, 3, 3, w, v));
    EXPECT_FLOAT_EQ(w[0], 3);
    EXPECT_FLOAT_EQ(w[1], 2);
    EXPECT_FLOAT_EQ(w[2], 1);
    // The input is overwritten by the left vectors. The sign of a pair is free, but both members
    // must share it, so the product of the two entries is 1 either way.
    EXPECT_FLOAT_EQ(a[3] * v[3], 1);  // both turn the second axis into the first

    TypeParam untouched[6] = {7, 7, 7, 7, 7, 7};
    // Fewer rows than columns are refused, and neither the matrix nor the earlier singular values
    // may change.
    EXPECT_FALSE(svdInPlace(untouched, 2, 3, w, v));
    EXPECT_EQ(untouched[0], 7);
    EXPECT_FLOAT_EQ(w[0], 3);

    a[4] = std::numeric_limits<TypeParam>::quiet_NaN();
    // NaN input must end with success and NaN throughout, instead of iterating for ever.
    ASSERT_TRUE(svdInPlace(a, 3, 3, w, v));
    EXPECT_TRUE(std::isnan(a[0]) && std::isnan(w[2]) && std::isnan(v[8]));
}

TEST(SmallMatrix, RotationVectorsThereAndBack) {
    const double pi = 3.14159265358979;
    // The cases include zero, where no axis is defined, and two half turns: (0, 0.6, 0.8) has
    // length 1, so the last vector has length pi.
    for (const Vec3& r :
         {Vec3(0, 0, pi / 2), Vec3(0.02, -0.03, 0.015), Vec3(pi, 0, 0), Vec3(0, 0, 0), Vec3(0, pi * 0.6, pi * 0.8)}) {
        const Mat3 matrix = rodrigues(r);
        EXPECT_LT((rodrigues(rodriguesInverse(matrix)) - matrix).norm(), 1e-9);  // half a turn has two vectors
    }
    const Mat3 quarter = rodrigues({0, 0, pi / 2});
    EXPECT_NEAR(quarter(0, 1), -1, 1e-9);
    EXPECT_NEAR(quarter(1, 0), 1, 1e-9);
}

TEST(SmallMatrix, InverseOfASingularMatrixIsTheIdentity) {
    Mat3 a;
    a << 2, 1, 0, 0, 1, 3, 1, 0, 1;
    EXPECT_LT((a * mat3Inverse(a) - Mat3::Identity()).norm(), 1e-12);
    // Doubling the first row into the second makes the matrix singular, and the identity is
    // expected exactly, not within a tolerance.
    a.row(1) = 2 * a.row(0);
    EXPECT_EQ(mat3Inverse(a), Mat3::Identity());
}

TEST(SmallMatrix, SolvesLinearSystems) {
    std::mt19937 random;
    for (int n : {1, 6, 9}) {
        const MatD a = randomMatrix(n, n, random);
        const VecD b = randomMatrix(n, 1, random);
        VecD x;
        ASSERT_TRUE(caliSolveLinear(a, b, x));
        EXPECT_LT((a * x - b).norm(), 1e-12);
    }
    MatD a(2, 2);
    VecD b(2), x;
    b << 2, 3;
    // The zero in the corner forces a row exchange. The equations swap the unknowns, so (2, 3)
    // gives (3, 2).
    a << 0, 1, 1, 0;
    ASSERT_TRUE(caliSolveLinear(a, b, x));
    EXPECT_EQ(x, VecD(b.reverse()));
    for (double corner : {0.0, 1.0}) {  // a row of zeros, then two equal rows
        a << 1, 1, corner, corner;
        EXPECT_FALSE(caliSolveLinear(a, b, x));
        // On failure the solution holds the right-hand side.
        EXPECT_EQ(x, b);
    }
}

TEST(SmallMatrix, ParametersWithoutInfluenceLeaveTheSystemAndReturnAsZero) {
    MatD normal = MatD::Identity(4, 4);
    normal(1, 1) = 0;
    normal(3, 3) = 1e-10;
    normal(0, 2) = 5;
    VecD right(4);
    right << 1, 2, 3, 4;
    // The leftover 7 shows that the list is replaced, not appended to.
    std::vector<uint32_t> dropped = {7};
    caliDropWeakParams(normal, right, dropped);
    EXPECT_EQ(dropped, (std::vector<uint32_t>{1, 3}));
    ASSERT_EQ(normal.rows(), 2);
    // Removing parameter 1 moves the entry from (0, 2) to (0, 1).
    EXPECT_EQ(normal(0, 1), 5);
    // The two remaining values, 1 and 3, return to places 0 and 2, with zeros at the dropped
    // places 1 and 3.
    caliExpandStep(dropped, right);
    VecD expected(4);
    expected << 1, 0, 3, 0;
    EXPECT_EQ(right, expected);
}

}  // namespace
