// The exact median of a square window.
#include "platform/median.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>

#include "platform/border_rows.h"

namespace {

namespace hn = hwy::HWY_NAMESPACE;

// The surroundings of two neighbouring rows, whose windows hold nearly the same pixels: a strip of columns, borders
// repeated. Signed, because that is what every processor compares.
template <int K>
class RowPair {
public:
    static constexpr int kStrip = 512;  // columns at most
    using Tag = hn::ScalableTag<int8_t>;
    using Values = hn::Vec<Tag>;

    // Loads all rows but the two that the first moveTo adds: for K = 5 and first = 0 these are
    // rows -2 to 1.
    RowPair(const BorderRows& src, int x0, int count, int first) : src_(src), x0_(x0), count_(count) {
        for (int y = first - kRadius; y < first + kRadius; ++y) load(y);
    }

    // To rows y and y + 1: first to `first`, then on by two at a time.
    void moveTo(int y) {
        // The two new rows overwrite the two oldest in the ring of K + 1, so y must grow by
        // exactly 2 from call to call. Adding K keeps the index from going negative for rows above
        // the image.
        load(y + kRadius);
        load(y + kRadius + 1);
        for (int i = 0; i < kRows; ++i) window_[i] = rows_[(y - kRadius + i + K) % kRows];
    }

    // Whether the windows of the pixels from x on, one a lane, hold but one value. Masks and maps have large plain
    // areas.
    bool isPlain(int x, uint8_t* value) const {
        const Tag d;
        const auto level = hn::Set(d, window_[0][x]);
        auto differs = hn::Zero(d);
        // Two loads a row are enough as long as they meet, which takes at least 2 * kRadius lanes:
        // for K = 7 and 16 lanes they cover columns 0 to 15 and 6 to 21.
        for (const int8_t* row : window_)
            for (int j : {0, 2 * kRadius}) differs = hn::Or(differs, hn::Xor(hn::LoadU(d, row + x + j), level));
        *value = uint8_t(window_[0][x] ^ 128);
        return hn::AllTrue(d, hn::Eq(differs, hn::Zero(d)));
    }

    // The medians of these windows, bit by bit from the top: a bit stays out when more than half of the window lies
    // below the value that has it.
    void findMedians(int x, Values* upperRow, Values* lowerRow) const {
        const Tag d;
        // The counts live in int8_t lanes, which suits K up to 11 with its 121 pixels. lowest
        // stands for pixel value 0.
        const auto half = hn::Set(d, K * K / 2), lowest = hn::Set(d, -128);
        auto upper = lowest, lower = lowest;
        // Take a 5 x 5 window with 13 pixels of 10 and 12 of 200. The values 128, 64, 32 and 16
        // have 13 pixels below them, more than 12, so these bits stay out; 8 goes in, 12 stays
        // out, 10 goes in, 11 stays out, and the result is 10.
        for (int bit = 128; bit > 0; bit /= 2) {
            const auto upperTry = hn::Xor(upper, hn::Set(d, int8_t(bit)));
            const auto lowerTry = hn::Xor(lower, hn::Set(d, int8_t(bit)));
            auto upperBelow = hn::Zero(d), lowerBelow = hn::Zero(d);
            for (int i = 0; i < kRows; ++i)
                for (int j = 0; j < K; ++j) {
                    const auto v = hn::LoadU(d, window_[i] + x + j);
                    // A true mask is -1, so subtracting it counts one. Row 0 belongs only to the
                    // upper window and row K only to the lower; the K - 1 rows between serve both.
                    if (i < K) upperBelow = hn::Sub(upperBelow, hn::VecFromMask(d, hn::Gt(upperTry, v)));
                    if (i > 0) lowerBelow = hn::Sub(lowerBelow, hn::VecFromMask(d, hn::Gt(lowerTry, v)));
                }
            upper = hn::IfThenElse(hn::Gt(upperBelow, half), upper, upperTry);
            lower = hn::IfThenElse(hn::Gt(lowerBelow, half), lower, lowerTry);
        }
        *upperRow = hn::Xor(upper, lowest);
        *lowerRow = hn::Xor(lower, lowest);
    }

private:
    static constexpr int kRadius = K / 2, kRows = K + 1;

