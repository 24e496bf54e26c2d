// Filters, tone curves and combinations of masks. They work on plane 0, which for a YUV image is its luma, and spread
// over the pool when there is one.
#pragma once

#include <algorithm>

#include "platform/task_pool.h"
#include "portrait/mask_image.h"

// Mean of the (2 * radius + 1) squared window, border pixels repeated. dst may be src. Of NV12 and NV21 only the luma
// is filtered, and radii above 1 answer QVX_UNSUPPORTED after that.
uint32_t pmaskBoxFilter(MHandle memory, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, int32_t radius);
// Two of them in place, one after the other.
uint32_t boxFilterTwice(MHandle memory, ParallelEngine* pool, ImageDesc* image, int32_t radius, int32_t nextRadius);

// Replaces each level by the table's, then by that of the second table, if there is one.
uint32_t pmaskApplyLut(ImageDesc* image, const uint8_t table[256]);
uint32_t pmaskApplyLutParallel(ParallelEngine* pool, ImageDesc* image, const uint8_t table1[256],
                               const uint8_t table2[256]);

// QVX_OK when a combination can take them: three images of one format and size.
uint32_t checkAlike(const ImageDesc* a, const ImageDesc* b, const ImageDesc* out);

// Every pixel of out becomes value(a's, b's, its own). The three may be the same image.
template <class Value>
uint32_t combineMasks(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out, Value&& value) {
    if (const uint32_t status = checkAlike(a, b, out)) return status;
    runBands(pool, freeBands(pool, out->height, 64), out->height, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            const uint8_t *p = a->plane[0] + int64_t(y) * a->pitch[0], *q = b->plane[0] + int64_t(y) * b->pitch[0];
            uint8_t* row = out->plane[0] + int64_t(y) * out->pitch[0];
            // By way of memory that is surely none of theirs: only then does the compiler use vectors.
            uint8_t piece[512];
            for (int x0 = 0; x0 < out->width; x0 += 512) {
                const int count = std::min(512, out->width - x0);
                for (int x = 0; x < count; ++x) piece[x] = value(p[x0 + x], q[x0 + x], row[x0 + x]);
                std::copy_n(piece, count, row + x0);
            }
        }
    });
    return QVX_OK;
}

// The larger of two pixels.
uint32_t largerOfMasks(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out);
