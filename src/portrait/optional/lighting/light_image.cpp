// The light's images: planes, tones, scaling and blending.
#include "portrait/optional/lighting/light_image.h"

#include <algorithm>
#include <cstring>

#include "platform/status.h"
#include "portrait/mask_image.h"

namespace {

// Allocates, frees, tones and blends the light's images, handing the rows to the pool. Both blends
// share one body that rests on this formula. Its weights sum to 255, so the sum is at most 65025
// and fits 16 bits. The shift divides by 256, so full alpha comes out slightly darker: 200 at
// alpha 255 gives 51000 >> 8 = 199.
uint8_t mixed(uint8_t source, uint8_t backdrop, uint8_t alpha) {
    return uint8_t(uint16_t(source * alpha + backdrop * (255 - alpha)) >> 8);
}

// __restrict promises the compiler that out doesn't overlap the rows being read.
void mixLuma(const uint8_t* s, const uint8_t* b, const uint8_t* a, int32_t width, uint8_t* __restrict out) {
    for (int32_t x = 0; x < width; ++x) out[x] = mixed(s[x], b[x], a[x]);
}

// Both bytes of a pair take the alpha of the pair's left pixel: pair 3 mixes bytes 6 and 7 with
// a[6].
void mixChroma(const uint8_t* s, const uint8_t* b, const uint8_t* a, int32_t pairs, uint8_t* __restrict out) {
    for (int32_t i = 0; i < pairs; ++i) {
        out[2 * i] = mixed(s[2 * i], b[2 * i], a[2 * i]);
        out[2 * i + 1] = mixed(s[2 * i + 1], b[2 * i + 1], a[2 * i]);
    }
}

}  // namespace

const FormatGeometry* lightFormat(uint32_t format) {
    constexpr uint32_t known[] = {PIXFMT_GRAY,   PIXFMT_YUYV,   PIXFMT_BGR24, PIXFMT_RGB24, PIXFMT_YUV24, PIXFMT_BGRA32,
                                  PIXFMT_ARGB32, PIXFMT_RGBA32, PIXFMT_NV12,  PIXFMT_NV21,  PIXFMT_I420,  PIXFMT_YV12};
    // The list is tested first, so a format outside it gives null even if formatGeometry knows it.
    return std::find(std::begin(known), std::end(known), format) != std::end(known) ? formatGeometry(format) : nullptr;
}

uint32_t shelumaAllocImage(MHandle memory, ImageDesc* image) {
    const FormatGeometry* f = lightFormat(image->format);
    // Success here doesn't mean that there are pixels; a caller with an unchecked format must look
    // at plane[0].
    if (!f) return QVX_OK;
    const uint32_t status = allocPlanes(memory, image);
    // Padding at the row ends is cleared too. The product is taken in size_t because it may exceed
    // int32_t.
    if (status == QVX_OK && f->plane[0].bytes == 4)
        std::memset(image->plane[0], 0, size_t(image->pitch[0]) * size_t(image->height));
    return status;
}

// plane[0] is the start of the one block that holds all planes. Clearing the pointers makes a
// second call do nothing, while format and size stay for a new allocation.
void shelumaFreeImage(MHandle memory, ImageDesc* image) {
    if (!image) return;
    if (image->plane[0]) MMemFree(memory, image->plane[0]);
    *image = {image->format, image->width, image->height, {}, {}};
}

uint32_t shelumaApplyLut(MHandle, ParallelEngine* pool, const uint8_t table[256], const ImageDesc* src,
                         ImageDesc* dst) {
    forRows(pool, src->height, [&](int y) { applyTable(table, rowOf(*src, 0, y), src->width, rowOf(*dst, 0, y)); });
    return QVX_OK;
}

uint32_t shelumaBlendNv21(MHandle, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t) {
    // The first layer is required; layerCount isn't read.
    const ImageDesc &backdrop = layers[0].backdrop, &alpha = layers[0].alpha;
    // One task writes two luma rows and the chroma row they share, so no two tasks write the same
    // row. A 7 by 5 source gives two tasks, for rows 0 to 3 with six pixels each.
    forRows(pool, source->height / 2, [&](int pair) {
        for (int y = 2 * pair; y < 2 * pair + 2; ++y)
            mixLuma(rowOf(*source, 0, y), rowOf(backdrop, 0, y), rowOf(alpha, 0, y), source->width & ~1,
                    rowOf(*output, 0, y));
        mixChroma(rowOf(*source, 1, pair), rowOf(backdrop, 1, pair), rowOf(alpha, 0, 2 * pair), source->width / 2,
                  rowOf(*output, 1, pair));
    });
    return QVX_OK;
}

uint32_t shelumaBlendNv12(MHandle memory, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t layerCount) {
    // The formats differ in the order of U and V. The chroma bytes are mixed by position, so this
    // works as long as the backdrop has the source's order.
    return shelumaBlendNv21(memory, pool, source, output, layers, layerCount);
}
