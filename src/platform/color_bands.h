// Colour conversion of whole photographs on the pool.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Whole images of equal size; ~1 (nothing written) for other formats than the name says or unequal sizes,
// ~0 for a null image.
uint32_t imgCvtBGR24ToYUYVBands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtBGR24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtRGB24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtNV21ToBGR24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtNV21ToRGB24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);

// Luma and one V, U pair for every pixel to BGR24.
void imgNV21ToBGR24Q14Bands(ParallelEngine* pool, int32_t threads, const uint8_t* y, int32_t yPitch, const uint8_t* vu,
                            int32_t vuPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch);
