// Sparse square matrices, and a solver for their equations.
//
// A matrix of order n is two arrays. values[i] and, for the entries off the diagonal, columns[k] go together:
//     values[0 .. n-1]   the diagonal
//     columns[0 .. n]    where the off-diagonal entries of each row begin; columns[0] = n + 1
//     values[k], columns[k] for k > n   an entry and its column, row after row
// A matrix whose columns[0] isn't n + 1 counts as absent: products and sums with it do nothing. Results must have room
// for all entries. Throws without memory, but for the solver.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/memory.h"

struct KxMsrMatrix {
    std::vector<float> values;
    std::vector<int32_t> columns;
};

// The entries are sorted by row; of several on one diagonal place the last one counts.
void kxMsrFromTriplets(float* values, int32_t* columns, const int32_t* entryRows, const int32_t* entryColumns,
                       const float* entryValues, int32_t count, int32_t n);
// Result = X * Y, X + Y, X - Y.
void kxMsrMultiply(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
                   const int32_t* yColumns, int32_t n);
void kxMsrAdd(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
              const int32_t* yColumns, int32_t n);
void kxMsrSubtract(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
                   const int32_t* yColumns, int32_t n);
// A + A^T, where A has a 1 at each of the pairs (which get sorted by row). Without pairs twice the identity.
void kxMsrSymmetricAdjacency(float* values, int32_t* columns, int32_t* pairRows, int32_t* pairColumns, int32_t count,
                             int32_t n);

// Sorts keys[lo .. hi], both included, and moves the payload along.
void kxQuickSort(int32_t* keys, int32_t* payload, int32_t lo, int32_t hi);

// Solves matrix * x = b by biconjugate gradients. x holds the first guess. 1 when it converged within 32 steps, else 0;
// also 0 without memory.
int32_t kxBiCGSolve(MHandle memory, float* x, const float* values, const int32_t* columns, const float* b, int32_t n);