    void load(int y) {
        const int count = count_;  // the compiler must see that writing pixels leaves it alone
        // A strip inside the image takes real neighbours from beyond its sides; only at the
        // image's edge is the outermost pixel repeated.
        const int left = -std::min(x0_, kRadius), right = std::min(src_.width - x0_, count + kRadius);
        const uint8_t* in = src_.row(y) + x0_;
        int8_t* out = rows_[(y + K) % kRows] + kRadius;
        // Flipping the top bit keeps the order under signed comparison: 0 becomes -128 and 255
        // becomes 127.
        for (int x = left; x < right; ++x) out[x] = int8_t(in[x] ^ 128);
        for (int x = -kRadius; x < left; ++x) out[x] = out[left];
        for (int x = right; x < count + kRadius; ++x) out[x] = out[right - 1];
    }

    const BorderRows& src_;
    const int x0_, count_;
    // The 64 spare bytes let a full vector, of at most 64 lanes, be loaded at the strip's last
    // columns.
    int8_t rows_[kRows][kStrip + 2 * kRadius + 64];
    const int8_t* window_[kRows];
};

// Small windows.
template <int K>
void medianRows(const BorderRows& src, int first, int end, uint8_t* dst, ptrdiff_t dstPitch) {
    using Pair = RowPair<K>;
    const typename Pair::Tag d;
    const int lanes = int(hn::Lanes(d));
    for (int x0 = 0; x0 < src.width; x0 += Pair::kStrip) {
        const int count = std::min(Pair::kStrip, src.width - x0);
        Pair pair(src, x0, count, first);
        for (int y = first; y < end; y += 2) {
            pair.moveTo(y);
            for (int x = 0; x < count; x += lanes) {
                int8_t medians[2][64];
                uint8_t value;
                if (pair.isPlain(x, &value)) {
                    std::memset(medians, value, sizeof medians);
                } else {
                    typename Pair::Values upper, lower;
                    pair.findMedians(x, &upper, &lower);
                    hn::StoreU(upper, d, medians[0]);
                    hn::StoreU(lower, d, medians[1]);
                }
                // With an odd number of rows the last pair has one row too many; it is dropped
                // here, as are lanes beyond the strip.
                for (int row = y; row < std::min(y + 2, end); ++row)
                    std::memcpy(dst + row * dstPitch + x0 + x, medians[row - y], size_t(std::min(lanes, count - x)));
            }
        }
    }
}

// The outermost columns see themselves once more beyond the border.
void medianOfNineRows(const BorderRows& src, int first, int end, uint8_t* dst, ptrdiff_t dstPitch) {
    for (int y = first; y < end; ++y) {
        const uint8_t* rows[3] = {src.row(y - 1), src.row(y), src.row(y + 1)};
        uint8_t* out = dst + y * dstPitch;
        imgMedianOfNine(rows[0], rows[1], rows[2], out, src.width);
        // imgMedianOfNine leaves these two columns alone and writes nothing below 3 columns. With
        // a width of 1 the same column is done twice.
        for (int x : {0, src.width - 1}) {
            uint8_t window[3][3], median[3];
            for (int i = 0; i < 3; ++i)
                for (int j = 0; j < 3; ++j) window[i][j] = rows[i][std::clamp(x + j - 1, 0, src.width - 1)];
            imgMedianOfNine(window[0], window[1], window[2], median, 3);
            out[x] = median[1];
        }
    }
}

// Any window: a histogram that slides along the row. The coarse counters say which sixteen fine ones to look through.
void medianRow(const BorderRows& src, int y, int radius, uint8_t* out) {
    uint32_t fine[256] = {}, coarse[16] = {};
    // A count of uint32_t(-1) wraps around and so takes the column out again.
    auto column = [&](int x, uint32_t count) {
        for (int dy = -radius; dy <= radius; ++dy) {
            const uint8_t v = src.row(y + dy)[std::clamp(x, 0, src.width - 1)];
            fine[v] += count;
            coarse[v >> 4] += count;
        }
    };
    const uint32_t side = 2 * radius + 1, half = side * side / 2;
    // One column short of a window: the loop below adds column x + radius first and removes x -
    // radius after the output.
    for (int x = -radius; x < radius; ++x) column(x, 1);
    for (int x = 0; x < src.width; ++x) {
        column(x + radius, 1);
        uint32_t below = 0;
        int v = 0;
        // Finds the smallest v with more than half of the window at or below it. For radius 4,
        // half is 40: with 41 pixels of 37 and 40 of 200, two coarse counters are skipped to v =
        // 32, then five fine ones to 37.
        for (; below + coarse[v >> 4] <= half; v += 16) below += coarse[v >> 4];
        for (; below + fine[v] <= half; ++v) below += fine[v];
        out[x] = uint8_t(v);
        column(x - radius, uint32_t(-1));
    }
}

}  // namespace

