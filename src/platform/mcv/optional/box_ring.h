// The core of the mean over square windows: keeps the horizontal sums of the window's rows in a ring, and their totals
// by column.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace mcv {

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

}  // namespace mcv
