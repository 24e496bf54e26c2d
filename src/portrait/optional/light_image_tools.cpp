// Copies, views and scaling of the light's images.
#include "portrait/optional/light_image_tools.h"

#include <algorithm>
#include <cstring>

#include "platform/status.h"
#include "portrait/mask_resize.h"

namespace {

// Calls body(plane, row, bytes) for every row of an area of this size.
template <class Body>
void forPlaneRows(uint32_t format, int32_t width, int32_t height, Body&& body) {
    // A format without a geometry gets no calls at all. Shifted sizes round down: a height of 5
    // gives 2 rows in a plane of half height.
    const FormatGeometry* f = lightFormat(format);
    for (int p = 0; f && p < f->planes; ++p)
        for (int32_t y = 0; y < height >> f->plane[p].shiftY; ++y)
            body(p, y, size_t(width >> f->plane[p].shiftX) * f->plane[p].bytes);
}

}  // namespace

// Where the sizes differ, only the common area from the top left corner is copied, and the rest of
// dst keeps its content.
uint32_t shelumaCopyImage(ImageDesc* dst, const ImageDesc* src) {
    if (dst->format != src->format) return QVX_BAD_ARGUMENT;
    forPlaneRows(src->format, std::min(dst->width, src->width), std::min(dst->height, src->height),
                 [&](int p, int32_t y, size_t bytes) { std::memcpy(rowOf(*dst, p, y), rowOf(*src, p, y), bytes); });
    return QVX_OK;
}

// Luma and chroma bytes alike get the value.
uint32_t shelumaClearImage(ImageDesc* image, uint8_t value) {
    forPlaneRows(image->format, image->width, image->height,
                 [&](int p, int32_t y, size_t bytes) { std::memset(rowOf(*image, p, y), value, bytes); });
    return QVX_OK;
}

// Makes a view, not a copy: dst points into the memory of src, keeps its pitches and must not
// outlive it. An empty source gives an empty view. Right and bottom of the area are exclusive.
uint32_t shelumaCropImage(ImageDesc* dst, const ImageDesc* src, const FaceRect* area) {
    if (!dst || !src || !area) return QVX_BAD_ARGUMENT;
    if (!src->plane[0]) {
        *dst = {};
        return QVX_OK;
    }
    const FormatGeometry* f = lightFormat(src->format);
    if (!f) return QVX_OK;
    // Built apart and assigned at the end, because the planes are still read from src; dst may
    // therefore be the same descriptor.
    ImageDesc view = *src;
    view.width = area->right - area->left;
    view.height = area->bottom - area->top;
    for (int p = 0; p < f->planes; ++p) {
        // With left at 5, the interleaved chroma starts at 4 while luma starts at 5; an odd start
        // would exchange the two chroma bytes.
        const int32_t left = f->planes == 2 && p == 1 ? area->left & ~1 : area->left;  // chroma pairs stay whole
        view.plane[p] =
            rowOf(*src, p, area->top >> f->plane[p].shiftY) + int64_t(left >> f->plane[p].shiftX) * f->plane[p].bytes;
    }
    *dst = view;
    return QVX_OK;
}

uint32_t shelumaConvertScale(MHandle memory, ParallelEngine* pool, McvResize* resizer, const ImageDesc* src,
                             ImageDesc* dst) {
    if (!src || !dst) return QVX_BAD_ARGUMENT;
    if (src->width == dst->width && src->height == dst->height) return shelumaCopyImage(dst, src);
    switch (src->format) {
        case PIXFMT_BGR24:
        case PIXFMT_RGB24:
        case PIXFMT_YUV24: return shelumaScaleRgb24(memory, pool, src, dst);
        case PIXFMT_GRAY: return scaleGray(memory, src, dst);
        case PIXFMT_NV12:
        case PIXFMT_NV21: {
            // Chroma pairs move as wholes, whatever their order.
            ImageDesc from = *src, to = *dst;
            // Only the local descriptors are relabelled; the caller's images keep their format.
            from.format = to.format = PIXFMT_NV21;
            if (resizer) return uint32_t(mcvResizeProcess(resizer, &from, &to, 1));
            // Without a resizer from the caller, one is made for this call alone and destroyed
            // once its status is saved.
            McvResize* own = mcvResizeCreate(pool);
            if (!own) return QVX_NO_MEMORY;
            const uint32_t status = uint32_t(mcvResizeProcess(own, &from, &to, 1));
            mcvResizeDestroy(pool, own);
            return status;
        }
    }
    return QVX_UNSUPPORTED;
}

uint32_t shelumaScaleRgb24(MHandle, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst) {
    struct Position {
        int32_t first, weight;  // of the next one, in 256ths
    };
    // Stops short of the last sample, so that there always is a next one.
    const auto position = [](int32_t i, int32_t size, int32_t outputs) {
        // Spreads the outputs from the first sample to just before the last. From 4 samples to 7,
        // output 6 lies at 2.99: first is 2 and weight 253. A single output would divide by 0
        // without the lower limit, and takes sample 0.
        const float at = float(i) * (float(size - 1) - 0.01f) / float(std::max(outputs - 1, 1));
        return Position{int32_t(at), int32_t((at - float(int32_t(at))) * 256)};
    };
    // Interpolation reads a next sample in both directions, so one row or one column isn't enough.
    if (std::min(src->width, src->height) < 2) return QVX_BAD_ARGUMENT;
    const auto scaleRow = [&](int32_t y) {
        const Position v = position(y, src->height, dst->height);
        const uint8_t *upper = rowOf(*src, 0, v.first), *lower = rowOf(*src, 0, v.first + 1);
        uint8_t* out = rowOf(*dst, 0, y);
        for (int32_t x = 0; x < dst->width; ++x) {
            const Position h = position(x, src->width, dst->width);
            for (int c = 0; c < 3; ++c) {
                const int i = 3 * h.first + c;
                // Blends across in both rows, then down. Each step multiplies by 256, so the final
                // shift by 16 undoes both and rounds down. Samples 100 and 200 with weight 64 give
                // 32000, which is 125 in 256ths.
                const int p = h.weight * upper[i + 3] + (256 - h.weight) * upper[i];
                const int q = h.weight * lower[i + 3] + (256 - h.weight) * lower[i];
                out[3 * x + c] = uint8_t((p * (256 - v.weight) + q * v.weight) >> 16);
            }
        }
    };
    // Rows can be shared out freely, since each reads only src and writes its own row of dst.
    runBands(pool, freeBands(pool, dst->height, 32), dst->height, 1, [&](int, int first, int end) {
        for (int32_t y = first; y < end; ++y) scaleRow(y);
    });
    return QVX_OK;
}
