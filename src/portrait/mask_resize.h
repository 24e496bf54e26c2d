// Bringing pictures and masks to another size, and pictures to BGR24.
#pragma once

#include "platform/task_pool.h"
#include "portrait/mask_image.h"

// QVX_UNSUPPORTED for a format that the resize has no business with, QVX_BAD_ARGUMENT for an odd side that its chroma
// can't have, or a missing plane.
uint32_t pmaskCheckImage(const ImageDesc* image);

// Bilinear between two images of one format. Planes of single bytes are doubled by a simpler rule: their pixels come
// out at even positions, and the means of those, rounded down, between them.
uint32_t pmaskResizeImage(MHandle memory, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst);
// The same for gray images with white and black exchanged in the result.
uint32_t resizeInverted(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst);

// Bilinear, between gray images, and rounded down: the bytes differ from those of pmaskResizeImage.
uint32_t scaleGray(MHandle memory, const ImageDesc* src, ImageDesc* dst);

// Same size, I420, NV12 or NV21 to BGR24. Other formats write nothing.
uint32_t pmaskYuvToBgr(const ImageDesc* src, ImageDesc* dst);
