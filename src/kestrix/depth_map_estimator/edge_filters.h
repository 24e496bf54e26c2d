// Edge-preserving smoothing of a map: sweeps that carry each value on to the next pixel as far as the guide's colours
// are alike. The map has the guide's size and no row padding. Without memory it stays as it is.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/memory.h"

// Takes the sweeps that suit the guide: gray, or three bytes a pixel.
void kxSmoothAlongEdges(MHandle memory, const ImageDesc* guide, uint8_t* map);

// For gray guides, and fit for colour ones: each sweep follows rows and columns.
void kxSweepBothAxes(MHandle memory, const ImageDesc* guide, uint8_t* map);
// For guides of three bytes a pixel: down and up, along the columns and one diagonal.
void kxSweepDownAndUp(MHandle memory, const ImageDesc* guide, uint8_t* map);

// Weight of a neighbour by the sum of its three byte differences (768 entries).
const uint16_t* kxGetEdgeWeightTable();
