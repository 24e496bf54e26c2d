// Picks the row kernel for a pair of images, and shares the rows out over a pool.
#include "platform/mcv/optional/resize_object.h"

#include <algorithm>
#include <new>

#include "platform/mcv/optional/resize_centered_formats.h"
#include "platform/optional/forced_cpus.h"

// Doesn't record whose pool it holds. That is why mcvResizeDestroy has to get the same pool
// argument as mcvResizeCreate: null there means that the pool was made here.
struct McvResize {
    ParallelEngine* pool;
};

namespace {

using RowsFn = int32_t (*)(uint8_t*, int32_t, const ImageDesc*, const ImageDesc*, int32_t, int32_t);

// Null when the two images don't go together.
RowsFn rowsFor(const ImageDesc& src, const ImageDesc& dst, uint32_t mode) {
    // Asking for 3 in the smallest of all four sides also keeps zero and negative widths out of
    // the scratch sizes the callers compute afterwards.
    if (src.format != dst.format || std::min({src.width, src.height, dst.width, dst.height}) < 3) return nullptr;
    const bool nearest = mode == 2;
    if (src.format == PIXFMT_GRAY) return nearest ? mcvResizeGrayNearestRows : mcvResizeGrayLinearRows;
    if (src.format == PIXFMT_NV21) return nearest ? mcvResizeNV21NearestRows : mcvResizeNV21LinearRows;
    return nullptr;
}

}  // namespace

McvResize* mcvResizeCreate(ParallelEngine* pool) {
    TaskPool own(pool ? nullptr : parallelEngineCreate(nullptr, 0));
    if (!pool && !own) return nullptr;
    // own still holds a new pool at this point, so a failed allocation doesn't lose it. Only the
    // release below leaves it to the handle.
    auto* resize = new (std::nothrow) McvResize{pool ? pool : own.get()};
    if (!resize) return nullptr;
    parallelEngineForceCpusOnline(resize->pool);
    own.release();
    return resize;
}

int32_t mcvResizeDestroy(ParallelEngine* pool, McvResize* resize) {
    if (!resize) return MCV_NULL;
    parallelEngineRestoreCpus(resize->pool);
    // A caller's pool short-circuits this and keeps running. The handle is deleted below even if
    // stopping an own pool fails, so it is gone after MCV_POOL too.
    const bool stopped = pool || parallelEngineDestroy(resize->pool) == 0;
    delete resize;
    return stopped ? MCV_OK : MCV_POOL;
}

int32_t mcvResizeProcess(McvResize* resize, const ImageDesc* src, const ImageDesc* dst, uint32_t mode) {
    if (!resize || !src || !dst) return MCV_NULL;
    const RowsFn rows = rowsFor(*src, *dst, mode);
    if (!rows) return MCV_REFUSED;
    if (!hasPlanes(*src) || !hasPlanes(*dst)) return MCV_NULL;
    const int32_t bufferSize = 12 * dst->width;
    const int bands = freeBands(resize->pool, dst->height, 32);
    try {
        // One allocation with a slice for each band, so that bands running at once don't share
        // scratch. At a width of 640 a slice has 7680 bytes, and band 2 starts at 15360.
        const Buffer<uint8_t> buffers(size_t(bufferSize) * bands);
        runBands(resize->pool, bands, dst->height, 2, [&](int band, int first, int end) {
            rows(buffers.data() + size_t(bufferSize) * band, bufferSize, src, dst, first, end);
        });
    } catch (const std::bad_alloc&) {
        return MCV_NO_MEMORY;
    }
    return MCV_OK;
}

int32_t mcvResizeRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst, uint32_t mode,
                      int32_t firstRow, int32_t endRow) {
    if (!src || !dst) return MCV_NULL;
    const RowsFn rows = rowsFor(*src, *dst, mode);
    if (!rows || firstRow < 0 || endRow < 0 || std::max(firstRow, endRow) > dst->height) return MCV_REFUSED;
    const int32_t needed = 12 * dst->width;
    if (buffer) return bufferSize < needed ? MCV_REFUSED : rows(buffer, bufferSize, src, dst, firstRow, endRow);
    try {
        // The temporary lives until the end of the full expression, so the kernel has returned
        // before its scratch is freed.
        return rows(Buffer<uint8_t>(size_t(needed)).data(), needed, src, dst, firstRow, endRow);
    } catch (const std::bad_alloc&) {
        return MCV_NO_MEMORY;
    }
}
