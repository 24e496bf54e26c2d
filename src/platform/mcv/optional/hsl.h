// Hue, saturation and lightness in 8 bits: H, S, L for each pixel. The hue circle has 255 steps, red 0, green 85
// and blue 170; it is cut at red, so hues just below red are 0. Grays have hue 170. The results are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

void mcvPixelBGRToHSL(uint32_t b, uint32_t g, uint32_t r, uint8_t* out);

// Sides are at least 3.
int32_t mcvCvtBGR24ToHSL(const uint8_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                         int32_t dstPitch);
// 16-bit pixels are widened with zeros. srcPitch is in bytes.
int32_t mcvCvtRGB565ToHSL(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                          int32_t dstPitch);
int32_t mcvCvtBGR565ToHSL(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                          int32_t dstPitch);
int32_t mcvCvtI420ToHSL(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t width, uint32_t height,
                        uint8_t* dst, int32_t yPitch, int32_t uvPitch, int32_t dstPitch);
