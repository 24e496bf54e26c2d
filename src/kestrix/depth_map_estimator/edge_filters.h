// Edge-preserving smoothing of a map: sweeps that carry each value on to the next pixel as far as the guide's colours
// are alike. The map has the guide's size and no row padding. Without memory it stays as it is.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/memory.h"

struct KxDepthContext;

// Gray guides (and any others): each sweep follows both axes.
void kxRecursiveEdgeFilterA(MHandle memory, const ImageDesc* guide, uint8_t* map);
// Guides of three bytes a pixel: down and up, along the columns and one diagonal.
void kxRecursiveEdgeFilterB(MHandle memory, const ImageDesc* guide, uint8_t* map);

// Filter A on wider maps, the first one with coarser weights. Values are not negative.
void kxRecursiveEdgeFilterI32(MHandle memory, const ImageDesc* guide, int32_t* map);
void kxRecursiveEdgeFilterColorI32(MHandle memory, const ImageDesc* guide, int32_t* map);

// Filters the job map, guided by the main work colour image. 0.
int32_t kxRecursiveEdgeFilterCtx(KxDepthContext* ctx);

// Weight of a neighbour by the sum of its three byte differences (768 entries), and reciprocals of weight sums (8193).
const uint16_t* kxGetEdgeWeightTable();
const uint16_t* kxGetEdgeReciprocalTable();
