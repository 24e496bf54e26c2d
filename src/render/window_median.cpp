// Medians of many windows at once, a bit at a time.
#include "render/window_median.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "render/work_image.h"

namespace hn = hwy::HWY_NAMESPACE;

namespace {

using Bytes = hn::CappedTag<int8_t, 32>;

// The medians of neighbouring pixels' windows, a bit at a time from the top: a bit is set when more than half
// of the window's values reach that far.
template <int R>
class WindowMedians {
public:
    static int lanes() { return int(hn::Lanes(Bytes())); }

    // For pixels x and up in row y, as many as lanes() or as the image has.
    void find(const cv::Mat& image, int x, int y, uint8_t* medians) {
        const Bytes d;
        const size_t width = std::min(hn::Lanes(d) + 2 * R, size_t(image.cols - (x - R)));
        for (int dy = 0; dy < kSide; ++dy) std::memcpy(rows_[dy], image.ptr(y + dy - R) + x - R, width);

        const auto flip = hn::Set(d, int8_t(-128));  // comparisons are signed
        int8_t* to = window_;
        for (int dy = 0; dy < kSide; ++dy)
            for (int dx = 0; dx < kSide; ++dx, to += hn::Lanes(d))
                hn::Store(hn::Xor(hn::LoadU(d, reinterpret_cast<int8_t*>(rows_[dy]) + dx), flip), d, to);

        // Neighbouring pixels mostly agree in their upper bits.
        uint8_t varies = 0;
        for (int dy = 0; dy < kSide; ++dy)
            for (size_t i = 0; i < width; ++i) varies |= uint8_t(rows_[dy][i] ^ rows_[0][0]);
        int bit = 128;
        while (bit && !(varies & bit)) bit >>= 1;
        auto median = hn::Set(d, int8_t(bit ? rows_[0][0] & ~(2 * bit - 1) : rows_[0][0]));  // unsigned
        for (; bit; bit >>= 1) {
            const auto with = hn::Or(median, hn::Set(d, int8_t(bit)));
            const auto below = hn::Sub(hn::Xor(with, flip), hn::Set(d, 1));
            auto reach = hn::Zero(d);
            for (const int8_t* from = window_; from != to; from += kSide * hn::Lanes(d)) {
                auto row = hn::Zero(d);
                for (int i = 0; i < kSide; ++i)
                    row = hn::Sub(row, hn::VecFromMask(d, hn::Gt(hn::Load(d, from + i * hn::Lanes(d)), below)));
                reach = hn::Add(reach, row);
            }
            const auto more = hn::Gt(reach, hn::Set(d, int8_t(kSide * kSide / 2)));
            median = hn::IfThenElse(more, with, median);
        }
        hn::StoreU(median, d, reinterpret_cast<int8_t*>(medians));
    }

private:
    static constexpr int kSide = 2 * R + 1;
    static_assert(kSide * kSide < 128, "counted in 7 bits");
    HWY_ALIGN int8_t window_[kSide * kSide * 32];
    uint8_t rows_[kSide][32 + 2 * R] = {};
};

}  // namespace

template <int R>
void bokehBlurMapMedian(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, const cv::Mat& mask) {
    const int end = src.cols - R;
    runBands(pool, freeBands(pool, src.rows), src.rows, 1, [&](int, int first, int last) {
        WindowMedians<R> windows;
        uint8_t medians[32];
        for (int y = first; y < last; ++y) {
            const uint8_t* m = mask.ptr(y);
            uint8_t* o = dst.ptr(y);
            std::copy_n(src.ptr(y), src.cols, o);
            if (y < R || y >= src.rows - R) continue;
            for (int x = R; (x = nextSet(m, x, end)) < end; x += windows.lanes()) {
                windows.find(src, x, y, medians);
                for (int i = 0; i < std::min(windows.lanes(), end - x); ++i)
                    if (m[x + i]) o[x + i] = medians[i];
            }
        }
    });
}

template void bokehBlurMapMedian<3>(ParallelEngine*, const cv::Mat&, cv::Mat&, const cv::Mat&);
template void bokehBlurMapMedian<4>(ParallelEngine*, const cv::Mat&, cv::Mat&, const cv::Mat&);

void bokehMaskedMedian(ParallelEngine* pool, cv::Mat& image, const cv::Mat& mask) {
    constexpr int r = 3;
    using Windows = WindowMedians<r>;
    // Whole pairs of columns, one mask value each.
    const int x0 = (r + 1) / 2 * 2, x1 = std::min(x0 + (image.cols - 2 * x0 + 1) / 2 * 2, image.cols - r);
    const int rows = image.rows - 2 * r, bands = freeBands(pool, rows);

    // All medians come from the image as it is: work out the new pixels first, a list for each band, then put
    // them in.
    std::vector<std::vector<uint8_t>> found(static_cast<size_t>(bands));
    auto forGroups = [&](int first, int last, auto&& group) {
        for (int y = first + r; y < last + r; ++y) {
            const uint8_t* m = mask.ptr(y / 2);
            for (int x = x0; (x = 2 * nextSet(m, x / 2, (x1 + 1) / 2)) < x1; x += Windows::lanes())
                group(x, y, std::min(Windows::lanes(), x1 - x), m + x / 2);
        }
    };
    runBands(pool, bands, rows, 1, [&](int band, int first, int last) {
        Windows windows;
        std::vector<uint8_t>& list = found[size_t(band)];
        forGroups(first, last, [&](int x, int y, int count, const uint8_t* m) {
            uint8_t medians[32];
            windows.find(image, x, y, medians);
            const uint8_t* p = image.ptr(y) + x;
            for (int i = 0; i < count; ++i) {
                const int share = m[i / 2];
                medians[i] = share ? uint8_t(((255 - share) * p[i] + medians[i] * share + 128) >> 8) : p[i];
            }
            list.insert(list.end(), medians, medians + count);
        });
    });
    runBands(pool, bands, rows, 1, [&](int band, int first, int last) {
        const uint8_t* pixels = found[size_t(band)].data();
        forGroups(first, last, [&](int x, int y, int count, const uint8_t*) {
            std::copy_n(pixels, count, image.ptr(y) + x);
            pixels += count;
        });
    });
}
