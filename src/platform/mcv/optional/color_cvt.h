// Colour conversion of whole images on threads of its own.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"
#include "platform/memory.h"

struct McvColorCvt;

// Starts up to 4 workers, and keeps all CPUs online until the object is destroyed. Null on failure.
McvColorCvt* mcvColorCvtCreate(MHandle memory);

// 0, or the bits of MCV_NULL, or of MCV_REFUSED for formats without a slot and images too small for them. Nothing is
// written then. alpha goes into 32-bit pixels; null means opaque.
uint32_t mcvColorCvtProcess(McvColorCvt* cvt, const ImageDesc* src, ImageDesc* dst, const uint8_t* alpha);

// memory is the handle that the object was created with. 0, or the bits of MCV_NULL or MCV_POOL.
uint32_t mcvColorCvtDestroy(MHandle memory, McvColorCvt* cvt);

// The number, from 0 to 45, of the conversion between the formats of two images; -1 where there is none.
int32_t mcvColorCvtSlot(const ImageDesc* src, const ImageDesc* dst);
