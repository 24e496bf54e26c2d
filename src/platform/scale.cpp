// Scaling by fixed factors: 2:1 and 4:1 block means and 2x enlargement.
//
// The loops load and store neighbouring bytes in one go and add them up in the halves of a wider number. Means don't
// care which half is which; the enlargement relies on a little-endian processor.

#include "platform/scale.h"

#include <algorithm>
#include <cstring>

namespace {

template <class Number>
inline Number load(const uint8_t* p) {
    Number v;
    std::memcpy(&v, p, sizeof v);
    return v;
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

// The four-sample means between chroma pairs: bytes 0 and 1 of each number are a pair.
inline uint32_t meanOfPairs(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    const uint32_t first = (a & 255) + (b & 255) + (c & 255) + (d & 255) + 2;
    const uint32_t second = (a >> 8) + (b >> 8) + (c >> 8) + (d >> 8) + 2;
    return first >> 2 | second >> 2 << 8;
}

}  // namespace

void imgHalveRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        const uint32_t p = load<uint16_t>(a + 2 * x), q = load<uint16_t>(b + 2 * x);
        out[x] = uint8_t(((p & 255) + (p >> 8) + (q & 255) + (q >> 8) + 2) >> 2);
    }
}

void imgHalvePairsRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out) {
    meanOfPairsRow<2>(a, b, width, out);
}

void imgDoubleRows(const uint8_t* a, const uint8_t* b, int width, uint8_t* upper, uint8_t* lower) {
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

void imgDoubleOntoRows(const uint8_t* a, const uint8_t* below, int width, uint8_t* __restrict even,
                       uint8_t* __restrict odd) {
    const int last = width - 1;
    for (int x = 0; x < last; ++x) {
        const int top = a[x] + a[x + 1], all = top + below[x] + below[x + 1];
        const uint16_t e = uint16_t(a[x] | (top + 1) >> 1 << 8);
        const uint16_t o = uint16_t((a[x] + below[x] + 1) >> 1 | (all + 2) >> 2 << 8);
        std::memcpy(even + 2 * x, &e, 2);
        std::memcpy(odd + 2 * x, &o, 2);
    }
    even[2 * last] = even[2 * last + 1] = a[last];
    odd[2 * last] = odd[2 * last + 1] = uint8_t((a[last] + below[last] + 1) >> 1);
}

void imgDoublePairsOntoRows(const uint8_t* a, const uint8_t* below, int width, uint8_t* __restrict even,
                            uint8_t* __restrict odd) {
    auto samples = [&](int x, int right) {
        const uint32_t p = load<uint16_t>(a + 2 * x), q = load<uint16_t>(a + 2 * right);
        const uint32_t r = load<uint16_t>(below + 2 * x), s = load<uint16_t>(below + 2 * right);
        const uint32_t e = p | meanOfPairs(p, p, q, q) << 16;
        const uint32_t o = meanOfPairs(p, p, r, r) | meanOfPairs(p, q, r, s) << 16;
        std::memcpy(even + 4 * x, &e, 4);
        std::memcpy(odd + 4 * x, &o, 4);
    };
    for (int x = 0; x < width - 1; ++x) samples(x, x + 1);
    samples(width - 1, width - 1);
}

void imgHalve(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    const auto halveRow = src.channels() == 1 ? imgHalveRow : imgHalvePairsRow;
    forRows(pool, dst.rows, [&](int y) { halveRow(src.ptr(2 * y), src.ptr(2 * y + 1), dst.cols, dst.ptr(y)); });
}

void imgQuarter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    forRows(pool, dst.rows, [&](int y) {
        if (src.channels() == 1)
            quarterRow(src.ptr(4 * y), src.step[0], dst.cols, dst.ptr(y));
        else
            meanOfPairsRow<4>(src.ptr(4 * y + 1) + 2, src.ptr(4 * y + 2) + 2, dst.cols, dst.ptr(y));
    });
}

void imgDouble(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    if (src.empty()) return;
    forRows(pool, src.rows + 1, [&](int y) {
        // Above the first source row and below the last there is one destination row: both results go there.
        uint8_t *upper = dst.ptr(std::max(2 * y - 1, 0)), *lower = dst.ptr(std::min(2 * y, 2 * src.rows - 1));
        imgDoubleRows(src.ptr(std::max(y - 1, 0)), src.ptr(std::min(y, src.rows - 1)), src.cols, upper, lower);
        if (dst.cols > 2 * src.cols)
            for (uint8_t* row : {upper, lower}) row[dst.cols - 1] = row[dst.cols - 2];
    });
    if (dst.rows > 2 * src.rows) dst.row(dst.rows - 2).copyTo(dst.row(dst.rows - 1));
}
