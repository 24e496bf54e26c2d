// Brings the disparity map from the geometry it was matched in to the caller's.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"

// Makes the output map from the carried one.
void kxWarpMapToFrame(KxDepthContext* ctx);

// Fills dst from src, one byte a pixel: pixel (x, y) takes the source at H * (x - xOffset, y - yOffset, 1),
// interpolated; positions outside take the border. Sources of less than 2 x 2 pixels write nothing.
void kxWarpPlane(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst, int32_t dstPitch,
                 int32_t dstW, int32_t dstH, const KxMatrix3& H, int32_t xOffset = 0, int32_t yOffset = 0);
