// Keeps the horizontal sums of the window's rows in a ring, and their totals by column.
#include "platform/mcv/box_filter.h"

#include <algorithm>

#include "platform/box_mean.h"

namespace {

template <int Step>
void rowSums(const uint8_t* row, uint16_t* out, int r, int n) {
    auto at = [&](int i) { return row[std::clamp(i, 0, n - 1) * Step]; };
    uint32_t sum = 0;
    for (int i = -r; i < r; ++i) sum += at(i);
    for (int i = 0; i < n; ++i) {
        sum += at(i + r);
        out[i] = uint16_t(sum);
        sum -= at(i - r);
    }
}

// Filters every Step-th byte. A row is written only after the last row that its window reaches has been summed up,
// so the source may be overwritten.
template <int Step>
void boxFilter(const uint8_t* src, uint8_t* dst, uint32_t* columns, uint16_t* ring, int k, int width, int height,
               ptrdiff_t pitch) {
    const int r = k / 2;
    const uint32_t reciprocal = (1u << 23) / uint32_t(k * k);
    auto slot = [&](int y) { return ring + size_t((y + k) % k) * width; };
    auto enter = [&](int y) {
        rowSums<Step>(src + std::clamp(y, 0, height - 1) * pitch, slot(y), r, width);
        for (int x = 0; x < width; ++x) columns[x] += slot(y)[x];
    };
    std::fill_n(columns, width, 0u);
    for (int y = -r; y < r; ++y) enter(y);
    for (int y = 0; y < height; ++y) {
        enter(y + r);
        uint8_t* out = dst + y * pitch;
        for (int x = 0; x < width; ++x) {
            out[x * Step] = uint8_t(columns[x] * reciprocal >> 23);
            columns[x] -= slot(y - r)[x];
        }
    }
}

}  // namespace

void mcvBoxRowSums(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n) { rowSums<1>(row, out, int(r), int(n)); }

void mcvBoxRowSumsStride2(const uint8_t* row, uint16_t* out, uint32_t r, uint32_t n) {
    rowSums<2>(row, out, int(r), int(n));
}

int32_t mcvBoxFilter(const uint8_t* src, uint8_t* dst, uint32_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                     int32_t pitch) {
    if (!src || !dst || !buffer) return MCV_NULL;
    if (width < 4 || height < 4 || k < 3 || k % 2 == 0) return MCV_REFUSED;
    if (width < k) k = (width - 1) | 1;
    boxFilter<1>(src, dst, buffer, reinterpret_cast<uint16_t*>(buffer + width), int(k), int(width), int(height), pitch);
    return MCV_OK;
}

int32_t mcvBoxFilterYUYVLuma(uint8_t* image, uint16_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                             int32_t pitch) {
    if (!image || !buffer) return MCV_NULL;
    if (width < 4 || width % 2 || height < 4 || k < 3 || k % 2 == 0) return MCV_REFUSED;
    if (width < k) k = width - 1;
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
    return status == QVX_OK ? MCV_OK : MCV_NO_MEMORY;
}
