// Connected regions of equal value, and the filter that gives doubtful ones the disparity of their neighbours.
// Planes have no row padding.
#pragma once

#include <cstdint>

#include "platform/memory.h"

// A forest of sets of numbers; a set goes by the number at its root.
struct KxDisjointSet {
    struct Element {
        int32_t rank, parent, size;
    };
    Element* elements;  // null without memory
    uint32_t setCount;
};
void kxDisjointSetCreate(MHandle memory, KxDisjointSet* set, int32_t n);
void kxDisjointSetFree(MHandle memory, KxDisjointSet* set);
int32_t kxDisjointSetFind(KxDisjointSet* set, int32_t i);
// a and b: two different roots.
void kxDisjointSetUnion(KxDisjointSet* set, int32_t a, int32_t b);

// Numbers the regions from 1 in the order of their first pixels. From number 99998 on they share it. Returns the
// highest number + 1, at most 99998; 0 without memory.
uint32_t kxLabelRegions(MHandle memory, const uint8_t* map, uint32_t* labels, int32_t width, int32_t height);

// How far from either end of D disparities a region counts as mistaken.
constexpr int kxRegionRim(int D) { return D / 10 + 4; }

// map: d - dmin of each block. Regions that are tiny, enclosed, flat or at the rim of the search range take the mean of
// their trusted neighbours. A map of 1200 regions or more stays as it is, as it does without memory.
void kxRegionFilter(MHandle memory, const uint8_t* gray, uint8_t* map, const uint8_t* confidence, int32_t gridWidth,
                    int32_t gridHeight, int32_t D);
