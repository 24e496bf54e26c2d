// Largest and smallest values of windows of several shapes.
#include "platform/min_max.h"

#include <algorithm>

#include "platform/border_rows.h"

namespace {

struct Max {
    static constexpr uint8_t kNeutral = 0;
    static uint8_t of(uint8_t a, uint8_t b) { return a > b ? a : b; }
};
struct Min {
    static constexpr uint8_t kNeutral = 255;
    static uint8_t of(uint8_t a, uint8_t b) { return a < b ? a : b; }
};

// A window by its rows: those at the distances Dy reach so many columns to either side of the middle.
template <int Reach, int... Dy>
struct Rows {};
template <class... Groups>
struct Shape {};

using Square7 = Shape<Rows<3, -3, -2, -1, 0, 1, 2, 3>>;
using Square5 = Shape<Rows<2, -2, -1, 0, 1, 2>>;
using Square3 = Shape<Rows<1, -1, 0, 1>>;
using Disc4 = Shape<Rows<4, -1, 0, 1>, Rows<3, -3, -2, 2, 3>, Rows<0, -4, 4>>;

constexpr int kStrip = 2048;  // columns at a time, so that the working row stays in the first-level cache
constexpr int kMargin = 8;    // more than any reach

// Adds a group's part to columns [x0, x0 + count) of an output row: its rows together first, then sideways. Repeating
// a border row changes nothing, since every window that would reach beyond it holds it anyway.
template <class Op, int Reach, int... Dy>
void addRows(Rows<Reach, Dy...>, const BorderRows& src, int y, int x0, int count, uint8_t* __restrict out) {
    constexpr int kRows = sizeof...(Dy);
    const uint8_t* rows[kRows] = {src.row(y + Dy) + x0...};
    uint8_t buffer[kStrip + 2 * kMargin];
    uint8_t* line = buffer + kMargin;
    const int first = -std::min(x0, Reach), end = std::min(src.width - x0, count + Reach);
    for (int x = first; x < end; ++x) {
        uint8_t v = rows[0][x];
        for (int i = 1; i < kRows; ++i) v = Op::of(v, rows[i][x]);
        line[x] = v;
    }
    std::fill(line - Reach, line + first, Op::kNeutral);
    std::fill(line + end, line + count + Reach, Op::kNeutral);
    for (int x = 0; x < count; ++x) {
        uint8_t v = out[x];
        for (int d = -Reach; d <= Reach; ++d) v = Op::of(v, line[x + d]);
        out[x] = v;
    }
}

template <class Op, class... Groups>
void filterRow(Shape<Groups...>, const BorderRows& src, int y, uint8_t* out) {
    for (int x0 = 0; x0 < src.width; x0 += kStrip) {
        const int count = std::min(kStrip, src.width - x0);
        std::fill_n(out + x0, count, Op::kNeutral);
        (addRows<Op>(Groups(), src, y, x0, count, out + x0), ...);
    }
}

template <class Op, class Shape>
void filter(Shape shape, ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    const BorderRows source = {src.data, ptrdiff_t(src.step[0]), src.cols, src.rows};
    runBands(pool, freeBands(pool, src.rows), src.rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) filterRow<Op>(shape, source, y, dst.ptr(y));
    });
}

template <class Op>
void filter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window) {
    switch (window) {
        case Window::Square3: return filter<Op>(Square3(), pool, src, dst);
        case Window::Square5: return filter<Op>(Square5(), pool, src, dst);
        case Window::Square7: return filter<Op>(Square7(), pool, src, dst);
        case Window::Disc4: return filter<Op>(Disc4(), pool, src, dst);
    }
}

}  // namespace

void maxFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window) {
    filter<Max>(pool, src, dst, window);
}

void minFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window) {
    filter<Min>(pool, src, dst, window);
}
