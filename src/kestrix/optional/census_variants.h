// Other ways to describe a pixel by its surroundings, and to compare blocks (see census.h). Planes have no row padding.
#pragma once

#include <cstdint>

#include "kestrix/depth_map_estimator/census.h"
#include "platform/image_desc.h"

// A bit is 1 where a neighbour is brighter than the centre. The window is cut at the borders, and gives fewer bits.
void kxCensusCenterClipped(const uint8_t* plane, int32_t width, int32_t height, int32_t radius, uint32_t* codes);
// A bit is 1 where a pixel exceeds the window's mean; the first pixel is bit 0. Only whole windows are coded.
void kxCensusMeanDirect(const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth, int32_t windowHeight,
                        uint32_t* codes);
// The same for the pixels at the first (window size - 1) offsets, the first in the highest bit, and last the centre.
// Other pixels get 0. Without memory the codes stay as they were.
void kxCensusMeanTable(MHandle memory, const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth,
                       int32_t windowHeight, const int32_t* offsets, uint32_t* codes);
// A bit is 1 where the pixel at an offset is darker than the centre.
void kxCensusCenterTable(const uint8_t* plane, int32_t width, int32_t height, int32_t radiusX, int32_t radiusY,
                         const int32_t* offsets, uint32_t* codes);

// Costs of the whole grid; its first and last row are 0.
void kxCensusCostVolume(const KxDepthContext* ctx, const uint32_t* mainCodes, const uint32_t* auxCodes, uint8_t* costs,
                        int32_t skip);
// One candidate at a time, with candidate k being disparity dmin + k.
void kxCensusMatchingCostRef(const KxCostJob* job);
// From the colours of the job and of the second view, an image like the job's, candidate k being disparity dmin + k.
// Those beyond the view keep a middling cost.
void kxColorMatchingCost(const KxDepthContext* ctx, const void*, const ImageDesc* auxColour, uint8_t* costs);

// In turned views, takes pixels off the mask (0) that one up to nine rows below them hides.
void kxMarkOccludedVertical(const uint8_t* disparity, uint8_t* mask, const void*, int32_t width, int32_t height,
                            int32_t step, int32_t quarterTurns);
