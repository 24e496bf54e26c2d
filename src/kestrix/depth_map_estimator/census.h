// How much a block of the main view differs from each of its candidates in the second view: every pixel gets a code
// that says which of its neighbours are at least as bright as their mean, and the cost counts the bits that differ.
//
// Cost volume: one byte a candidate, row by row over the grid of blocks, the D candidates of a block side by side.
// Candidate k is disparity dmax - k. D is 16, 32, 48 or 64. Planes and grids have no row padding.
#pragma once

#include <cstdint>

#include "platform/memory.h"

struct KxDepthContext;

// Each entry becomes the sum of all samples that lie neither below nor right of it.
void kxIntegralImage(const uint8_t* plane, uint32_t* integral, int32_t width, int32_t height);

struct KxCensusJob {
    MHandle memory;
    const uint8_t* plane;
    const uint32_t* integral;
    int32_t width, height;
    int32_t windowWidth, windowHeight;
    const int32_t* offsets;  // of the window's pixels from its centre, in the plane
    uint32_t* codes;
    int32_t firstRow, endRow;
};

// Codes of a plane. The window is 5 x 5; its first pixel is bit 24. A frame three pixels wide is 0. Throws without
// memory, before it writes anything.
void kxCensusTransform(MHandle memory, const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth,
                       int32_t windowHeight, const int32_t* offsets, uint32_t* codes);
void kxCensusRows(const KxCensusJob* job);

struct KxCostJob {
    const KxDepthContext* context;  // job size and disparity range, block size, orientation
    const uint32_t *mainCodes, *auxCodes;
    uint8_t* costs;
    int32_t firstRow, endRow;  // of the grid
    int32_t skip;              // not 0: do nothing
    int32_t planeHeight = 0;   // of kxCensusMatchingCostRef only
};

// Costs of the rows [firstRow, endRow), which lie between the grid's first and last one. Throws without memory.
void kxCensusMatchingCost(const KxCostJob* job);
