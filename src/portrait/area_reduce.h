// Reducing a picture to a smaller BGR24 one.
#pragma once

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Reduces a BGR24, YUYV, I420, NV12 or NV21 picture to the BGR24 image dst: each pixel is the mean of the area that it
// covers. Writes nothing when dst is larger.
uint32_t reduceToBgr(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst);
