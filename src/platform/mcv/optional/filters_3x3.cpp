#include "platform/mcv/optional/filters_3x3.h"

#include <algorithm>
#include <cstddef>

namespace {

// Combines each element with its two neighbours in the row, or in the column if `down` is set; a neighbour outside
// counts as the element itself.
template <class Op>
void extremes(const uint8_t* src, uint8_t* dst, int width, int height, bool down, Op op) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int at = down ? y : x, last = (down ? height : width) - 1, step = down ? width : 1;
            const uint8_t* p = src + ptrdiff_t(y) * width + x;
            dst[ptrdiff_t(y) * width + x] = op(op(p[at > 0 ? -step : 0], p[0]), p[at < last ? step : 0]);
        }
}

template <class Op>
int32_t extremes3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int width, int height, Op op) {
    if (!src || !dst || !tmp) return MCV_NULL;
    if (width < 2 || height < 2) return MCV_REFUSED;
    extremes(src, tmp, width, height, false, op);
    extremes(tmp, dst, width, height, true, op);
    return MCV_OK;
}

}  // namespace

int32_t mcvMax3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    return extremes3x3(src, dst, tmp, width, height, [](uint8_t a, uint8_t b) { return std::max(a, b); });
}

int32_t mcvMin3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    return extremes3x3(src, dst, tmp, width, height, [](uint8_t a, uint8_t b) { return std::min(a, b); });
}
