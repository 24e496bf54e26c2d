// Replaces the matching cost of each block by the mean cost of the blocks around it that have nearly its colour: those
// in reach of four arms, and in reach of the left and right arms of these.
//
// Volumes are those of census.h, with costs up to 150. Arms are four numbers a block: left, right, up, down.
#pragma once

#include <cstdint>

struct KxDepthContext;

// colour: three bytes a block. An arm has at most armBasis / (block height) blocks, and never more than 127. Without
// memory the costs stay as they were.
void kxCrossAggregate(const KxDepthContext* ctx, uint8_t* costs, const uint8_t* colour, int32_t armBasis);

// An arm takes its neighbours one by one while no channel is further than threshold from its own pixel's.
// The arms of the rows [firstRow, endRow), at most 254 long.
void kxSupportArms(const uint8_t* image, int32_t width, int32_t height, uint8_t* arms, int32_t maxArm,
                   int32_t threshold, int32_t firstRow, int32_t endRow);

// The two passes, which may run in parts. prefix: (width + 1) * D entries a row, or (height + 1) * D a column; a part
// uses those of its first one. The second pass needs the whole first one.
void kxCrossAggregateH(uint16_t* prefix, const uint8_t* costs, uint16_t* sums, const uint8_t* arms,
                       uint32_t* windowWidths, int32_t D, int32_t gridWidth, int32_t firstRow, int32_t endRow);
void kxCrossAggregateV(uint32_t* prefix, uint8_t* costs, const uint16_t* sums, const uint8_t* arms,
                       const uint32_t* windowWidths, int32_t D, int32_t gridWidth, int32_t gridHeight,
                       int32_t firstColumn, int32_t endColumn);
