// Reads camera frames through remap tables, straight into the small images that the depth job works on.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Whether frames of this format can be read: those of films, BGR24, RGB24 and gray.
bool kxCanRemap(uint32_t format);

// The frame's brightness at each table position: the mean of 4 x 4 luma pixels (positions outside take the border), of
// 2 x 2 gray ones or of 2 x 2 x 3 colour bytes (0 outside). dst and the tables have width x height entries without row
// padding. Other formats write nothing. Step and pool change nothing.
void kxRemapPlane(const ImageDesc* src, uint8_t* dst, int32_t width, int32_t height, const float* tableX,
                  const float* tableY, int32_t step = 1, ParallelEngine* pool = nullptr);

// The frame in three bytes a pixel at dst's first pitch: B, G, R or R, G, B as in the source, Y, U, V for film formats.
// A gray source gives one byte a pixel. 0 outside the frame. A table row has mul times dst's width entries.
void kxRemapImage(const ImageDesc* src, ImageDesc* dst, const float* tableX, const float* tableY, int32_t mul = 1);
