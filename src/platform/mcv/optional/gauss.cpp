// The fixed weights, down and across or at once, and the small convolutions.
#include "platform/mcv/optional/gauss.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>

namespace {

// Smooths images with fixed 7-tap weights, halves them with a 5-tap filter, and adds up 5 x 5
// convolutions of integer tiles. The separable Gauss goes down the columns into tmp and then along
// the rows into dst, while the 7 x 7 one does both at once and needs no tmp. Templates hold the
// loops, and the exported functions merely choose sample type or tile size. Where the 7-tap window
// would leave the image, samples are passed on instead of filtered.
constexpr float kScale = 1.0f / 65536;  // the weights sum up to 65536

// How sums and results of a sample type are rounded.
float rounded(float sum, float) { return sum * kScale; }
// Rounds to the nearest integer. Even a flat image of 65535 stays below 2^32 here: 65535 * 65536 +
// 32768. The second parameter only selects the overload.
uint16_t rounded(float sum, uint16_t) { return uint16_t((uint32_t(sum) + 32768) >> 16); }

// Each pair of equal distance is added first, in floats for floats and in integers for integers.
template <class T>
T gauss7(const T* p, ptrdiff_t step) {
    auto pair = [&](int i) { return float(p[-i * step] + p[i * step]); };
    float sum = pair(1) * 15551.692f;
    sum = std::fma(float(p[0]), 22452.633f, sum);
    sum = std::fma(pair(2), 5164.237f, sum);
    sum = std::fma(pair(3), 825.7536f, sum);
    return rounded(sum, T());
}

// tmp must be separate from src and dst, as each pass reads neighbours that it would otherwise
// have overwritten. For integers the result is rounded twice, once in each pass.
template <class T>
int32_t gaussSeparable(const T* src, T* dst, T* tmp, int width, int height) {
    if (!src || !dst || !tmp) return MCV_NULL;
    if (width < 6 || height < 6) return MCV_REFUSED;
    // At size 6 no index qualifies, so that direction is just copied; at size 7 only index 3 does.
    auto inside = [](int i, int size) { return i >= 3 && i < size - 3; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const T* p = src + ptrdiff_t(y) * width + x;
            tmp[ptrdiff_t(y) * width + x] = inside(y, height) ? gauss7(p, width) : *p;
        }
    // Runs over all rows, so the top and bottom three are still smoothed sideways. Only the 3 x 3
    // corners keep their source values.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const T* p = tmp + ptrdiff_t(y) * width + x;
            dst[ptrdiff_t(y) * width + x] = inside(x, width) ? gauss7(p, 1) : *p;
        }
    return MCV_OK;
}

template <class T>
int32_t gauss7x7(const T* src, T* dst, int width, int height) {
    // By distance from the centre in both directions.
    constexpr float kWeights[4][4] = {{7693.6875f, 5328.412f, 1770.0582f, 282.03552f},
                                      {5328.412f, 3690.2947f, 1225.8881f, 195.32915f},
                                      {1770.0582f, 1225.8881f, 407.23074f, 64.88687f},
                                      {282.03552f, 195.32915f, 64.88687f, 10.33887f}};
    if (!src || !dst) return MCV_NULL;
    if (width < 6 || height < 6) return MCV_REFUSED;
    // Supplies the border of three samples, which the loops below skip. They read src again, so
    // dst must be different memory.
    std::copy_n(src, ptrdiff_t(width) * height, dst);
    for (int y = 3; y < height - 3; ++y)
        for (int x = 3; x < width - 3; ++x) {
            const T* p = src + ptrdiff_t(y) * width + x;
            float sum = 0;
            for (int dy = -3; dy <= 3; ++dy)
                for (int dx = -3; dx <= 3; ++dx)
                    sum += float(p[ptrdiff_t(dy) * width + dx]) * kWeights[std::abs(dy)][std::abs(dx)];
            dst[ptrdiff_t(y) * width + x] = rounded(sum, T());
        }
    return MCV_OK;
}

