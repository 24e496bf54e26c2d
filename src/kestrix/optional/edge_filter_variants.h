// The edge filters under further names, and on wider maps (see edge_filters.h).
#pragma once

#include "kestrix/depth_map_estimator/edge_filters.h"

struct KxDepthContext;

inline void kxRecursiveEdgeFilterA(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    kxSweepBothAxes(memory, guide, map);
}
inline void kxRecursiveEdgeFilterB(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    kxSweepDownAndUp(memory, guide, map);
}
// Filters the job map, guided by the job's colours. 0.
int32_t kxRecursiveEdgeFilterCtx(KxDepthContext* ctx);

// kxSweepBothAxes on wider maps, the first one with coarser weights. Values are not negative.
void kxRecursiveEdgeFilterI32(MHandle memory, const ImageDesc* guide, int32_t* map);
void kxRecursiveEdgeFilterColorI32(MHandle memory, const ImageDesc* guide, int32_t* map);

// Reciprocals of weight sums (8193 entries).
const uint16_t* kxGetEdgeReciprocalTable();
