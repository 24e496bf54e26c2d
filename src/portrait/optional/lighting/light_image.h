// Image operations of the portrait light. Sizes are those of the descriptors; statuses are the QVX_ codes.
#pragma once

#include "platform/image_desc.h"
#include "platform/task_pool.h"
#include "portrait/backdrop.h"

// Null for a format that the light doesn't know.
const FormatGeometry* lightFormat(uint32_t format);

inline uint8_t* rowOf(const ImageDesc& image, int plane, int32_t y) {
    return image.plane[plane] + int64_t(y) * image.pitch[plane];
}

// Gives an image of known format and size its planes, in one block that shelumaFreeImage releases; those with an alpha
// channel begin cleared. A format that the light doesn't know gets none, and 0.
uint32_t shelumaAllocImage(MHandle memory, ImageDesc* image);
void shelumaFreeImage(MHandle memory, ImageDesc* image);

// Gray images of one size.
uint32_t shelumaApplyLut(MHandle memory, ParallelEngine* pool, const uint8_t table[256], const ImageDesc* src,
                         ImageDesc* dst);

// What shows where alpha, a gray image of the same size, is low.
struct ShelumaBlendLayer {
    ImageDesc backdrop, alpha;
};
// Lays the source over the first layer's backdrop. Chroma pairs go by the alpha of their top left pixel. An odd last
// row and column are not written.
uint32_t shelumaBlendNv21(MHandle memory, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t layerCount);
uint32_t shelumaBlendNv12(MHandle memory, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t layerCount);
