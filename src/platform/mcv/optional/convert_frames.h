// Converters of frames without gaps between their rows and planes.
#pragma once

#include <cstdint>

// Even widths, but for RGB24. 0, or the bits of MCV_NULL or MCV_REFUSED with nothing written.
uint32_t mcvCvtYUYVToI420Buf(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height);
uint32_t mcvCvtI420ToNV12Buf(const uint8_t* src, uint8_t* dst, int64_t width, int64_t height);
uint32_t mcvCvtRGB24ToBGR24Buf(const uint8_t* src, uint8_t* dst, int64_t width, int64_t height);
