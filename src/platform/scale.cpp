// Scaling by fixed factors: 2:1 and 4:1 block means and 2x enlargement.
//
// The loops load and store neighbouring bytes in one go and add them up in the halves of a wider number. Means don't
// care which half is which; the enlargement relies on a little-endian processor.
#include <algorithm>
#include <cstring>

#include "platform/image_ops.h"

namespace {

template <class Number>
inline Number load(const uint8_t* p) {
    Number v;
    std::memcpy(&v, p, sizeof v);
    return v;
}

void halveRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        const uint32_t p = load<uint16_t>(a + 2 * x), q = load<uint16_t>(b + 2 * x);
        out[x] = uint8_t(((p & 255) + (p >> 8) + (q & 255) + (q >> 8) + 2) >> 2);
    }
}

// The first and third of four bytes, and the second and fourth, with room to add.
inline uint32_t evenBytes(uint32_t v) { return v & 0x00FF00FF; }
inline uint32_t oddBytes(uint32_t v) { return v >> 8 & 0x00FF00FF; }
inline uint32_t sumOfHalves(uint32_t v) { return (v & 0xFFFF) + (v >> 16); }

// Chroma pairs, with Step of them from one block to the next.
template <int Step>
void meanOfPairsRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        const uint32_t p = load<uint32_t>(a + 2 * Step * x), q = load<uint32_t>(b + 2 * Step * x);
        const uint32_t first = sumOfHalves(evenBytes(p) + evenBytes(q)) + 2;
        const uint32_t second = sumOfHalves(oddBytes(p) + oddBytes(q)) + 2;
        const uint16_t pair = uint16_t(first >> 2 | second >> 2 << 8);
        std::memcpy(out + 2 * x, &pair, 2);
    }
}

void quarterRow(const uint8_t* src, size_t pitch, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        uint32_t sums = 0;
        for (int y = 0; y < 4; ++y) {
            const uint32_t v = load<uint32_t>(src + y * pitch + 4 * x);
            sums += evenBytes(v) + oddBytes(v);
        }
        const uint32_t sum = sumOfHalves(sums);
        out[x] = uint8_t((sum + 7 + (sum >> 4 & 1)) >> 4);  // ties to even
    }
}

// Puts two pixels between each column and the next, 3 : 1 and 1 : 3. Columns come as 4 parts and half a part more.
void spread(const uint16_t* columns, int count, uint8_t* __restrict out) {
    for (int x = 0; x < count; ++x) {
        const uint16_t both = uint16_t(columns[x] + columns[x + 1]);
        const uint16_t left = uint16_t(both + 2 * columns[x]), right = uint16_t(both + 2 * columns[x + 1]);
        const uint16_t pair = uint16_t(left >> 4 | right >> 4 << 8);
        std::memcpy(out + 2 * x, &pair, 2);
    }
}

// The two destination rows between source rows a and b: 3 : 1 and 1 : 3 down, then the same across.
void doubleRows(const uint8_t* a, const uint8_t* b, int width, uint8_t* upper, uint8_t* lower) {
    constexpr int kStrip = 1024;  // source columns at a time, so that the sums stay in the first-level cache
    uint16_t up[kStrip + 1], low[kStrip + 1];
    for (int x0 = 0; x0 < width; x0 += kStrip) {
        const int last = std::min(kStrip, width - 1 - x0);
        for (int x = 0; x <= last; ++x) {
            const int both = a[x0 + x] + b[x0 + x] + 2;
            up[x] = uint16_t(both + 2 * a[x0 + x]);
            low[x] = uint16_t(both + 2 * b[x0 + x]);
        }
        if (x0 == 0) {
            upper[0] = uint8_t(up[0] >> 2);
            lower[0] = uint8_t(low[0] >> 2);
        }
        spread(up, last, upper + 2 * x0 + 1);
        spread(low, last, lower + 2 * x0 + 1);
        if (x0 + last == width - 1) {
            upper[2 * width - 1] = uint8_t(up[last] >> 2);
            lower[2 * width - 1] = uint8_t(low[last] >> 2);
        }
    }
}

template <class Row>
void rowsOf(ParallelEngine* pool, int threads, int rows, Row&& row) {
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) row(y);
    });
}

}  // namespace

void imgDownscaleQuarterBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows, [&](int y) { quarterRow(src->ptr(4 * y), src->step[0], dst->cols, dst->ptr(y)); });
}

void imgDownscaleQuarterAltBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows,
           [&](int y) { meanOfPairsRow<4>(src->ptr(4 * y + 1) + 2, src->ptr(4 * y + 2) + 2, dst->cols, dst->ptr(y)); });
}

void imgDownscaleHalfBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows,
           [&](int y) { meanOfPairsRow<2>(src->ptr(2 * y), src->ptr(2 * y + 1), dst->cols, dst->ptr(y)); });
}

void imgDownscaleNV21Bands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth,
                           int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                           int32_t dstPitch) {
    rowsOf(pool, threads, dstHeight, [&](int y) {
        const uint8_t* row = src + int64_t(2 * y) * srcPitch;
        halveRow(row, row + srcPitch, dstWidth, dst + int64_t(y) * dstPitch);
    });
}

void imgByteFilterBands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                        int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    if (srcWidth < 1 || srcHeight < 1) return;
    rowsOf(pool, threads, srcHeight + 1, [&](int y) {
        // Above the first source row and below the last there is one destination row: both results go there.
        const uint8_t* a = src + int64_t(std::max(y - 1, 0)) * srcPitch;
        const uint8_t* b = src + int64_t(std::min(y, srcHeight - 1)) * srcPitch;
        uint8_t* upper = dst + int64_t(std::max(2 * y - 1, 0)) * dstPitch;
        uint8_t* lower = dst + int64_t(std::min(2 * y, 2 * srcHeight - 1)) * dstPitch;
        doubleRows(a, b, srcWidth, upper, lower);
        if (dstWidth > 2 * srcWidth)
            for (uint8_t* row : {upper, lower}) row[dstWidth - 1] = row[dstWidth - 2];
    });
    if (dstHeight > 2 * srcHeight) {
        uint8_t* last = dst + int64_t(dstHeight - 1) * dstPitch;
        std::memcpy(last, last - dstPitch, size_t(dstWidth));
    }
}
