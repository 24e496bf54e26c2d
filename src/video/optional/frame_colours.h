// Frames in RGB, and the colours of all frames, as the focus distance reads them.
#pragma once

#include "video/rectified_patches.h"

// The brightness of an RGB frame: of one pixel, and of four, as bkvdDistReadGray takes it.
int rgbLevelAt(const ImageDesc& frame, int x, int y);
void readRgbAsGray(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out);

bool hasColours(const ImageDesc& frame);
// Blue, green and red of a frame that has them.
extern const DistReadRow kReadColour[3];
