// The matrix records: one template for each operation, the names on top.
#include "kestrix/optional/linear_algebra.h"

#include <algorithm>
#include <cstdlib>

#include "platform/log.h"

namespace {

// Ends the process after the message, so code behind a check may rely on its condition. The name
// is handed down from the public function because __func__ inside a template would name the
// template.
[[noreturn]] void fail(const char* function, int line, const char* condition) {
    platformLog(LOG_PRIORITY_ERROR, "linear_algebra",
                "linear_algebra/src/linear_algebra:%d: %s: assertion \"%s\" failed", line, function, condition);
    std::abort();
}

// function: of the caller that the message names.
#define KX_REQUIRE(function, condition) \
    if (!(condition)) fail(function, __LINE__, #condition)

constexpr void* MNull = nullptr;

// Allocates the record and its elements separately and gives back null unless both succeed. It
// sets memory, rows and data; createMatrix adds cols, so vectors can share this.
template <class Record, class T>
Record* create(MHandle memory, uint32_t rows, uint32_t cols) {
    // In 64 bits, since 65536 rows of 65536 would wrap to 0 in 32.
    const uint64_t count = uint64_t(rows) * cols;
    auto* record = static_cast<Record*>(MMemAlloc(memory, sizeof(Record)));
    // Dividing the limit keeps count * sizeof(T) from wrapping. Where size_t has 32 bits, doubles
    // stop at 536870911 elements.
    auto* data = count <= SIZE_MAX / sizeof(T) ? static_cast<T*>(MMemAlloc(memory, count * sizeof(T))) : nullptr;
    if (!record || !data) {
        if (record) MMemFree(memory, record);
        if (data) MMemFree(memory, data);
        return nullptr;
    }
    std::fill_n(data, count, T(0));
    record->memory = memory;
    record->rows = rows;
    record->data = data;
    return record;
}

template <class T>
KxMatrixOf<T>* createMatrix(MHandle memory, uint32_t rows, uint32_t cols) {
    auto* mat = create<KxMatrixOf<T>, T>(memory, rows, cols);
    if (mat) mat->cols = cols;
    return mat;
}

// Sets the caller's pointer to null, so releasing the same variable again does nothing.
template <class Record>
void release(Record** record) {
    if (!record || !*record) return;
    // Read before the record is freed, as its own free still needs it.
    const MHandle memory = (*record)->memory;
    if ((*record)->data) MMemFree(memory, (*record)->data);
    MMemFree(memory, *record);
    *record = nullptr;
}

// Gives a reference for getters and setters alike: a const record still has writable elements.
// Rows lie one after the other, so in a 2 by 3 matrix (1, 2) is element 1 * 3 + 2 = 5. mat must
// not be null, as the check itself reads it.
template <class T>
T& element(const char* function, const KxMatrixOf<T>* mat, uint32_t row, uint32_t col) {
    KX_REQUIRE(function, (row < mat->rows) && (col < mat->cols));
    return mat->data[uint64_t(row) * mat->cols + col];
}

template <class Fixed>
auto& element3(const char* function, Fixed* m, uint32_t row, uint32_t col) {
    KX_REQUIRE(function, (unsigned int)row < 3 && (unsigned int)col < 3);
    return (*m)(row, col);
}

template <class Fixed>
auto& element3(const char* function, Fixed* v, uint32_t row) {
    KX_REQUIRE(function, (unsigned int)row < 3);
    return (*v)[row];
}

// Works element by element, so C may be A or B itself.
template <class T, class Operation>
void combine(const char* function, const KxMatrixOf<T>* A, const KxMatrixOf<T>* B, KxMatrixOf<T>* C, Operation op) {
    KX_REQUIRE(function, A != MNull && B != MNull && C != MNull && A->rows == B->rows && A->cols == B->cols &&
                             A->rows == C->rows && A->cols == C->cols);
    std::transform(A->data, A->data + uint64_t(A->rows) * A->cols, B->data, C->data, op);
}

// src and dst must not share memory, or elements would be overwritten before they're read. Of a 2
// by 3 matrix, (0, 2) moves from element 2 to element 2 * 2 + 0 = 4.
template <class T>
void transpose(const char* function, const KxMatrixOf<T>* src, KxMatrixOf<T>* dst) {
    KX_REQUIRE(function, src != MNull && dst != MNull && src->rows == dst->cols && src->cols == dst->rows);
    for (uint32_t r = 0; r < src->rows; ++r)
        for (uint32_t c = 0; c < src->cols; ++c)
            dst->data[uint64_t(c) * dst->cols + r] = src->data[uint64_t(r) * src->cols + c];
}

template <class T>
void swapRows(const char* function, KxMatrixOf<T>* A, uint32_t row1, uint32_t row2) {
    KX_REQUIRE(function, (unsigned int)row1 < A->rows && (unsigned int)row2 < A->rows);
    // The same row twice would hand swap_ranges two overlapping ranges, which it doesn't allow.
    if (row1 == row2) return;
    T *a = A->data + uint64_t(row1) * A->cols, *b = A->data + uint64_t(row2) * A->cols;
    std::swap_ranges(a, a + A->cols, b);
}

// A column is spread over the rows, so this swaps one pair in each; the same column twice changes
// nothing.
template <class T>
void swapCols(const char* function, KxMatrixOf<T>* A, uint32_t col1, uint32_t col2) {
    KX_REQUIRE(function, (unsigned int)col1 < A->cols && (unsigned int)col2 < A->cols);
    for (uint32_t r = 0; r < A->rows; ++r)
        std::swap(A->data[uint64_t(r) * A->cols + col1], A->data[uint64_t(r) * A->cols + col2]);
}

template <class T>
void zero(KxMatrixOf<T>* mat) {
    if (mat && mat->data) std::fill_n(mat->data, uint64_t(mat->rows) * mat->cols, T(0));
}

// Sums and products of integers wrap.
auto product = [](auto a, auto b) { return a * b; };
auto sum = [](auto a, auto b) { return a + b; };
auto difference = [](auto a, auto b) { return a - b; };
// Signed overflow is undefined, so the operation runs on unsigned numbers and the result is turned
// back: 2147483647 + 1 gives -2147483648.
template <class Operation>
auto wrapping(Operation op) {
    return [op](int32_t a, int32_t b) {
        return static_cast<int32_t>(op(static_cast<uint32_t>(a), static_cast<uint32_t>(b)));
    };
}

}  // namespace

// Elements start at 0; null means no memory or too many elements. The record keeps the handle,
// which the release functions below use to free it.
KxMat* KESTRIX_qvxCreateMat(MHandle memory, uint32_t r, uint32_t c) { return createMatrix<double>(memory, r, c); }
KxMatf* KESTRIX_qvxCreateMatf(MHandle memory, uint32_t r, uint32_t c) { return createMatrix<float>(memory, r, c); }
KxMatI* KESTRIX_qvxCreateMatI(MHandle memory, uint32_t r, uint32_t c) { return createMatrix<int32_t>(memory, r, c); }
KxVector* KESTRIX_qvxCreateVector(MHandle memory, uint32_t rows) { return create<KxVector, double>(memory, rows, 1); }
void kxReleaseMat(KxMat** mat) { release(mat); }
void kxReleaseMatf(KxMatf** mat) { release(mat); }
void kxReleaseMatI(KxMatI** mat) { release(mat); }
void kxReleaseVector(KxVector** vec) { release(vec); }
// The record only borrows data and comes by value, so it must not go to kxReleaseMat, which would
// free both. data has to outlive it.
KxMat kxMatFromData(uint32_t rows, uint32_t cols, double* data) { return {nullptr, rows, cols, data}; }

double KESTRIX_qvxmGet(const KxMat* m, uint32_t row, uint32_t col) { return element(__func__, m, row, col); }
float KESTRIX_qvxmGetf(const KxMatf* m, uint32_t row, uint32_t col) { return element(__func__, m, row, col); }
int32_t KESTRIX_qvxmGetI(const KxMatI* m, uint32_t row, uint32_t col) { return element(__func__, m, row, col); }
void KESTRIX_qvxmSet(KxMat* m, uint32_t row, uint32_t col, double v) { element(__func__, m, row, col) = v; }
void KESTRIX_qvxmSetf(KxMatf* m, uint32_t row, uint32_t col, float v) { element(__func__, m, row, col) = v; }
void KESTRIX_qvxmSetI(KxMatI* m, uint32_t row, uint32_t col, int32_t v) { element(__func__, m, row, col) = v; }

double KESTRIX_qvxvGet(const KxVector* vec, uint32_t row) {
    KX_REQUIRE(__func__, (row < vec->rows));
    return vec->data[row];
}
void KESTRIX_qvxvSet(KxVector* vec, uint32_t row, double value) {
    KX_REQUIRE(__func__, row < vec->rows);
    vec->data[row] = value;
}

double KESTRIX_Matrix3GetVal(const KxMatrix3* m, uint32_t row, uint32_t col) { return element3(__func__, m, row, col); }
void KESTRIX_Matrix3SetVal(KxMatrix3* m, uint32_t row, uint32_t col, double v) { element3(__func__, m, row, col) = v; }
float KESTRIX_Matrix3GetValf(const KxMatrix3f* m, uint32_t row, uint32_t col) {
    return element3(__func__, m, row, col);
}
void KESTRIX_Matrix3SetValf(KxMatrix3f* m, uint32_t row, uint32_t col, float v) { element3(__func__, m, row, col) = v; }
double KESTRIX_Vector3GetVal(const KxVector3* v, uint32_t row) { return element3(__func__, v, row); }
void KESTRIX_Vector3SetVal(KxVector3* v, uint32_t row, double value) { element3(__func__, v, row) = value; }
float KESTRIX_Vector3GetValf(const KxVector3f* v, uint32_t row) { return element3(__func__, v, row); }
void KESTRIX_Vector3SetValf(KxVector3f* v, uint32_t row, float value) { element3(__func__, v, row) = value; }

// C needs memory of its own, as its entries are written while A and B are still being read. 2 by 3
// times 3 by 4 takes a C of 2 by 4; other shapes end the process.
void KESTRIX_qvxMatMul(const KxMat* A, const KxMat* B, KxMat* C) {
    KX_REQUIRE(__func__, A != MNull && B != MNull && C != MNull && A->cols == B->rows && A->rows == C->rows &&
                             B->cols == C->cols);
    for (uint32_t i = 0; i < A->rows; ++i)
        for (uint32_t j = 0; j < B->cols; ++j) {
            double dot = 0;
            for (uint32_t k = 0; k < A->cols; ++k)
                dot += A->data[uint64_t(i) * A->cols + k] * B->data[uint64_t(k) * B->cols + j];
            C->data[uint64_t(i) * C->cols + j] = dot;
        }
}

// c must not be b, whose elements are read again for each row. The pointers must not be null, as
// the check reads their sizes.
void KESTRIX_qvxMatMulVector(const KxMat* A, const KxVector* b, KxVector* c) {
    KX_REQUIRE(__func__, A->cols == b->rows && A->rows == c->rows);
    for (uint32_t i = 0; i < A->rows; ++i) {
        double dot = 0;
        for (uint32_t k = 0; k < A->cols; ++k) dot += A->data[uint64_t(i) * A->cols + k] * b->data[k];
        c->data[i] = dot;
    }
}

void KESTRIX_qvxMatDotMul(const KxMat* A, const KxMat* B, KxMat* C) { combine(__func__, A, B, C, product); }
void KESTRIX_qvxMatDotMulf(const KxMatf* A, const KxMatf* B, KxMatf* C) { combine(__func__, A, B, C, product); }
void KESTRIX_qvxMatDotMulI(const KxMatI* A, const KxMatI* B, KxMatI* C) {
    combine(__func__, A, B, C, wrapping(product));
}
void KESTRIX_qvxMatAdd(const KxMat* A, const KxMat* B, KxMat* C) { combine(__func__, A, B, C, sum); }
void KESTRIX_qvxMatAddf(const KxMatf* A, const KxMatf* B, KxMatf* C) { combine(__func__, A, B, C, sum); }
void KESTRIX_qvxMatAddI(const KxMatI* A, const KxMatI* B, KxMatI* C) { combine(__func__, A, B, C, wrapping(sum)); }
void KESTRIX_qvxMatSub(const KxMat* A, const KxMat* B, KxMat* C) { combine(__func__, A, B, C, difference); }
void KESTRIX_qvxMatSubf(const KxMatf* A, const KxMatf* B, KxMatf* C) { combine(__func__, A, B, C, difference); }
void KESTRIX_qvxMatSubI(const KxMatI* A, const KxMatI* B, KxMatI* C) {
    combine(__func__, A, B, C, wrapping(difference));
}

void KESTRIX_qvxGetTranspose(const KxMat* src, KxMat* dst) { transpose(__func__, src, dst); }
void KESTRIX_qvxGetTransposef(const KxMatf* src, KxMatf* dst) { transpose(__func__, src, dst); }
void KESTRIX_qvxSwapRows(KxMat* A, uint32_t row1, uint32_t row2) { swapRows(__func__, A, row1, row2); }
void qvxSwapRowsf(KxMatf* A, uint32_t row1, uint32_t row2) { swapRows(__func__, A, row1, row2); }
void KESTRIX_qvxSwapCols(KxMat* A, uint32_t col1, uint32_t col2) { swapCols(__func__, A, col1, col2); }
void qvxSwapColsf(KxMatf* A, uint32_t col1, uint32_t col2) { swapCols(__func__, A, col1, col2); }

// The square of the length, without the root: 3 and 4 give 25, an empty vector 0.
double kxVectorNormSq(const KxVector* vec) {
    double norm = 0;
    for (uint32_t i = 0; i < vec->rows; ++i) norm += vec->data[i] * vec->data[i];
    return norm;
}

void kxMatZero(KxMat* mat) { zero(mat); }
void kxMatZerof(KxMatf* mat) { zero(mat); }

// Null or differing sizes leave dst as it is, without a message, where the checked operations
// would abort.
void kxMatCopy32(const KxMatf* src, KxMatf* dst) {
    if (!src || !dst || !src->data || !dst->data || src->rows != dst->rows || src->cols != dst->cols) return;
    std::copy_n(src->data, uint64_t(src->rows) * src->cols, dst->data);
}

uint32_t kxSvdDecompose(double* a, int32_t m, int32_t n, double* w, double* v) { return svdInPlace(a, m, n, w, v); }

// With a = u * diag(w) * v^T the inverse is v * diag(1 / w) * u^T, and directions of vanishing w
// are left out. A singular matrix thus doesn't lead to a division by 0, and a matrix of zeros
// gives zeros.
void kxMatrix3PseudoInverse(const KxMatrix3* a, KxMatrix3* inverse) {
    KxMatrix3 u = *a, v;
    KxVector3 w;
    svdInPlace(u.data(), 3, 3, w.data(), v.data());
    // Values below 1e-5 of the first stay 0 here instead of being inverted: w of 2, 1 and 1e-6 has
    // its limit at 2e-5 and gives 0.5, 1 and 0.
    KxVector3 d = KxVector3::Zero();
    if (w[0] > 2.220446049250313e-16)
        for (int i = 0; i < 3; ++i)
            if (w[i] >= 1e-5 * w[0]) d[i] = 1 / w[i];
    *inverse = v * d.asDiagonal() * u.transpose();
}

// Tries bits from 2^15 down and keeps those with which the square still fits, so root * root <= x
// holds throughout and the result is rounded down. For 10, 8 and 4 are too large, 2 stays (4) and
// so does 3 (9). The largest result is 65535.
uint32_t kxIntegerSqrt(uint32_t x) {
    uint32_t root = 0;
    for (uint32_t bit = 1u << 15; bit; bit >>= 1)
        if (uint64_t(root | bit) * (root | bit) <= x) root |= bit;
    return root;
}
