// Keeps the map from flickering: pulls it towards that of the frame before.
#pragma once

#include <cstdint>

// Each block takes a share of the previous map's mean around the place where it was, in which blocks of its colour
// weigh most. Where nothing alike was, the new value stays. colour: three bytes a block. shift: how far the picture
// moved, blocks. newMapShare: 0 to 1. Without memory the map stays as it is.
void kxTemporalBlend(uint8_t* map, const uint8_t* colour, const uint8_t* previousMap, const uint8_t* previousColour,
                     int32_t gridWidth, int32_t gridHeight, float shiftX, float shiftY, float newMapShare);
