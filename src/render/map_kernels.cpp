// Pixel loops that the compiler turns into vector code.
#include "render/map_kernels.h"

#include <algorithm>

#include "render/work_image.h"

namespace {

// out[x] = op(row[x]...). The result may be one of the rows: with a block in between, the compiler can still work
// on many pixels at once.
template <class Op, class... Rows>
void mapRow(uint8_t* out, int cols, Op op, const Rows*... rows) {
    // A block is computed in full before it is written back, so a source that is also the result
    // is still unchanged while it is read. The two must then start at the same column: with a
    // shift, later blocks would read finished values.
    constexpr int kBlock = 64;
    uint8_t block[kBlock];
    int x = 0;
    for (; x + kBlock <= cols; x += kBlock) {
        for (int i = 0; i < kBlock; ++i) block[i] = op(rows[x + i]...);
        std::copy_n(block, kBlock, out + x);
    }
    for (; x < cols; ++x) out[x] = op(rows[x]...);
}

// The result's size sets the range and nothing is allocated here, so out must exist and each
// source must be at least as large.
template <class Op, class... Maps>
void mapPixels(ParallelEngine* pool, cv::Mat& out, Op op, const Maps&... maps) {
    forRows(pool, out.rows, [&](int y) { mapRow(out.ptr(y), out.cols, op, maps.ptr(y)...); });
}

// Not a function: mapPixels would call that for each pixel.
constexpr auto blend = [](int a, int b, int m) { return uint8_t((a * (255 - m) + b * m + 128) >> 8); };

}  // namespace

void bokehBinarize(ParallelEngine* pool, cv::Mat& map) { bokehThresholdAbove(pool, map, map, 0); }

// Values are compared as int, so a t of 0 gives an empty mask and 256 a full one.
void bokehThresholdBelow(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t) {
    mapPixels(
        pool, dst, [t](int v) -> uint8_t { return v < t ? 255 : 0; }, src);
}

void bokehThresholdAbove(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t) {
    mapPixels(
        pool, dst, [t](int v) -> uint8_t { return v > t ? 255 : 0; }, src);
}

// A bitwise and equals the minimum for 0 and 255 only; values between would mix their bits.
void bokehMaskAnd(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out) {
    mapPixels(
        pool, out, [](uint8_t p, uint8_t q) -> uint8_t { return p & q; }, a, b);
}

void bokehMaskMax(ParallelEngine* pool, cv::Mat& a, const cv::Mat& b) {
    mapPixels(
        pool, a, [](uint8_t p, uint8_t q) { return std::max(p, q); }, a, b);
}

// Dividing by 256 keeps it to a shift: 200 with mask 0 gives (200 * 255 + 128) >> 8 = 199.
void bokehMaskBlend(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask) {
    mapPixels(pool, out, blend, a, b, mask);
}

void bokehMaskBlendVU(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask) {
    forRows(pool, out.rows, [&](int y) {
        const uint8_t *p = a.ptr(y), *q = b.ptr(y), *m = mask.ptr(2 * y);
        uint8_t* o = out.ptr(y);
        // Both bytes of a pair read the mask at the pair's even column: bytes 6 and 7 use m[6].
        for (int x = 0, bytes = 2 * out.cols; x < bytes; ++x) o[x] = blend(p[x], q[x], m[x & ~1]);
    });
}

void bokehDiffMask(ParallelEngine* pool, const cv::Mat& lower, const cv::Mat& upper, cv::Mat& out, int t) {
    // With t = 10, 5 below 16 is set, since 5 < 20 and 11 > 10. The plain & avoids a branch, and
    // the signed difference can't wrap where upper is the smaller.
    mapPixels(
        pool, out, [t](int a, int b) -> uint8_t { return ((a < 2 * t) & (b - a > t)) ? 255 : 0; }, lower, upper);
}

void bokehMaskedSmooth3x3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, const cv::Mat& mask) {
    forRows(pool, src.rows, [&](int y) {
        const uint8_t *row = src.ptr(y), *m = mask.ptr(y);
        uint8_t* o = dst.ptr(y);
        // Copied first, so that border pixels and those outside the mask keep their source value.
        std::copy_n(row, src.cols, o);
        if (y == 0 || y == src.rows - 1) return;
        const uint8_t *above = src.ptr(y - 1), *below = src.ptr(y + 1);
        auto column = [&](int x) { return above[x] + 2 * row[x] + below[x]; };
        const int end = src.cols - 1;
        // The weights add up to 16, so 8 rounds and 255 stays 255. Neighbours come from src, which
        // is why dst must be another image.
        for (int x = 1; (x = nextSet(m, x, end)) < end; ++x)
            o[x] = uint8_t((column(x - 1) + 2 * column(x) + column(x + 1) + 8) >> 4);
    });
}
