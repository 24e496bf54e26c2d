// Pixel loops that the compiler turns into vector code.
#include "render/map_kernels.h"

#include <algorithm>

#include "render/work_image.h"

namespace {

inline uint8_t blend(int a, int b, int m) { return uint8_t((a * (255 - m) + b * m + 128) >> 8); }

// out = op(a) or op(a, b), pixel by pixel.
template <class Op>
void mapPixels(ParallelEngine* pool, const cv::Mat& a, cv::Mat& out, Op op) {
    forRows(pool, a.rows, [&, cols = a.cols](int y) {
        const uint8_t* p = a.ptr(y);
        uint8_t* o = out.ptr(y);
        for (int x = 0; x < cols; ++x) o[x] = op(p[x]);
    });
}

template <class Op>
void mapPixels(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, Op op) {
    forRows(pool, a.rows, [&, cols = a.cols](int y) {
        const uint8_t *p = a.ptr(y), *q = b.ptr(y);
        uint8_t* o = out.ptr(y);
        for (int x = 0; x < cols; ++x) o[x] = op(p[x], q[x]);
    });
}

}  // namespace

void bokehBinarize(ParallelEngine* pool, cv::Mat& map) {
    mapPixels(pool, map, map, [](uint8_t v) -> uint8_t { return v ? 255 : 0; });
}

void bokehThresholdBelow(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t) {
    if (t > 255) t = 256;
    mapPixels(pool, src, dst, [t](uint8_t v) -> uint8_t { return v < t ? 255 : 0; });
}

void bokehThresholdAbove(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t) {
    mapPixels(pool, src, dst, [t](uint8_t v) -> uint8_t { return v > t ? 255 : 0; });
}

void bokehMaskAnd(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out) {
    mapPixels(pool, a, b, out, [](uint8_t p, uint8_t q) -> uint8_t { return p & q; });
}

void bokehMaskMax(ParallelEngine* pool, cv::Mat& a, const cv::Mat& b) {
    mapPixels(pool, a, b, a, [](uint8_t p, uint8_t q) { return std::max(p, q); });
}

void bokehMaskBlend(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask) {
    forRows(pool, out.rows, [&, cols = out.cols](int y) {
        const uint8_t *p = a.ptr(y), *q = b.ptr(y), *m = mask.ptr(y);
        uint8_t* o = out.ptr(y);
        for (int x = 0; x < cols; ++x) o[x] = blend(p[x], q[x], m[x]);
    });
}

void bokehMaskBlendVU(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask) {
    forRows(pool, out.rows, [&, cols = out.cols](int y) {
        const uint8_t *p = a.ptr(y), *q = b.ptr(y), *m = mask.ptr(2 * y);
        uint8_t* o = out.ptr(y);
        for (int x = 0; x < cols; ++x) {
            o[2 * x] = blend(p[2 * x], q[2 * x], m[2 * x]);
            o[2 * x + 1] = blend(p[2 * x + 1], q[2 * x + 1], m[2 * x]);
        }
    });
}

void bokehDiffMask(ParallelEngine* pool, const cv::Mat& lower, const cv::Mat& upper, cv::Mat& out, int t) {
    mapPixels(pool, lower, upper, out,
              [t](uint8_t a, uint8_t b) -> uint8_t { return a < 2 * t && b - a > t ? 255 : 0; });
}

void bokehMaskedSmooth3x3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, const cv::Mat& mask) {
    forRows(pool, src.rows, [&](int y) {
        const uint8_t *row = src.ptr(y), *m = mask.ptr(y);
        uint8_t* o = dst.ptr(y);
        std::copy_n(row, src.cols, o);
        if (y == 0 || y == src.rows - 1) return;
        const uint8_t *above = src.ptr(y - 1), *below = src.ptr(y + 1);
        auto column = [&](int x) { return above[x] + 2 * row[x] + below[x]; };
        const int end = src.cols - 1;
        for (int x = 1; (x = nextSet(m, x, end)) < end; ++x)
            o[x] = uint8_t((column(x - 1) + 2 * column(x) + column(x + 1) + 8) >> 4);
    });
}
