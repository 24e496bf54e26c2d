// The resize object: scales gray and NV21 images on a pool.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"
#include "platform/task_pool.h"

struct McvResize;

// Runs on the caller's pool, or without one on a pool of its own with a worker for each CPU. Brings offline CPUs
// online until the object is destroyed. Null on failure.
McvResize* mcvResizeCreate(ParallelEngine* pool);
// pool: what mcvResizeCreate got. An McvStatus.
int32_t mcvResizeDestroy(ParallelEngine* pool, McvResize* resize);

// mode 2 takes the nearest sample, every other mode is bilinear. Both images have the same format, PIXFMT_GRAY or
// PIXFMT_NV21, and sides of at least 3. Chroma pairs are copied whole, so NV12 images may be labelled NV21.
// An McvStatus.
int32_t mcvResizeProcess(McvResize* resize, const ImageDesc* src, const ImageDesc* dst, uint32_t mode);

// Rows [firstRow, endRow) of the same on the calling thread; firstRow is even for NV21. buffer: 12 bytes a
// destination column, or null.
int32_t mcvResizeRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst, uint32_t mode,
                      int32_t firstRow, int32_t endRow);
