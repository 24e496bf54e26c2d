// Small operations on cost volumes (census.h) and maps.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/memory.h"

struct KxDepthContext;

// Takes the cheapest candidate of each block, the first among equals, and how clearly it wins (0 to 255; may be null).
// Returns the mean of the winners' costs.
int64_t kxSelectDisparityWta(const KxDepthContext* ctx, const uint8_t* costs, uint8_t* candidates, uint8_t* confidence);

// The second view's own choice, from the first view's costs: the best candidate of each block, at job size, into the
// job map or a map of its own. reverse gets the costs in its view. Returns as above.
int64_t kxReverseDisparity(KxDepthContext* ctx, uint8_t* reverse, const uint8_t* costs);
int64_t kxReverseDisparityAux(const KxDepthContext* ctx, uint8_t* reverse, const uint8_t* costs,
                              std::vector<uint8_t>* map);

// Twice the mean cost of the blocks around each one, borders repeated.
void kxBoxAggregateCost(const KxDepthContext* ctx, uint8_t* costs, int32_t window);

// Bytes that a depth job needs at most for views of this side. mode 1 and 2 work at a half and at a third of it.
int32_t kxWorkerMemorySize(int32_t side, int32_t mode);

// Spreads the values over lo to hi by their frequency, neighbouring values at most 2 apart.
void kxHistogramStretchLimited(MHandle memory, uint8_t* data, int32_t count, int32_t lo, int32_t hi);

// The least value of each window that doesn't leave the plane; other pixels stay.
void kxMinFilter(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height);

// 1 2 1 in both directions; border pixels stay.
void kxSmooth3x3(MHandle memory, uint8_t* image, int32_t width, int32_t height, int32_t pitch, int32_t channels);

// Means of two maps over 7 x 7 pixels, in which those count most whose colour in `windowColour` is near that of the
// centre in `colour`. Three bytes a pixel.
void kxJointWindowAverage(uint8_t* outA, const uint8_t* colour, uint8_t* outB, const uint8_t* mapA,
                          const uint8_t* windowColour, const uint8_t* mapB, int32_t width, int32_t height);
