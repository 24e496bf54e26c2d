// Semi-global matching along eight straight directions, in one pass down and one up, and the paths of semi_global.h one
// by one.
#pragma once

#include <cstdint>

#include "kestrix/depth_map_estimator/semi_global_path.h"

struct KxDepthContext;

// Adds the costs of all eight paths to sums, laid out like costs. The outermost blocks have no paths; the first and the
// last row take over their neighbour's. Without memory nothing is added.
void kxSgmTwoPass(const KxDepthContext* ctx, const uint8_t* guide, const uint8_t* costs, uint16_t* sums);

// Rows from the top, columns from the left, rows from the bottom, columns from the right. An odd last row or column
// keeps its own costs.
void kxSgmPass0(const KxSgmPassJob* job);
void kxSgmPass1(const KxSgmPassJob* job);
void kxSgmPass2(const KxSgmPassJob* job);
void kxSgmPass3(const KxSgmPassJob* job);

// One step of a path, D candidates of any number. p1: the price of a change by one; p2: of any other change.
// Takes the smallest of the previous costs off them all.
void kxSgmPathStep(uint8_t* previous, const uint8_t* costs, uint8_t* next, int32_t D, int32_t p1, int32_t p2);

// Selects the disparities of all rows from these paths, and returns the winners' costs.
uint32_t kxSgmSelectAll(const uint8_t* path0, const uint8_t* path1, const uint8_t* path2, const uint8_t* path3,
                        int32_t gridWidth, int32_t gridHeight, int32_t D, uint8_t* disparity, uint8_t* confidence);
