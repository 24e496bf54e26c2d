// NV21 with a quarter of its chroma columns and rows.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

// To and from NV21_410. Sides are multiples of 4. 0, or the bits of MCV_NULL or MCV_REFUSED with nothing written.
uint32_t mcvCvtNV21ToNV21_410(const ImageDesc* src, ImageDesc* dst);
uint32_t mcvCvtNV21_410ToNV21(const ImageDesc* src, ImageDesc* dst);
// The same with room for all of NV21's chroma in the NV21_410 image, zero where it isn't used. The way back may
// then take place in one image.
uint32_t mcvCvtNV21ToNV21_410Alt(const ImageDesc* src, ImageDesc* dst);
uint32_t mcvCvtNV21_410ToNV21Alt(const ImageDesc* src, ImageDesc* dst);
