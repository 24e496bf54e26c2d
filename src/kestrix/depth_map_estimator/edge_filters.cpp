// The recursive edge filters and their weights.
#include "kestrix/depth_map_estimator/edge_filters.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kestrix/depth_map_estimator/edge_sweeps.h"
#include "platform/status.h"

using namespace edge_sweeps;

const uint16_t* kxGetEdgeWeightTable() {
    static const std::array<uint16_t, 768> table = [] {
        std::array<uint16_t, 768> t = {};
        for (int i = 0; i < 100; ++i) t[i] = uint16_t(4096 * std::exp(-i / 12.0));
        return t;
    }();
    return table.data();
}

void kxSweepDownAndUp(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    const int width = guide->width, height = guide->height;
    const size_t size = size_t(width) * height;
    const uint16_t* table = kxGetEdgeWeightTable();
    guarded([&] {
        // Weights between a pixel and the ones below it and below to its right; the map with two more bits.
        const Buffer<uint16_t> down(size, memory), diagonal(size, memory), fine(size, memory);
        const Buffer<uint8_t> apart(size_t(width) * 3, memory);
        for (size_t i = 0; i < size; ++i) fine[i] = uint16_t(map[i] * 4);

        auto weigh = [&](const uint8_t* a, const uint8_t* b, int count, uint16_t* out) {
            uint8_t* __restrict d = apart.data();
            for (int i = 0; i < 3 * count; ++i) d[i] = uint8_t(std::max(a[i], b[i]) - std::min(a[i], b[i]));
            for (int x = 0; x < count; ++x) out[x] = table[d[3 * x] + d[3 * x + 1] + d[3 * x + 2]];
        };
        for (int y = 0; y + 1 < height; ++y) {
            const uint8_t* row = guide->plane[0] + ptrdiff_t(y) * guide->pitch[0];
            const uint8_t* below = row + guide->pitch[0];
            weigh(row, below, width, &down[size_t(y) * width]);
            weigh(row, below + 3, width - 1, &diagonal[size_t(y) * width]);
        }

        // Both neighbours lie in a finished row. The quotients are below 1024: truncated floats are exact.
        auto sweepRow = [](uint16_t* __restrict row, const uint16_t* straight, const uint16_t* aslant,
                           const uint16_t* straightWeight, const uint16_t* aslantWeight, int count) {
            for (int x = 0; x < count; ++x) {
                const int a = straightWeight[x], b = aslantWeight[x];
                const int sum = int(kSelf) * row[x] + a * straight[x] + b * aslant[x];
                row[x] = uint16_t(int(float(sum) / float(int(kSelf) + a + b)));
            }
        };
        for (int y = kTop; y < height; ++y) {
            uint16_t* row = &fine[size_t(y) * width] + kLeft;
            const ptrdiff_t above = ptrdiff_t(y - 1) * width + kLeft;
            sweepRow(row, row - width, row - width - 1, down.data() + above, diagonal.data() + above - 1,
                     width - kLeft);
        }
        for (int y = height - 1 - kFarEnd; y >= 0; --y) {
            uint16_t* row = &fine[size_t(y) * width];
            const ptrdiff_t here = ptrdiff_t(y) * width;
            sweepRow(row, row + width, row + width + 1, down.data() + here, diagonal.data() + here, width - kFarEnd);
        }
        for (size_t i = 0; i < size; ++i) map[i] = uint8_t(fine[i] >> 2);
        return QVX_OK;
    });
}

void kxSweepBothAxes(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    sweepAll(memory, guide, pixelStep(guide), map, [](uint32_t m, uint32_t a, uint32_t na, uint32_t b, uint32_t nb) {
        return uint8_t((kSelf * m + a * na + b * nb) / (kSelf + a + b));
    });
}

void kxSmoothAlongEdges(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    (guide->format == PIXFMT_GRAY ? kxSweepBothAxes : kxSweepDownAndUp)(memory, guide, map);
}