// Adds to what dst already holds, so the caller has to set it before the first of several kernels.
// The output is 4 smaller on each side: 28 for 32, and 10 for 14.
template <int Side>
int32_t convolveTile(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    if (!src || !dst || !kernel) return MCV_NULL;
    for (int y = 0; y < Side - 4; ++y)
        for (int x = 0; x < Side - 4; ++x) {
            int64_t sum = 0;
            // The kernel isn't flipped: its centre, entry 12, meets the sample two rows down and
            // two columns right of (y, x).
            for (int i = 0; i < 25; ++i) sum += int64_t(src[(y + i / 5) * Side + x + i % 5]) * kernel[i];
            int32_t& out = dst[y * (Side - 4) + x];
            // A weight of 1024 counts as 1. The addition is unsigned so that an overflow wraps
            // around, which in signed integers would be undefined.
            out = int32_t(uint32_t(out) + uint32_t(sum >> 10));
        }
    return MCV_OK;
}

}  // namespace

int32_t mcvGauss7Sep(const float* src, float* dst, float* tmp, int32_t width, int32_t height) {
    return gaussSeparable(src, dst, tmp, width, height);
}

int32_t mcvGauss7SepU16(const uint16_t* src, uint16_t* dst, uint16_t* tmp, int32_t width, int32_t height) {
    return gaussSeparable(src, dst, tmp, width, height);
}

int32_t mcvGauss7x7(const float* src, float* dst, int32_t width, int32_t height) {
    return gauss7x7(src, dst, width, height);
}

int32_t mcvGauss7x7U16(const uint16_t* src, uint16_t* dst, int32_t width, int32_t height) {
    return gauss7x7(src, dst, width, height);
}

int32_t mcvPyrDown(uint8_t* tmp, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, uint8_t* dst,
                   int32_t dstPitch) {
    if (!tmp || !src || !dst) return MCV_NULL;
    if (width < 5 || height < 5) return MCV_REFUSED;
    const int columns = (width + 1) / 2, rows = (height + 1) / 2;
    // The binomial weights 1 4 6 4 1 around each even sample. The far edge repeats its sample, and is never the
    // last one of an even side.
    auto filtered = [&](int y) { return tmp + ptrdiff_t(y % 5) * pitch; };
    // Stores a row in a ring of five, pitch bytes apart, overwriting the row five before it.
    auto filterRow = [&](int y) {
        const uint8_t* p = src + ptrdiff_t(y) * pitch;
        uint8_t* out = filtered(y);
        const int last = 2 * (columns - 1);
        for (int x = 0; x < columns; ++x) {
            // The left edge repeats too: the first result is made of 11 * p[0] + 4 * p[1] + p[2].
            // At width 8, last is 6 and p[7] is never read.
            auto at = [&](int d) { return int(p[std::clamp(2 * x + d, 0, last)]); };
            out[x] = uint8_t((at(-2) + 4 * at(-1) + 6 * at(0) + 4 * at(1) + at(2) + 8) >> 4);
        }
    };
    filterRow(0);
    // done is the last source row filtered so far. An output row needs at most rows 2y - 2 to 2y +
    // 2, just what the ring holds, so each source row is filtered only once.
    for (int y = 0, done = 0; y < rows; ++y) {
        const int last = 2 * (rows - 1);
        while (done < std::min(2 * y + 2, last)) filterRow(++done);
        // The top mirrors, the bottom repeats.
        const uint8_t* at[5];
        // At height 8, the first output row takes rows 2, 1, 0, 1, 2 and the fourth takes 4, 5, 6,
        // 6, 6.
        for (int d = -2; d <= 2; ++d) at[d + 2] = filtered(std::min(std::abs(2 * y + d), last));
        for (int x = 0; x < columns; ++x)
            dst[ptrdiff_t(y) * dstPitch + x] =
                uint8_t((at[0][x] + 4 * at[1][x] + 6 * at[2][x] + 4 * at[3][x] + at[4][x] + 8) >> 4);
    }
    return MCV_OK;
}

int32_t mcvConv5x5Tile32(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    return convolveTile<32>(src, dst, kernel);
}

int32_t mcvConv5x5Tile14(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    return convolveTile<14>(src, dst, kernel);
}
