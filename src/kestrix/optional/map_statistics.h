// Histogram, threshold and hole filling of 8-bit maps without row padding.
#pragma once

#include <cstdint>

// Shares of the 256 values; they add up to 1.
void kxHistogram256(const uint8_t* map, double* histogram, int32_t rows, int32_t cols);

// Otsu's threshold, and the means of the values up to it and beyond. A map of one value: 0, and that value as both.
int32_t kxOtsuThreshold(const uint8_t* map, int32_t rows, int32_t cols, int32_t* meanLow, int32_t* meanHigh);

// Fills runs of up to 50 values that reach T (1 to 255) with the larger value beside them, and the map's rim with what
// lies next to it. mask: the pixels that counted as invalid before, rebuilt here. distance: how far a filled value may
// come from to count as well. guide is not used. Maps of at least 10 x 10.
void kxFillInvalidRuns(uint8_t* map, uint8_t* mask, uint8_t* distance, const void* guide, int32_t width, int32_t height,
                       int32_t T);

// Fills runs of zeros with what combine makes of the values on both sides; with fillBorders also those at the borders.
// Without memory the map stays as it is.
void kxFillRunsWithCombiner(uint8_t* map, int32_t width, int32_t height, uint8_t (*combine)(uint8_t, uint8_t),
                            uint32_t fillBorders);
