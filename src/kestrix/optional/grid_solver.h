// Smooths a map except at the edges of its picture, on the bilateral grid of core/bilateral_solver.h.
#pragma once

#include <cstdint>

#include "core/bilateral_solver.h"
#include "platform/memory.h"

// 8, or 16 for large pictures.
int32_t kxGridCellSide(int32_t width, int32_t height);
// The grid of a picture of three bytes a pixel, with 32 levels a channel.
BilateralGrid kxBilateralGrid(const uint8_t* image, int32_t width, int32_t height, int32_t pitch);

// The grid as a matrix (sparse_matrix.h): 10 on the diagonal, 1 between neighbours. labels: the vertex of each pixel.
// Returns the number of vertices; 0 without memory, or when the matrix has more than the 3 * n entries of the arrays.
int32_t kxGridSegment(MHandle memory, float* values, int32_t* columns, int32_t* labels, const uint8_t* image, int32_t n,
                      int32_t width, int32_t height, int32_t pitch);

// Refines the map in place. confidence: how much each pixel is to be trusted; where it is 0 the map doesn't count.
// Planes have no row padding. 1 when there is nothing to refine, else 0. The map stays as it is without memory, and
// when the solver doesn't converge. extra is not used.
int32_t kxSegmentRefine(MHandle memory, const uint8_t* guide, uint8_t* map, const float* confidence, int32_t width,
                        int32_t height, void* extra);
