// Refinements of a finished disparity map by its picture, other than the depth job's own. Maps have no row padding.
#pragma once

#include <cstdint>

#include "kestrix/estimator.h"
#include "platform/image_desc.h"
#include "platform/memory.h"

// Refines the map at half its size and enlarges it again. Width and height are even; the guide is a frame of the same
// scene, at least half as large and of a format that kxResizeImage takes.
uint32_t kxRefineHalfSize(uint8_t* map, int32_t width, int32_t height, const ImageDesc* guide);

// Refines a map of the guide's size (three bytes a pixel, at least 15 x 15), mixes it with the previous one and gives
// each face one depth. Values of threshold and more are invalid. previous and faces may be null. The map's first three
// bytes are the state of kxFocusBehindHysteresis, which is carried over. 0; 1 when nothing was refined.
int32_t kxRefineWithFaces(MHandle memory, const void*, const uint8_t* previous, const ImageDesc* guide, uint8_t* map,
                          int32_t threshold, const KxFaceList* faces);

// 1 while the point lies behind the foreground. It takes ten maps in a row to change that; the map's first three bytes
// remember it.
uint32_t kxFocusBehindHysteresis(uint8_t* map, int32_t width, int32_t height, int32_t x, int32_t y);

// Whether a point of the camera's frame is about as near as the foreground of the estimator's current map.
bool kxPointNearForeground(const KxDepthContext* ctx, int32_t x, int32_t y);

// QVX_OK for two images of one size and mode 0; QVX_UNSUPPORTED for another mode, QVX_BAD_ARGUMENT for other sizes, -1
// without memory.
int32_t kxCheckImagePair(MHandle memory, const ImageDesc* a, ImageDesc* b, int32_t mode);

// kxTemporalBlend with a status: 0.
int32_t kxTemporalBlendStatus(uint8_t* map, const uint8_t* colour, const uint8_t* previousMap,
                              const uint8_t* previousColour, int32_t gridWidth, int32_t gridHeight, float shiftX,
                              float shiftY, float newMapShare);
