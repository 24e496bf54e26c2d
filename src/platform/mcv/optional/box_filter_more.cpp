/*
 * Opens the shared box core to other callers: row sums alone, and the luma of packed YUYV, which
 * it reaches by stepping two bytes at a time. The filter in bands goes to the rounded blur of the
 * image library instead and only translates its status.
 */
#include "platform/mcv/optional/box_filter_more.h"

#include "platform/box_mean.h"
#include "platform/mcv/optional/box_ring.h"

using namespace mcv;

void mcvBoxRowSums(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n) { rowSums<1>(row, out, int(r), int(n)); }

void mcvBoxRowSumsStride2(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n) {
    rowSums<2>(row, out, int(r), int(n));
}

int32_t mcvBoxFilterYUYVLuma(uint8_t* image, uint16_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                             int32_t pitch) {
    if (!image || !buffer) return MCV_NULL;
    if (width < 4 || width % 2 || height < 4 || k < 3 || k % 2 == 0) return MCV_REFUSED;
    // The width is even here, so k stays odd: 6 gives 5.
    if (width < k) k = width - 1;
    // The column totals take the first width 32-bit words; the ring of row sums follows.
    auto* columns = reinterpret_cast<uint32_t*>(buffer);
    boxFilter<2>(image, image, columns, reinterpret_cast<uint16_t*>(columns + width), int(k), int(width), int(height),
                 pitch);
    return MCV_OK;
}

int32_t mcvBoxFilterBands(ParallelEngine* pool, const uint8_t* src, uint8_t* dst, uint32_t width, uint32_t height,
                          int32_t srcPitch, int32_t dstPitch, uint32_t radius) {
    if (!src || !dst) return MCV_NULL;
    if (radius > width) radius = (width - 1) | 1;
    const uint32_t status =
        imgBoxBlurBands(pool, src, int32_t(width), int32_t(height), srcPitch, dst, dstPitch, int32_t(radius));
    // Whatever the blur reports as a failure becomes this one status.
    return status == QVX_OK ? MCV_OK : MCV_NO_MEMORY;
}
