// Box means. Each window is added up afresh: most are small, and a mean never depends on where a thread began.
#include "tv/box_filter.h"

#include <algorithm>
#include <vector>

#include "tv/border.h"
#include "tv/error.h"
#include "tv/parallel.h"

namespace tv {

namespace {

template <class T, class Sum>
void boxMeans(const Mat& src, Mat& dst, Size size) {
    const int rows = src.rows, width = src.cols, rx = size.width / 2, ry = size.height / 2;
    const float share = 1.0f / (float(size.width) * float(size.height));
    inStripes(rows, width, [&](int first, int end) {
        const int cols = width;  // no reference, or the loops are not vectorised: what they write might change it
        std::vector<Sum> columns(size_t(cols) + 2 * size_t(rx)), window(static_cast<size_t>(cols));
        Sum* __restrict inner = columns.data() + rx;
        for (int y = first; y < end; ++y) {
            std::fill_n(inner, cols, Sum(0));
            for (int dy = -ry; dy <= ry; ++dy) {
                const T* in = src.row<T>(borderInterpolate(y + dy, rows, BORDER_REFLECT));
                for (int x = 0; x < cols; ++x) inner[x] += in[x];
            }
            for (int i = 1; i <= rx; ++i) {
                inner[-i] = inner[borderInterpolate(-i, cols, BORDER_REFLECT)];
                inner[cols - 1 + i] = inner[borderInterpolate(cols - 1 + i, cols, BORDER_REFLECT)];
            }
            Sum* __restrict sums = window.data();
            std::copy_n(columns.data(), cols, sums);
            for (int i = 1; i <= 2 * rx; ++i) {
                const Sum* shifted = columns.data() + i;
                for (int x = 0; x < cols; ++x) sums[x] += shifted[x];
            }
            float* __restrict out = dst.row<float>(y);
            for (int x = 0; x < cols; ++x) out[x] = share * float(sums[x]);
        }
    });
}

}  // namespace

void boxFilter(const Mat& src, Mat& dst, Size size) {
    const int depth = src.depth();
    require(depth == kU8 || depth == kU16 || depth == kF32, 445, "func != 0");
    dst.create(src.rows, src.cols, makeType(kF32, 1));
    // 257 x 257 values of 16 bits are the most that 32 bits hold.
    const bool large = int64_t(size.width | 1) * (size.height | 1) > 257 * 257;
    if (depth == kF32)
        boxMeans<float, float>(src, dst, size);
    else if (depth == kU8)
        (large ? boxMeans<uint8_t, uint64_t> : boxMeans<uint8_t, uint32_t>)(src, dst, size);
    else
        (large ? boxMeans<uint16_t, uint64_t> : boxMeans<uint16_t, uint32_t>)(src, dst, size);
}

}  // namespace tv
