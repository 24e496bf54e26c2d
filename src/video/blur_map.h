// From a depth map and a focus point to how strongly each part of the frame is blurred. Maps are 8-bit gray images.
#pragma once

#include <vector>

#include "platform/image_desc.h"

// The median of the map around a frame point. scale: frame width / map width.
uint32_t bkvdSampleFocusPoint(const ImageDesc* map, int32_t x, int32_t y, float scale);

// How far each pixel lies from the focus value. above and below: the largest radius on either side of it; the shorter
// side is stretched. Values below the focus, the nearer things, get at most capFactor 16ths of the longer side.
void bkvdBuildRadiusMap(const ImageDesc* map, ImageDesc* radiusMap, int32_t focus, int32_t above, int32_t below,
                        int32_t capFactor);

// Blur (0 to 255) for each radius: none within sharpMargin of the range, the whole blur for the last fullBlurMargin.
void bkvdBuildBlurTable(uint8_t table[256], int32_t blurLevel, int32_t range, float fullBlurMargin, float sharpMargin);

void bkvdApplyLut(const ImageDesc* src, ImageDesc* dst, const uint8_t table[256]);

// current = current * factor + previous * the rest, and no further from previous than step, so that the blur doesn't
// jump from frame to frame.
void bkvdBlendMapTemporal(ImageDesc* current, const ImageDesc* previous, float factor, uint8_t step);

// Moves each pixel of share by up to step: towards 255 where the map is above the threshold, elsewhere towards 0.
void bkvdFollowThreshold(const ImageDesc* map, uint8_t threshold, uint8_t step, ImageDesc* share);

// 2x enlargement.
void bkvdUpsamplePlane2x(const ImageDesc* src, ImageDesc* dst);

// Whether anything moved since the frame that `seen` was taken from, however slowly; light that changes
// everywhere alike doesn't count. If so, seen is taken from this one: the brightness of the picture's parts. Begins
// empty.
bool bkvdHasMoved(const ImageDesc* frame, std::vector<int>* seen);
