// Bilinear resizing in fixed point, with source positions that are worked out once for a pair of sizes.
#include "platform/resize.h"

#include <algorithm>
#include <cstring>

#include "platform/status.h"

namespace {

// A position holds the source index in its low 16 bits and the weight of the next sample, in 128ths, above.
constexpr int32_t position(int index, int fraction) { return index | fraction << 16; }
constexpr int indexOf(int32_t p) { return p & 0xFFFF; }
constexpr int fractionOf(int32_t p) { return p >> 16; }

// Fills count positions and returns the first that lies on the last sample.
int buildPositions(int size, int count, ResizePositions positions, int32_t* out) {
    const float scale = float(size) / float(count);
    int clamped = count;
    for (int d = 0; d < count; ++d) {
        const float at = positions == ResizePositions::Double ? float((d + 0.5) * double(scale) - 0.5)
                                                              : scale * (float(d) + 0.5f) - 0.5f;
        const float s = std::max(at, 0.0f);
        const int i = int(s);
        if (i >= size - 1) {
            out[d] = position(size - 1, 0);
            clamped = std::min(clamped, d);
        } else {
            out[d] = position(i, int((s - float(i)) * 128 + 0.5f));
        }
    }
    return clamped;
}

struct TableView {
    int clamped;
    const int32_t *columns, *rows;
    TableView(const ResizeTables& t, int width)
        : clamped(t.table[0]), columns(t.table.data() + 1), rows(columns + width) {}
};

// One source row at the destination's columns [first, end), scaled by 128. Gathering the two neighbours and
// blending them are loops of their own, so that the second runs on whole vectors. (Little-endian only.)
template <int C>
void resizeColumns(const uint8_t* src, int last, const TableView& t, int first, int end, uint16_t* __restrict out) {
    const int32_t* column = t.columns + first;
    const int count = std::min(end, t.clamped) - first;
    for (int x = 0; x < count; ++x) std::memcpy(out + C * x, src + C * indexOf(column[x]), 2 * C);
    for (int x = 0; x < count; ++x) {
        const int f = fractionOf(column[x]);
        auto blend = [f](int a, int b) { return uint16_t((b - a) * f + a * 128); };
        if constexpr (C == 1) {
            out[x] = blend(out[x] & 255, out[x] >> 8);
        } else {
            const int a = out[2 * x], b = out[2 * x + 1];
            out[2 * x] = blend(a & 255, b & 255);
            out[2 * x + 1] = blend(a >> 8, b >> 8);
        }
    }
    for (int x = std::max(count, 0); x < end - first; ++x)
        for (int c = 0; c < C; ++c) out[C * x + c] = uint16_t(src[C * last + c] * 128);
}

// (a * (128 - g) + b * g + 8192) >> 14, in two halves that fit 16-bit lanes.
void blendRows(const uint16_t* a, const uint16_t* b, int g, int count, uint8_t* __restrict out) {
    const uint16_t wa = uint16_t(128 - g), wb = uint16_t(g);
    for (int i = 0; i < count; ++i) {
        const uint16_t high = uint16_t((a[i] >> 7) * wa + (b[i] >> 7) * wb);
        const uint16_t low = uint16_t((a[i] & 127) * wa + (b[i] & 127) * wb + 8192);
        out[i] = uint8_t(uint16_t(high + (low >> 7)) >> 7);
    }
}

template <int C>
void resizeRows(const cv::Mat& src, cv::Mat& dst, const TableView& t, int firstRow, int endRow) {
    // Strips, so that the two interpolated rows fit the stack and the first-level cache.
    constexpr int kStrip = 2048 / C;
    uint16_t buffer[2][kStrip * C];
    for (int first = 0; first < dst.cols; first += kStrip) {
        const int end = std::min(dst.cols, first + kStrip);
        uint16_t *upper = buffer[0], *lower = buffer[1];
        int held = -2;  // upper holds this source row, lower the next one
        for (int y = firstRow; y < endRow; ++y) {
            const int j = indexOf(t.rows[y]), g = fractionOf(t.rows[y]);
            const int next = std::min(j + 1, src.rows - 1);
            if (j == held + 1) {
                std::swap(upper, lower);
                resizeColumns<C>(src.ptr(next), src.cols - 1, t, first, end, lower);
            } else if (j != held) {
                resizeColumns<C>(src.ptr(j), src.cols - 1, t, first, end, upper);
                resizeColumns<C>(src.ptr(next), src.cols - 1, t, first, end, lower);
            }
            held = j;
            blendRows(upper, lower, g, (end - first) * C, dst.ptr(y) + first * C);
        }
    }
}

}  // namespace

uint32_t imgBuildResizeTables(int32_t srcWidth, int32_t srcHeight, uint32_t channels, int32_t dstWidth,
                              int32_t dstHeight, ResizeTables* t, ResizePositions positions) {
    t->table.clear();
    t->channels = channels;
    if (std::min({srcWidth, srcHeight, dstWidth, dstHeight}) < 1) return QVX_BAD_ARGUMENT;
    if (std::max(srcWidth, srcHeight) > 65536) return QVX_UNSUPPORTED;
    return guarded([&]() -> uint32_t {
        std::vector<int32_t> table(1 + size_t(dstWidth) + size_t(dstHeight));
        table[0] = buildPositions(srcWidth, dstWidth, positions, table.data() + 1);
        buildPositions(srcHeight, dstHeight, positions, table.data() + 1 + dstWidth);
        t->table.swap(table);
        return QVX_OK;
    });
}

uint32_t imgResizeBilinearBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst,
                                const ResizeTables* t) {
    if (t->table.empty()) return QVX_BAD_ARGUMENT;
    const bool sameSize = src->cols == dst->cols && src->rows == dst->rows;
    if (!sameSize && t->channels != 1 && t->channels != 2) return QVX_UNSUPPORTED;
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, dst->rows), dst->rows, 1, [&](int, int first, int end) {
        if (sameSize) {
            for (int y = first; y < end; ++y) std::memcpy(dst->ptr(y), src->ptr(y), size_t(src->cols) * t->channels);
            return;
        }
        const TableView view(*t, dst->cols);
        if (t->channels == 1)
            resizeRows<1>(*src, *dst, view, first, end);
        else
            resizeRows<2>(*src, *dst, view, first, end);
    });
    return QVX_OK;
}
