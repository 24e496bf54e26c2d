// Other uses of the bilateral grid: fewer vertices, a vote in place of the solver, and blurs as matrices
// (sparse_matrix.h).
#pragma once

#include <cstdint>

// Like kxGridSegment, but in each cell colours of fewer than four pixels join the nearest one that has more; a cell
// without such a one becomes a single vertex.
int32_t kxGridSegmentMerged(float* values, int32_t* columns, int32_t* labels, const uint8_t* image, int32_t n,
                            int32_t width, int32_t height, int32_t pitch);

// A power of two that falls with the distance of two vertices: dx, dy cells apart, s the reach. Colour keys hold a bin
// in each six bits.
float kxGridVoteWeight(int32_t dx, int32_t dy, int32_t key1, int32_t key2, int32_t s);

// Gives each vertex the mean of all around it, weighted as above. weights: one a pixel, not negative. Vertices without
// weight don't vote. Returns the number of vertices, 0 without memory.
int32_t kxGridVoteFilter(const uint8_t* guide, uint8_t* map, const float* weights, int32_t n, int32_t width,
                         int32_t height, int32_t pitch);

// x = 10 * x + the sum of five matrices times x; absent ones don't count.
void kxGridBlurApply(float* x, float* const* values, int32_t* const* columns, int32_t n);
// Result = 10 * A + the sum of the five times A, added up one after the other, or first the five.
void kxGridBlurMatrix(float* values, int32_t* columns, const float* aValues, const int32_t* aColumns,
                      float* const* blurValues, int32_t* const* blurColumns, int32_t n);
void kxGridBlurMatrixAlt(float* values, int32_t* columns, const float* aValues, const int32_t* aColumns,
                         float* const* blurValues, int32_t* const* blurColumns, int32_t n);
