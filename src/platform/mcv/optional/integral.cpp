// Tables of sums, filled row by row.
#include "platform/mcv/optional/integral.h"

#include <algorithm>

namespace {

// Entry (row, column) of a table whose rows are `pitch` entries long.
struct Table {
    uint32_t* data;
    int64_t pitch;
    uint32_t* row(int64_t y) const { return data + y * pitch; }
    // The corners may have wrapped past 32 bits; unsigned arithmetic still gives the right result
    // as long as the sum of the window itself fits.
    uint32_t sum(int64_t x, int64_t y, int64_t width, int64_t height) const {
        return row(y + height)[x + width] - row(y + height)[x] - row(y)[x + width] + row(y)[x];
    }
};

// Adds source row y, whose samples lie `step` bytes apart, below the entries of the rows above.
void addRow(const uint8_t* in, int step, int64_t first, int64_t end, int64_t y, const Table& table) {
    // The row above must be complete, so callers go from top to bottom. Source rows 1 2 and 3 4
    // give the table rows 0 1 3 and 0 4 10.
    const uint32_t* above = table.row(y);
    uint32_t* out = table.row(y + 1);
    uint32_t sum = 0;
    out[first] = 0;
    for (int64_t x = first; x < end; ++x) out[x + 1] = above[x + 1] + (sum += in[x * step]);
}

}  // namespace

int32_t mcvIntegral(const uint8_t* src, uint32_t width, uint32_t height, int32_t srcPitch, uint32_t* table,
                    int32_t tablePitch) {
    if (!src || !table) return MCV_NULL;
    const Table out = {table, tablePitch / 4};
    // Only the top row needs clearing, since addRow writes the left column and everything after
    // it.
    std::fill_n(table, int64_t(width) + 1, 0u);
    for (int64_t y = 0; y < height; ++y) addRow(src + y * srcPitch, 1, 0, width, y, out);
    return MCV_OK;
}

int32_t mcvIntegralRect(const uint8_t* src, int32_t srcPitch, uint32_t* table, int32_t tablePitch, uint32_t width,
                        uint32_t height, const int32_t* rect) {
    if (!src || !table) return MCV_NULL;
    const int32_t whole[] = {0, 0, int32_t(width) - 1, int32_t(height) - 1};
    if (!rect) rect = whole;
    const Table out = {table, tablePitch / 4};
    // addRow writes only the columns of the rectangle, so the whole table is cleared first.
    // Entries right of it or below it stay 0 and do not carry the total on.
    for (int64_t y = 0; y <= height; ++y) std::fill_n(out.row(y), int64_t(width) + 1, 0u);
    for (int64_t y = rect[1]; y <= rect[3]; ++y) addRow(src + y * srcPitch, 1, rect[0], int64_t(rect[2]) + 1, y, out);
    return MCV_OK;
}

int32_t mcvBoxBlurYUYV(uint8_t* image, uint32_t* tableY, uint32_t* tableU, uint32_t* tableV, int32_t pitch,
                       int32_t width, int32_t height, uint32_t k) {
    // Below 2 the windows would begin in the middle of a pixel pair; above 12 their sums leave 32 bits.
    if (k < 2 || k > 12) return MCV_REFUSED;
    if (!image || !tableY || !tableU || !tableV) return MCV_NULL;
    // Rounded up to a multiple of 4 with room for the extra column: width 5 gives 8 entries, width
    // 8 gives 12.
    const Table luma = {tableY, (width + 4) & ~3};
    const Table chroma[] = {{tableU, (width / 2 + 4) & ~3}, {tableV, (width / 2 + 4) & ~3}};
    for (const Table& t : {luma, chroma[0], chroma[1]}) std::fill_n(t.data, t.pitch, 0u);
    // All tables are finished before the first output pixel is written, which is what lets the
    // blur work in place.
    for (int y = 0; y < height; ++y) {
        const uint8_t* row = image + int64_t(y) * pitch;
        addRow(row, 2, 0, width, y, luma);
        for (int c = 0; c < 2; ++c) addRow(row + 1 + 2 * c, 4, 0, width / 2, y, chroma[c]);
    }

    const int n = 1 << k;
    auto mean = [](uint32_t sum, uint32_t bits) { return uint8_t((sum + (1u << (bits - 1))) >> bits); };
    // With k = 2 the first window covers rows 0 to 3 and its mean goes to row 2. An image no
    // larger than the window is left unchanged.
    for (int y = 0; y < height - n; ++y)
        for (int pair = 0; pair < (width - n) / 2; ++pair) {
            uint8_t* out = image + int64_t(y + n / 2) * pitch + 2 * (2 * pair + n / 2);
            out[0] = mean(luma.sum(2 * pair, y, n, n), 2 * k);
            out[2] = mean(luma.sum(2 * pair + 1, y, n, n), 2 * k);
            // A chroma window has half as many columns, so it holds 2^(2k - 1) samples and the
            // shift is one less.
            for (int c = 0; c < 2; ++c) out[1 + 2 * c] = mean(chroma[c].sum(pair, y, n / 2, n), 2 * k - 1);
        }
    return MCV_OK;
}
