// The mean of a square window, at a cost that doesn't depend on its size.
#include "platform/box_mean.h"

#include <hwy/highway.h>

#include <algorithm>
#include <numeric>

#include "platform/border_rows.h"
#include "platform/status.h"

namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr int kPiece = 512;  // columns at a time

// Each entry becomes the sum of itself, all before it, and `start`. Returns the last one.
uint32_t accumulate(uint32_t (&values)[kPiece], uint32_t start) {
    const hn::Full128<uint32_t> d;
    auto before = hn::Set(d, start);
    for (int i = 0; i < kPiece; i += 4) {
        auto v = hn::LoadU(d, values + i);
        v = hn::Add(v, hn::ShiftLeftLanes<1>(d, v));
        v = hn::Add(v, hn::ShiftLeftLanes<2>(d, v));
        hn::StoreU(hn::Add(before, v), d, values + i);
        before = hn::Add(before, hn::Broadcast<3>(v));
    }
    return values[kPiece - 1];
}

// The sums of the window's columns, and from them the means of a row. 16 bits hold a column up to radius 128.
template <class Sum>
class ColumnSums {
public:
    static size_t entries(int width, int radius) { return size_t(width) + 2 * size_t(radius) + 1; }

    ColumnSums(Sum* buffer, int width, int radius)
        : padded_(buffer + 1), inner_(padded_ + radius), width_(width), radius_(radius) {
        std::fill_n(buffer, entries(width, radius), Sum(0));
    }
    void add(const uint8_t* row) {
        for (int x = 0; x < width_; ++x) inner_[x] = Sum(inner_[x] + row[x]);
    }
    void replace(const uint8_t* leaving, const uint8_t* entering) {
        for (int x = 0; x < width_; ++x) inner_[x] = Sum(inner_[x] + entering[x] - leaving[x]);
    }
    void means(uint8_t* out) {
        std::fill_n(padded_, radius_, inner_[0]);
        std::fill_n(inner_ + width_, radius_, inner_[width_ - 1]);
        const int side = 2 * radius_ + 1;
        const uint32_t reciprocal = (1u << 22) / (uint32_t(side) * side);  // truncated, and part of the result
        auto mean = [&](uint32_t sum) { return uint8_t((sum * reciprocal + (1u << 21)) >> 22); };
        uint32_t window = std::accumulate(padded_, padded_ + side - 1, 0u);
        for (int x0 = 0; x0 < width_; x0 += kPiece) {
            const int count = std::min(kPiece, width_ - x0);
            const Sum* first = padded_ + x0;
            if (radius_ <= 7) {  // few columns, and the whole window fits 16 bits: add them up afresh
                uint16_t sums[kPiece] = {};
                for (int i = 0; i < side; ++i)
                    for (int x = 0; x < count; ++x) sums[x] = uint16_t(sums[x] + first[x + i]);
                for (int x = 0; x < count; ++x) out[x0 + x] = mean(sums[x]);
            } else {
                uint32_t sums[kPiece];
                for (int x = 0; x < count; ++x) sums[x] = uint32_t(first[x + side - 1]) - first[x - 1];
                window = accumulate(sums, window);
                for (int x = 0; x < count; ++x) out[x0 + x] = mean(sums[x]);
            }
        }
    }

private:
    Sum *padded_, *inner_;  // width + 2 * radius entries, after one that stays 0; the middle ones
    int width_, radius_;
};

template <class Sum>
void meansOf(ParallelEngine* pool, const BorderRows& src, cv::Mat& dst, int radius) {
    // Each band begins by adding up a whole window.
    const int bands = freeBands(pool, src.height, std::max(8, 4 * radius));
    const size_t entries = ColumnSums<Sum>::entries(src.width, radius);
    Buffer<Sum> buffer(entries * bands);
    runBands(pool, bands, src.height, 1, [&](int band, int first, int end) {
        ColumnSums<Sum> sums(buffer.data() + band * entries, src.width, radius);
        for (int y = first - radius; y <= first + radius; ++y) sums.add(src.row(y));
        for (int y = first;;) {
            sums.means(dst.ptr(y));
            if (++y == end) break;
            sums.replace(src.row(y - 1 - radius), src.row(y + radius));
        }
    });
}

}  // namespace

void boxMean(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int radius) {
    if (src.empty()) return;
    const BorderRows source = {src.data, ptrdiff_t(src.step[0]), src.cols, src.rows};
    (radius <= 128 ? meansOf<uint16_t> : meansOf<uint32_t>)(pool, source, dst, radius);
}

uint32_t imgBoxBlurBands(ParallelEngine* pool, const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                         uint8_t* dst, int32_t dstPitch, int32_t radius) {
    if (width < 1 || height < 1) return QVX_OK;
    return guarded([&]() -> uint32_t {
        cv::Mat out(height, width, CV_8U, dst, size_t(dstPitch));
        boxMean(pool, cv::Mat(height, width, CV_8U, const_cast<uint8_t*>(src), size_t(srcPitch)), out, radius);
        return QVX_OK;
    });
}
