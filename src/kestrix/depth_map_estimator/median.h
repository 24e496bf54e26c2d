// Medians of windows, on planes without row padding. Without memory they change nothing.
#pragma once

#include <cstdint>

#include "platform/memory.h"

// Brings the value of rank n / 2 (from 0, ascending) to that place.
void kxQuickSelect(uint8_t* values, int32_t n);

struct KxMedianJob {
    MHandle memory;
    uint8_t* dst;  // another plane than src
    const uint8_t* src;
    int32_t window;  // odd
    int32_t width;
    int32_t firstRow, endRow;
};
// Medians of the rows [firstRow, endRow). The window must not leave the plane: that many rows and columns at its
// edges stay as they are.
void kxMedianFilter(const KxMedianJob* job);
void kxMedianFilterInPlace(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height);
