// Matrices and vectors of any size with guarded access, for code that hands them around as plain records; operations on
// those of 3 x 3 and 3; integer square roots.
//
// Records and elements come from a memory handle (null: the heap) and go back with the release functions, which clear
// the caller's pointer. Sizes and indexes that don't fit are programming errors and end the process; running out of
// memory is none: creation then answers null.
#pragma once

#include <cstdint>

#include "kestrix/matrix3.h"
#include "platform/memory.h"

template <class T>
struct KxMatrixOf {
    MHandle memory;
    uint32_t rows, cols;
    T* data;  // row by row
};
using KxMat = KxMatrixOf<double>;
using KxMatf = KxMatrixOf<float>;
using KxMatI = KxMatrixOf<int32_t>;

struct KxVector {
    MHandle memory;
    uint32_t rows;
    double* data;
};

// ---- Creation (elements are 0) and release ----

KxMat* KESTRIX_qvxCreateMat(MHandle memory, uint32_t rows, uint32_t cols);
KxMatf* KESTRIX_qvxCreateMatf(MHandle memory, uint32_t rows, uint32_t cols);
KxMatI* KESTRIX_qvxCreateMatI(MHandle memory, uint32_t rows, uint32_t cols);
KxVector* KESTRIX_qvxCreateVector(MHandle memory, uint32_t rows);
void kxReleaseMat(KxMat** mat);
void kxReleaseMatf(KxMatf** mat);
void kxReleaseMatI(KxMatI** mat);
void kxReleaseVector(KxVector** vec);
// Describes elements that stay the caller's.
KxMat kxMatFromData(uint32_t rows, uint32_t cols, double* data);

// ---- Elements ----

double KESTRIX_qvxmGet(const KxMat* mat, uint32_t row, uint32_t col);
float KESTRIX_qvxmGetf(const KxMatf* mat, uint32_t row, uint32_t col);
int32_t KESTRIX_qvxmGetI(const KxMatI* mat, uint32_t row, uint32_t col);
void KESTRIX_qvxmSet(KxMat* mat, uint32_t row, uint32_t col, double value);
void KESTRIX_qvxmSetf(KxMatf* mat, uint32_t row, uint32_t col, float value);
void KESTRIX_qvxmSetI(KxMatI* mat, uint32_t row, uint32_t col, int32_t value);
double KESTRIX_qvxvGet(const KxVector* vec, uint32_t row);
void KESTRIX_qvxvSet(KxVector* vec, uint32_t row, double value);

double KESTRIX_Matrix3GetVal(const KxMatrix3* m, uint32_t row, uint32_t col);
void KESTRIX_Matrix3SetVal(KxMatrix3* m, uint32_t row, uint32_t col, double value);
float KESTRIX_Matrix3GetValf(const KxMatrix3f* m, uint32_t row, uint32_t col);
void KESTRIX_Matrix3SetValf(KxMatrix3f* m, uint32_t row, uint32_t col, float value);
double KESTRIX_Vector3GetVal(const KxVector3* v, uint32_t row);
void KESTRIX_Vector3SetVal(KxVector3* v, uint32_t row, double value);
float KESTRIX_Vector3GetValf(const KxVector3f* v, uint32_t row);
void KESTRIX_Vector3SetValf(KxVector3f* v, uint32_t row, float value);

// ---- Arithmetic; the result exists already ----

void KESTRIX_qvxMatMul(const KxMat* A, const KxMat* B, KxMat* C);
void KESTRIX_qvxMatMulVector(const KxMat* A, const KxVector* b, KxVector* c);
// Element by element.
void KESTRIX_qvxMatDotMul(const KxMat* A, const KxMat* B, KxMat* C);
void KESTRIX_qvxMatDotMulf(const KxMatf* A, const KxMatf* B, KxMatf* C);
void KESTRIX_qvxMatDotMulI(const KxMatI* A, const KxMatI* B, KxMatI* C);
void KESTRIX_qvxMatAdd(const KxMat* A, const KxMat* B, KxMat* C);
void KESTRIX_qvxMatAddf(const KxMatf* A, const KxMatf* B, KxMatf* C);
void KESTRIX_qvxMatAddI(const KxMatI* A, const KxMatI* B, KxMatI* C);
void KESTRIX_qvxMatSub(const KxMat* A, const KxMat* B, KxMat* C);
void KESTRIX_qvxMatSubf(const KxMatf* A, const KxMatf* B, KxMatf* C);
void KESTRIX_qvxMatSubI(const KxMatI* A, const KxMatI* B, KxMatI* C);

void KESTRIX_qvxGetTranspose(const KxMat* src, KxMat* dst);
void KESTRIX_qvxGetTransposef(const KxMatf* src, KxMatf* dst);
void KESTRIX_qvxSwapRows(KxMat* A, uint32_t row1, uint32_t row2);
void qvxSwapRowsf(KxMatf* A, uint32_t row1, uint32_t row2);
void KESTRIX_qvxSwapCols(KxMat* A, uint32_t col1, uint32_t col2);
void qvxSwapColsf(KxMatf* A, uint32_t col1, uint32_t col2);
double kxVectorNormSq(const KxVector* vec);

// These do nothing for null records; the copy neither for different sizes.
void kxMatZero(KxMat* mat);
void kxMatZerof(KxMatf* mat);
void kxMatCopy32(const KxMatf* src, KxMatf* dst);

// a (m x n, row by row) = U * diag(w) * V^T, U replacing a, w falling. 0, with nothing written, when m < n, else 1.
uint32_t kxSvdDecompose(double* a, int32_t m, int32_t n, double* w, double* v);

// ---- 3 x 3 and 3. Results must not be operands, but for kxMatrix3Add ----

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
// Singular values below 1e-5 of the largest count as 0.
void kxMatrix3PseudoInverse(const KxMatrix3* a, KxMatrix3* inverse);

// ---- Square roots, rounded down ----

uint32_t kxIntegerSqrt(uint32_t x);
inline uint32_t kxIntegerSqrtU32(uint32_t v) { return kxIntegerSqrt(v); }
