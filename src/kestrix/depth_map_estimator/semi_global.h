// Semi-global matching: the disparity of each block from its own costs and from those of all blocks around it.
//
// Four paths go back and forth through the whole grid, two along the rows and two along the columns. On its way a path
// pays for changing the disparity, less where the picture changes too. Each block takes the candidate that is cheapest
// for the four together. Volumes are those of census.h; planes have one byte a block.
#pragma once

#include <cstdint>

#include "platform/memory.h"

constexpr int32_t kKxSgmNoMemory = 10000;

// Writes D - 1 - (best candidate), which is d - dmin, and a confidence of 0 to 255. The guide is a gray image of the
// grid's size. kKxSgmNoMemory without memory, the planes are then as they were; else a score of the match.
int32_t kxSgmMatch(MHandle memory, const uint8_t* costs, int32_t gridWidth, int32_t gridHeight, int32_t D,
                   const uint8_t* guide, uint8_t* disparity, uint8_t* confidence);

// Differences to the right and to the lower neighbour. The last column, or row, stays as it is.
void kxGradientPlanes(const uint8_t* guide, uint8_t* horizontal, uint8_t* vertical, int32_t gridWidth,
                      int32_t gridHeight);

struct KxSgmSelectJob {
    const uint8_t* paths[4];
    int32_t gridWidth, gridHeight, D;
    uint8_t *disparity, *confidence;
    uint32_t sum;  // set: the winners' costs
    int32_t firstRow, endRow;
};
void kxSgmSelectDisparity(KxSgmSelectJob* job);
