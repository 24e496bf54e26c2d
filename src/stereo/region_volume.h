// Sums of a cost volume over support regions, for any number of disparities and any costs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "core/support_arms.h"
#include "platform/memory.h"

// `count` neighbouring costs of every cell.
struct CostSlice {
    uint8_t* data;
    ptrdiff_t rowStride, columnStride;
    int count;
    uint8_t* at(int y, int x) const { return data + y * rowStride + x * columnStride; }
    // The same cells with rows and columns exchanged.
    CostSlice transposed() const { return {data, columnStride, rowStride, count}; }
};

// Calls use(y, x, sums, n) for every cell, row by row: the sums over its column-first region, and the region's number
// of cells. A row is used after all sums have been read that the rows below need, so `use` may replace the costs.
template <class Use>
void forEachRegion(const CostSlice& costs, const SupportArms& arms, const Use& use) {
    const int rows = arms.left.rows, cols = arms.left.cols, count = costs.count;
    Buffer<uint16_t> above(size_t(rows + 1) * cols * count);  // sums of the rows above; may wrap
    Buffer<uint32_t> before(size_t(cols + 1) * count);        // sums of the columns before, in one row
    std::vector<uint32_t> sums(count);
    std::vector<int32_t> cells(cols + 1);
    auto totals = [&](int y, int x) { return above.data() + (size_t(y) * cols + x) * count; };
    std::fill_n(above.data(), ptrdiff_t(cols) * count, uint16_t(0));
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x) {
            const uint16_t* total = totals(y, x);
            const uint8_t* cost = costs.at(y, x);
            uint16_t* next = totals(y + 1, x);
            for (int j = 0; j < count; ++j) next[j] = static_cast<uint16_t>(total[j] + cost[j]);
        }
    std::fill(before.data(), before.data() + count, 0u);
    for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < cols; ++x) {
            const int up = arms.up(y, x), down = arms.down(y, x);
            const uint16_t *top = totals(y - up, x), *bottom = totals(y + down + 1, x);
            uint32_t* sum = before.data() + size_t(x) * count;
            for (int j = 0; j < count; ++j) sum[count + j] = sum[j] + static_cast<uint16_t>(bottom[j] - top[j]);
            cells[x + 1] = cells[x] + up + down + 1;
        }
        for (int x = 0; x < cols; ++x) {
            const int first = x - arms.left(y, x), end = x + arms.right(y, x) + 1;
            const uint32_t *low = before.data() + size_t(first) * count, *high = before.data() + size_t(end) * count;
            for (int j = 0; j < count; ++j) sums[j] = high[j] - low[j];
            use(y, x, sums.data(), cells[end] - cells[first]);
        }
    }
}

// Rounded means of regions of up to 67 x 67 cells.
inline void storeMeans(const uint32_t* sums, int n, uint8_t* __restrict out, int count) {
    // Equals (sum + n / 2) / n for all sums of bytes over such regions.
    const float half = static_cast<float>(n / 2) + 0.5f, scale = 1.0f / static_cast<float>(n);
    for (int j = 0; j < count; ++j)
        out[j] = static_cast<uint8_t>((static_cast<float>(static_cast<int32_t>(sums[j])) + half) * scale);
}
