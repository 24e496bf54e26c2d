// The light's images: planes, copies, views, scaling and blending.
#include "portrait/lighting/light_image.h"

#include <algorithm>
#include <cstring>

#include "platform/mcv/resize_centered.h"
#include "platform/status.h"
#include "portrait/mask_image.h"

namespace {

// Null for a format that the light doesn't know.
const FormatGeometry* knownFormat(uint32_t format) {
    // Callers take null as nothing to do, not as an error: forPlaneRows visits no rows and
    // shelumaAllocImage reports OK.
    constexpr uint32_t known[] = {PIXFMT_GRAY,   PIXFMT_YUYV,   PIXFMT_BGR24, PIXFMT_RGB24, PIXFMT_YUV24, PIXFMT_BGRA32,
                                  PIXFMT_ARGB32, PIXFMT_RGBA32, PIXFMT_NV12,  PIXFMT_NV21,  PIXFMT_I420,  PIXFMT_YV12};
    return std::find(std::begin(known), std::end(known), format) != std::end(known) ? formatGeometry(format) : nullptr;
}

// Calls body(plane, row, bytes) for every row of an area of this size.
template <class Body>
void forPlaneRows(uint32_t format, int32_t width, int32_t height, Body&& body) {
    // Sizes are shifted down, so an odd last row or column has no part in a plane of half size: 5
    // rows leave 2 there. Padding behind a row's bytes is not visited.
    const FormatGeometry* f = knownFormat(format);
    for (int p = 0; f && p < f->planes; ++p)
        for (int32_t y = 0; y < height >> f->plane[p].shiftY; ++y)
            body(p, y, size_t(width >> f->plane[p].shiftX) * f->plane[p].bytes);
}

uint8_t* rowOf(const ImageDesc& image, int plane, int32_t y) {
    return image.plane[plane] + int64_t(y) * image.pitch[plane];
}

template <class Body>
void forRows(ParallelEngine* pool, int32_t rows, Body&& body) {
    runBands(pool, freeBands(pool, rows, 32), rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) body(y);
    });
}

// The weights add up to 255 and the sum to at most 65025, so 16 bits hold it. Dividing by 256
// rounds down: with alpha 255 a source of 200 comes out as 199.
uint8_t mixed(uint8_t source, uint8_t backdrop, uint8_t alpha) {
    return uint8_t(uint16_t(source * alpha + backdrop * (255 - alpha)) >> 8);
}

void mixLuma(const uint8_t* s, const uint8_t* b, const uint8_t* a, int32_t width, uint8_t* __restrict out) {
    for (int32_t x = 0; x < width; ++x) out[x] = mixed(s[x], b[x], a[x]);
}

// Alpha has a value for each pixel, and pair i lies on pixels 2 * i and 2 * i + 1. Both bytes take
// the alpha of the first, so the order of U and V doesn't matter.
void mixChroma(const uint8_t* s, const uint8_t* b, const uint8_t* a, int32_t pairs, uint8_t* __restrict out) {
    for (int32_t i = 0; i < pairs; ++i) {
        out[2 * i] = mixed(s[2 * i], b[2 * i], a[2 * i]);
        out[2 * i + 1] = mixed(s[2 * i + 1], b[2 * i + 1], a[2 * i]);
    }
}

}  // namespace

uint32_t shelumaAllocImage(MHandle memory, ImageDesc* image) {
    const FormatGeometry* f = knownFormat(image->format);
    if (!f) return QVX_OK;
    const uint32_t status = allocPlanes(memory, image);
    if (status == QVX_OK && f->plane[0].bytes == 4) shelumaClearImage(image, 0);
    return status;
}

// The pointer in plane[0] must be the start of an allocation, so a view from shelumaCropImage must
// not come here. With the planes cleared a second call frees nothing, and format and size stay for
// another shelumaAllocImage.
void shelumaFreeImage(MHandle memory, ImageDesc* image) {
    if (!image) return;
    if (image->plane[0]) MMemFree(memory, image->plane[0]);
    *image = {image->format, image->width, image->height, {}, {}};
}

// Copies the upper left part that both images have, and leaves the rest of a larger dst as it was.
uint32_t shelumaCopyImage(ImageDesc* dst, const ImageDesc* src) {
    if (dst->format != src->format) return QVX_BAD_ARGUMENT;
    forPlaneRows(src->format, std::min(dst->width, src->width), std::min(dst->height, src->height),
                 [&](int p, int32_t y, size_t bytes) { std::memcpy(rowOf(*dst, p, y), rowOf(*src, p, y), bytes); });
    return QVX_OK;
}

uint32_t shelumaClearImage(ImageDesc* image, uint8_t value) {
    forPlaneRows(image->format, image->width, image->height,
                 [&](int p, int32_t y, size_t bytes) { std::memset(rowOf(*image, p, y), value, bytes); });
    return QVX_OK;
}

// Makes a view into src's memory without copying pixels, so it holds only as long as that memory.
// The area must lie inside src, since it is used as it comes.
uint32_t shelumaCropImage(ImageDesc* dst, const ImageDesc* src, const FaceRect* area) {
    if (!dst || !src || !area) return QVX_BAD_ARGUMENT;
    if (!src->plane[0]) {
        *dst = {};
        return QVX_OK;
    }
    const FormatGeometry* f = knownFormat(src->format);
    if (!f) return QVX_OK;
    // Built in a copy, so that dst and src may be the same descriptor: the loop still reads the
    // old planes.
    ImageDesc view = *src;
    view.width = area->right - area->left;
    view.height = area->bottom - area->top;
    for (int p = 0; p < f->planes; ++p) {
        const int32_t left = f->planes == 2 && p == 1 ? area->left & ~1 : area->left;  // chroma pairs stay whole
        view.plane[p] =
            rowOf(*src, p, area->top >> f->plane[p].shiftY) + int64_t(left >> f->plane[p].shiftX) * f->plane[p].bytes;
    }
    *dst = view;
    return QVX_OK;
}

