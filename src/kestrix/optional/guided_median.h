// A median of disparities in which those count most whose colours go with the centre's, as the guided filter weighs
// them. For the whole job map, or in four bands on threads of their own.
#pragma once

#include <cstdint>

#include "kestrix/optional/linear_algebra.h"
#include "platform/task_pool.h"

struct KxDepthContext;

// What the bands need of the picture: its channels (0 to 1), their box means of the radius and their covariances.
struct KxGuidedPlanes {
    const KxMatf *var11, *var12, *var13, *var22, *var23, *var33;
    const KxMatf *I1, *mean1, *I2, *mean2, *I3, *mean3;
    const uint8_t* disparityIn;
    uint8_t* disparityOut;  // other memory than disparityIn
};
struct KxGuidedBand {
    int32_t radius, firstRow, endRow, width;
    KxGuidedPlanes planes;
};
struct KxGuidedParams {
    int32_t radius, reserved, height, width;
    KxGuidedPlanes planes;
};

// Filters the job map with a radius of 5; the frame that no whole window reaches becomes 0. 0. Without memory the map
// stays as it is.
int32_t kxGuidedWeightedMedian(KxDepthContext* ctx);

// The pixels of a band with a whole window; those in a flat part of the picture stay as they are.
void kxGuidedWeightedMedianRows(const KxGuidedBand* band);
void kxGuidedFilterTask(void* band);

struct KxParallelEngine {
    ParallelEngine* pool;
    ParallelEngineFn tasks[4];
};
KxParallelEngine* kxParallelEngineInit();  // null on failure
int32_t kxGuidedFilterParallel(KxParallelEngine* engine, const KxGuidedParams* params);
int32_t kxParallelEngineUninit(KxParallelEngine* engine);
// All three in one.
int32_t kxGuidedWeightedMedianParallel(const KxGuidedParams* params);
