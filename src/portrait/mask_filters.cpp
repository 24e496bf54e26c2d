// Filters, tone curves and combinations of masks.
#include "portrait/mask_filters.h"

#include <algorithm>

#include "platform/box_mean.h"
#include "portrait/mask_resize.h"

namespace {

uint8_t* rowOf(const ImageDesc& image, int y) { return image.plane[0] + int64_t(y) * image.pitch[0]; }

uint32_t boxMean(ParallelEngine* pool, const ImageDesc& src, ImageDesc& dst, int32_t radius) {
    return imgBoxBlurBands(pool, src.plane[0], src.width, src.height, src.pitch[0], dst.plane[0], dst.pitch[0], radius);
}

}  // namespace

// Takes gray images, and semi-planar ones, of which it filters the luma alone: dst's chroma is not
// written.
uint32_t pmaskBoxFilter(MHandle memory, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, int32_t radius) {
    if (!src || !dst || !src->plane[0] || !dst->plane[0] || src->width != dst->width || src->height != dst->height ||
        src->format != dst->format || radius < 0)
        return QVX_BAD_ARGUMENT;
    const bool luma = isSemiPlanar420(src->format);
    if (src->format != PIXFMT_GRAY && !luma) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        uint32_t status;
        // A mean needs neighbours that filtering in place could already have overwritten, so the
        // source is copied first.
        if (src->plane[0] == dst->plane[0]) {
            ScratchMask copy(memory, src->width, src->height);
            forRows(pool, src->height, [&](int y) { std::copy_n(rowOf(*src, y), src->width, rowOf(copy.desc, y)); });
            status = boxMean(pool, copy.desc, *dst, radius);
        } else {
            status = boxMean(pool, *src, *dst, radius);
        }
        // For a semi-planar image with a radius above 1 this reports QVX_UNSUPPORTED after the
        // luma has gone through the filter.
        return status == QVX_OK && luma && radius > 1 ? uint32_t(QVX_UNSUPPORTED) : status;
    });
}

uint32_t boxFilterTwice(MHandle memory, ParallelEngine* pool, ImageDesc* image, int32_t radius, int32_t nextRadius) {
    if (!image || !image->plane[0]) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        if (image->format != PIXFMT_GRAY) {
            const uint32_t status = pmaskBoxFilter(memory, pool, image, image, radius);
            return status != QVX_OK ? status : pmaskBoxFilter(memory, pool, image, image, nextRadius);
        }
        // Gray goes to the scratch image and back, so one buffer serves both passes. The first
        // pass writes only to the scratch image, so if it fails, the image is still as it was.
        ScratchMask between(memory, image->width, image->height);
        const uint32_t status = boxMean(pool, *image, between.desc, radius);
        return status != QVX_OK ? status : boxMean(pool, between.desc, *image, nextRadius);
    });
}

uint32_t pmaskApplyLut(ImageDesc* image, const uint8_t table[256]) {
    return pmaskApplyLutParallel(nullptr, image, table, nullptr);
}

uint32_t pmaskApplyLutParallel(ParallelEngine* pool, ImageDesc* image, const uint8_t table1[256],
                               const uint8_t table2[256]) {
    if (!image || !image->plane[0] || !table1) return QVX_BAD_ARGUMENT;
    uint8_t table[256];
    // Both curves become one table, table1 first, so that each pixel is looked up once: if
    // table1[10] is 20 and table2[20] is 35, then 10 becomes 35.
    for (int v = 0; v < 256; ++v) table[v] = table2 ? table2[table1[v]] : table1[v];
    forRows(pool, image->height, [&](int y) { applyTable(table, rowOf(*image, y), image->width, rowOf(*image, y)); });
    return QVX_OK;
}

// The pointers are tested before any is read, then each image by itself, with its own status
// passed on, and the sizes last.
uint32_t checkAlike(const ImageDesc* a, const ImageDesc* b, const ImageDesc* out) {
    if (!a || !b || !out || a->format != b->format || a->format != out->format) return QVX_BAD_ARGUMENT;
    for (const ImageDesc* image : {a, b, out})
        if (const uint32_t status = pmaskCheckImage(image)) return status;
    const bool alike =
        a->width == b->width && a->width == out->width && a->height == b->height && a->height == out->height;
    return alike ? QVX_OK : QVX_BAD_ARGUMENT;
}

// Joins two masks, so that a pixel counts as much as in the stronger one: 40 and 90 give 90.
uint32_t largerOfMasks(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out) {
    return combineMasks(pool, a, b, out, [](uint8_t p, uint8_t q, uint8_t) { return std::max(p, q); });
}