// Equal sizes are a plain copy and need equal formats. Otherwise the source's format picks the
// scaler, and the pixels keep the source's channel order, whatever format dst names.
uint32_t shelumaConvertScale(MHandle memory, ParallelEngine* pool, McvResize* resizer, const ImageDesc* src,
                             ImageDesc* dst) {
    if (!src || !dst) return QVX_BAD_ARGUMENT;
    if (src->width == dst->width && src->height == dst->height) return shelumaCopyImage(dst, src);
    switch (src->format) {
        case PIXFMT_BGR24:
        case PIXFMT_RGB24:
        case PIXFMT_YUV24: return shelumaScaleRgb24(memory, pool, src, dst);
        case PIXFMT_GRAY:
            return guarded([&]() -> uint32_t {
                const int32_t size = 32 * dst->width;
                const Buffer<uint8_t> buffer(size_t(size), memory);
                return uint32_t(mcvResizeGray(buffer.data(), size, src->plane[0], src->width, src->height,
                                              src->pitch[0], dst->plane[0], dst->width, dst->height, dst->pitch[0]));
            });
        case PIXFMT_NV12:
        case PIXFMT_NV21: {
            // Chroma pairs move as wholes, whatever their order.
            ImageDesc from = *src, to = *dst;
            from.format = to.format = PIXFMT_NV21;
            if (resizer) return uint32_t(mcvResizeProcess(resizer, &from, &to, 1));
            McvResize* own = mcvResizeCreate(pool);
            if (!own) return QVX_NO_MEMORY;
            const uint32_t status = uint32_t(mcvResizeProcess(own, &from, &to, 1));
            mcvResizeDestroy(pool, own);
            return status;
        }
    }
    return QVX_UNSUPPORTED;
}

// Mixes the four source pixels around each output pixel's place. The first output lies on the
// first sample, the last one just before the last sample.
uint32_t shelumaScaleRgb24(MHandle, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst) {
    struct Position {
        int32_t first, weight;  // of the next one, in 256ths
    };
    // Stops short of the last sample, so that there always is a next one.
    const auto position = [](int32_t i, int32_t size, int32_t outputs) {
        // From 4 samples to 7 outputs the step is about 0.498: output 6 falls on 2.99, so first is
        // 2 and weight 253. A single output divides by 1 and takes sample 0.
        const float at = float(i) * ((float(size - 1) - 0.01f) / float(std::max(outputs - 1, 1)));
        return Position{int32_t(at), int32_t((at - float(int32_t(at))) * 256)};
    };
    if (std::min(src->width, src->height) < 2) return QVX_BAD_ARGUMENT;
    forRows(pool, dst->height, [&](int y) {
        const Position v = position(y, src->height, dst->height);
        const uint8_t *upper = rowOf(*src, 0, v.first), *lower = rowOf(*src, 0, v.first + 1);
        uint8_t* out = rowOf(*dst, 0, y);
        for (int32_t x = 0; x < dst->width; ++x) {
            const Position h = position(x, src->width, dst->width);
            for (int c = 0; c < 3; ++c) {
                const int i = 3 * h.first + c;
                // i + 3 is the same channel of the next pixel. The mixes across and down each
                // multiply by 256, which the shift by 16 takes back; the largest sum, 255 * 65536,
                // fits an int.
                const int p = h.weight * upper[i + 3] + (256 - h.weight) * upper[i];
                const int q = h.weight * lower[i + 3] + (256 - h.weight) * lower[i];
                out[3 * x + c] = uint8_t((p * (256 - v.weight) + q * v.weight) >> 16);
            }
        }
    });
    return QVX_OK;
}

uint32_t shelumaApplyLut(MHandle, ParallelEngine* pool, const uint8_t table[256], const ImageDesc* src,
                         ImageDesc* dst) {
    forRows(pool, src->height, [&](int y) { applyTable(table, rowOf(*src, 0, y), src->width, rowOf(*dst, 0, y)); });
    return QVX_OK;
}

// Works on two luma rows and their chroma row at a time: pair 3 covers luma rows 6 and 7 and
// chroma row 3, which goes by the alpha of row 6. An odd last row or column is left to the caller,
// and only the first layer is read.
uint32_t shelumaBlendNv21(MHandle, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t) {
    const ImageDesc &backdrop = layers[0].backdrop, &alpha = layers[0].alpha;
    forRows(pool, source->height / 2, [&](int pair) {
        for (int y = 2 * pair; y < 2 * pair + 2; ++y)
            mixLuma(rowOf(*source, 0, y), rowOf(backdrop, 0, y), rowOf(alpha, 0, y), source->width & ~1,
                    rowOf(*output, 0, y));
        mixChroma(rowOf(*source, 1, pair), rowOf(backdrop, 1, pair), rowOf(alpha, 0, 2 * pair), source->width / 2,
                  rowOf(*output, 1, pair));
    });
    return QVX_OK;
}

// Both bytes of a chroma pair are mixed alike, so NV12 needs no code of its own; the backdrop's
// pairs must have the source's order.
uint32_t shelumaBlendNv12(MHandle memory, ParallelEngine* pool, const ImageDesc* source, ImageDesc* output,
                          const ShelumaBlendLayer* layers, int32_t layerCount) {
    return shelumaBlendNv21(memory, pool, source, output, layers, layerCount);
}
