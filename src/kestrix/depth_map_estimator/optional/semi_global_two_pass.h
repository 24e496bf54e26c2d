// Semi-global matching along eight straight directions, in one pass down and one up (compare semi_global.h).
#pragma once

#include <cstdint>

struct KxDepthContext;

// Adds the costs of all eight paths to sums, laid out like costs. The outermost blocks have no paths; the first and the
// last row take over their neighbour's. Without memory nothing is added.
void kxSgmTwoPass(const KxDepthContext* ctx, const uint8_t* guide, const uint8_t* costs, uint16_t* sums);

// Selects the disparities of all rows from the paths of semi_global.h, and returns the winners' costs.
uint32_t kxSgmSelectAll(const uint8_t* path0, const uint8_t* path1, const uint8_t* path2, const uint8_t* path3,
                        int32_t gridWidth, int32_t gridHeight, int32_t D, uint8_t* disparity, uint8_t* confidence);