void imgMedianOfNine(const uint8_t* above, const uint8_t* row, const uint8_t* below, uint8_t* __restrict dst,
                     int32_t width) {
    auto low = [](uint8_t a, uint8_t b) { return a < b ? a : b; };
    auto high = [](uint8_t a, uint8_t b) { return a < b ? b : a; };
    auto middle = [=](uint8_t a, uint8_t b, uint8_t c) { return high(low(a, b), low(high(a, b), c)); };
    constexpr int kStrip = 512;
    uint8_t least[kStrip + 2], mid[kStrip + 2], most[kStrip + 2];  // of each column
    // Strips share two columns: the first writes columns 1 to 512, the next starts reading at 512
    // and writing at 513.
    for (int x0 = 0; x0 < width - 2; x0 += kStrip) {
        const int count = std::min(kStrip, width - 2 - x0);
        const uint8_t *a = above + x0, *b = row + x0, *c = below + x0;
        for (int x = 0; x < count + 2; ++x) {
            least[x] = low(low(a[x], b[x]), c[x]);
            mid[x] = middle(a[x], b[x], c[x]);
            most[x] = high(high(a[x], b[x]), c[x]);
        }
        uint8_t* out = dst + x0 + 1;
        // The median of nine is the middle of the largest minimum, the middle median and the
        // smallest maximum: columns (1, 4, 7), (2, 5, 8) and (3, 6, 9) give 3, 5 and 7, hence 5.
        for (int x = 0; x < count; ++x)
            out[x] = middle(high(high(least[x], least[x + 1]), least[x + 2]), middle(mid[x], mid[x + 1], mid[x + 2]),
                            low(low(most[x], most[x + 1]), most[x + 2]));
    }
}

void imgMedianRows(const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch, int32_t width, int32_t height,
                   int32_t k, int32_t first, int32_t end) {
    const BorderRows source = {src, srcPitch, width, height};
    // The work of findMedians grows with the square of k, that of the histogram only linearly, so
    // larger windows go to medianRow.
    switch (k) {
        case 3: return medianOfNineRows(source, first, end, dst, dstPitch);
        case 5: return medianRows<5>(source, first, end, dst, dstPitch);
        case 7: return medianRows<7>(source, first, end, dst, dstPitch);
    }
    for (int y = first; y < end; ++y) {
        uint8_t* out = dst + int64_t(y) * dstPitch;
        if (k == 1)
            std::memcpy(out, source.row(y), size_t(width));
        else
            medianRow(source, y, k / 2, out);
    }
}

uint32_t imgMedianFilter(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                         int32_t dstPitch, int32_t width, int32_t height, int32_t k) {
    const int radius = k / 2;
    if (k < 1 || k % 2 == 0 || radius > width || radius > height) return QVX_BAD_ARGUMENT;
    if (n < 2) pool = nullptr;
    // Each band gets the whole image, since windows reach over its edges, but writes only its own
    // rows. dst must not be src, or windows would read finished medians.
    runBands(pool, freeBands(pool, height, 4 * k), height, 1, [&](int, int first, int end) {
        imgMedianRows(src, srcPitch, dst, dstPitch, width, height, k, first, end);
    });
    return QVX_OK;
}

uint8_t imgMedianAround(const uint8_t* src, int32_t pitch, int32_t width, int32_t height, int32_t x, int32_t y) {
    uint8_t values[25];
    int n = 0;
    for (int v = std::max(y - 2, 0); v <= std::min(y + 2, height - 1); ++v)
        for (int u = std::max(x - 2, 0); u <= std::min(x + 2, width - 1); ++u)
            values[n++] = src[int64_t(v) * pitch + u];
    std::sort(values, values + n);
    // In the corner of a large enough plane 9 values remain and the fifth is taken. At x = 1, y =
    // 0 there are 12, and middle values of 10 and 13 give 12, as halves round up.
    return n % 2 ? values[n / 2] : uint8_t((values[n / 2 - 1] + values[n / 2] + 1) >> 1);
}
