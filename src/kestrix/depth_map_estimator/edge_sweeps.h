// The sweeps of the edge filter that follows both axes, for maps of any type.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "kestrix/depth_map_estimator/edge_filters.h"
#include "platform/status.h"

namespace edge_sweeps {

constexpr uint32_t kSelf = 1536;  // a pixel's weight for itself; that of a neighbour of its colour is 4096
// Sweeps begin behind these borders.
constexpr int kTop = 3, kLeft = 32, kFarEnd = 4;

inline int pixelStep(const ImageDesc* guide) { return guide->format == PIXFMT_GRAY ? 1 : 3; }

// Four sweeps over the whole map, each from one corner. mix(value, a, neighbour a, b, neighbour b) gives a pixel's new
// value; a and b are the weights of its neighbours in the row and in the column.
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
                    map[at] = mix(map[at], right[dx < 0 ? at - 1 : at], map[at + dx], down[dy < 0 ? at - width : at],
                                  map[at + ptrdiff_t(dy) * width]);
                }
        };
        sweep(-1, -1);
        sweep(1, 1);
        sweep(1, -1);
        sweep(-1, 1);
        return QVX_OK;
    });
}

}  // namespace edge_sweeps
