// More ways to combine and shape masks, beside those of mask_filters.h.
#pragma once

#include "portrait/mask_filters.h"

// The smaller of two pixels, or with a flag the larger one. The three may be the same image.
uint32_t pmaskMinImages(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out, uint32_t flag);
// boxFilterTwice. useMcv: with the means of mcvBoxFilter, and its statuses.
uint32_t pmaskBlurXY(MHandle memory, ParallelEngine* pool, ImageDesc* image, int32_t rx, int32_t ry, int32_t useMcv);
// a - b where that is above 0; elsewhere out stays.
uint32_t pmaskSubtractPositive(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out);
// The smaller of out and a where b is not 0.
uint32_t pmaskMinWhere(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out);
// Black below the threshold, else white.
uint32_t pmaskThreshold(ParallelEngine* pool, ImageDesc* image, int32_t threshold);
// An S-curve around 128 that gets steeper with the gain.
uint32_t pmaskSigmoid(MHandle memory, ParallelEngine* pool, int32_t gain, ImageDesc* image);
