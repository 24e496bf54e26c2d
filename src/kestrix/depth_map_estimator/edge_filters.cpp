// The recursive edge filters and their weights.
#include "kestrix/depth_map_estimator/edge_filters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "kestrix/depth_map_estimator/worker_scratch.h"
#include "platform/status.h"

namespace {

constexpr uint32_t kSelf = 1536;  // a pixel's weight for itself; that of a neighbour of its colour is 4096
// Sweeps begin behind these borders.
constexpr int kTop = 3, kLeft = 32, kFarEnd = 4;

}  // namespace

const uint16_t* kxGetEdgeWeightTable() {
    static const std::array<uint16_t, 768> table = [] {
        std::array<uint16_t, 768> t = {};
        for (int i = 0; i < 100; ++i) t[i] = uint16_t(4096 * std::exp(-i / 12.0));
        return t;
    }();
    return table.data();
}

const uint16_t* kxGetEdgeReciprocalTable() {
    static const std::array<uint16_t, 8193> table = [] {
        std::array<uint16_t, 8193> t = {};
        for (uint32_t i = 1; i < t.size(); ++i) t[i] = uint16_t((1u << 24) / (256 + i));
        return t;
    }();
    return table.data();
}

void kxRecursiveEdgeFilterB(MHandle memory, const ImageDesc* guide, uint8_t* map) {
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

namespace {

// Filter A. mix(value, a, neighbour a, b, neighbour b) gives a pixel's new value; a and b are the weights.
template <class Value, class Mix>
void sweepAll(MHandle memory, const ImageDesc* guide, int step, Value* map, const Mix& mix) {
    const int width = guide->width, height = guide->height;
    const size_t size = size_t(width) * height;
    const uint16_t* table = kxGetEdgeWeightTable();
    guarded([&] {
        const Buffer<uint16_t> right(size, memory), down(size, memory);  // weights to these neighbours
        std::fill(right.begin(), right.end(), uint16_t(1));
        std::fill(down.begin(), down.end(), uint16_t(1));
        for (int y = 0; y + 1 < height; ++y) {
            const uint8_t* row = guide->plane[0] + ptrdiff_t(y) * guide->pitch[0];
            const uint8_t* below = row + guide->pitch[0];
            // Of gray guides three neighbouring pixels are compared; the last one repeats.
            const int last = step * width - 1;
            auto weight = [&](const uint8_t* other, int x, int otherX) {
                int apart = 0;
                for (int i = 0; i < 3; ++i)
                    apart += std::abs(row[std::min(x * step + i, last)] - other[std::min(otherX * step + i, last)]);
                return table[apart];
            };
            for (int x = 0; x < width; ++x) {
                if (x + 1 < width) right[size_t(y) * width + x] = weight(row, x, x + 1);
                down[size_t(y) * width + x] = weight(below, x, x);
            }
        }
        // dx, dy: where a sweep comes from.
        auto sweep = [&](int dx, int dy) {
            const int firstX = dx < 0 ? kLeft : width - 1 - kFarEnd, endX = dx < 0 ? width : -1;
            const int firstY = dy < 0 ? kTop : height - 1 - kFarEnd, endY = dy < 0 ? height : -1;
            if (dx < 0 ? firstX >= endX : firstX <= endX) return;
            if (dy < 0 ? firstY >= endY : firstY <= endY) return;
            for (int y = firstY; y != endY; y -= dy)
                for (int x = firstX; x != endX; x -= dx) {
                    const size_t at = size_t(y) * width + x;
                    map[at] = mix(map[at], right[dx < 0 ? at - 1 : at], map[at + dx],
                                  down[dy < 0 ? at - width : at], map[at + ptrdiff_t(dy) * width]);
                }
        };
        sweep(-1, -1);
        sweep(1, 1);
        sweep(1, -1);
        sweep(-1, 1);
        return QVX_OK;
    });
}

int pixelStep(const ImageDesc* guide) { return guide->format == PIXFMT_GRAY ? 1 : 3; }

}  // namespace

void kxRecursiveEdgeFilterA(MHandle memory, const ImageDesc* guide, uint8_t* map) {
    sweepAll(memory, guide, pixelStep(guide), map, [](uint32_t m, uint32_t a, uint32_t na, uint32_t b, uint32_t nb) {
        return uint8_t((kSelf * m + a * na + b * nb) / (kSelf + a + b));
    });
}

void kxRecursiveEdgeFilterColorI32(MHandle memory, const ImageDesc* guide, int32_t* map) {
    sweepAll(memory, guide, 3, map, [](int64_t m, int64_t a, int64_t na, int64_t b, int64_t nb) {
        return int32_t((kSelf * m + a * na + b * nb) / (kSelf + a + b));
    });
}

void kxRecursiveEdgeFilterI32(MHandle memory, const ImageDesc* guide, int32_t* map) {
    const uint16_t* reciprocal = kxGetEdgeReciprocalTable();
    sweepAll(memory, guide, pixelStep(guide), map, [=](int32_t m, uint64_t a, int32_t na, uint64_t b, int32_t nb) {
        if (a + b == 0) return m;
        const uint64_t sum = 256 * uint64_t(m) + a * uint64_t(na) + b * uint64_t(nb);
        return int32_t((sum >> 4) * reciprocal[a + b] >> 20);
    });
}

int32_t kxRecursiveEdgeFilterCtx(KxDepthContext* ctx) {
    const ImageDesc* guide = &ctx->mainWorkColour;
    if (guide->format == PIXFMT_GRAY)
        kxRecursiveEdgeFilterA(nullptr, guide, ctx->jobMap.data());
    else
        kxRecursiveEdgeFilterB(nullptr, guide, ctx->jobMap.data());
    return 0;
}
