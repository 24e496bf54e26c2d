// Cost aggregation that leaves out masked blocks, and the tasks that would run the live one in parts (see
// cross_aggregation.h).
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

struct KxDepthContext;

// Arms of all rows, of any length up to maxArm.
void kxSupportArmsU32(const uint8_t* image, int32_t width, int32_t height, uint32_t* arms, int32_t maxArm,
                      int32_t threshold);

// Replaces the costs by twice the mean over the blocks around each one whose mask is 255. Regions follow the colours of
// the job (view 0) or of auxColour, an image like the job's. Without memory the costs stay as they were.
void kxCrossAggregateMasked(const KxDepthContext* ctx, uint8_t* costs, int32_t armBasis, int32_t view,
                            const uint8_t* mask, const ImageDesc* auxColour = nullptr);

struct KxAggregateJob {
    uint32_t* prefix;
    uint16_t* sums;
    uint8_t* costs;
    const uint8_t* arms;
    uint32_t* windowWidths;
    int32_t D, gridWidth, gridHeight;
    int32_t first, end;  // rows, or columns
};
void kxCrossAggregateHTask(KxAggregateJob* job);
void kxCrossAggregateVTask(KxAggregateJob* job);
