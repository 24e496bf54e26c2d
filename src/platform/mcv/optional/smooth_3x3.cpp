// Plain loops over 3 x 3 neighbourhoods.
#include "platform/mcv/optional/smooth_3x3.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/optional/filter_names.h"

namespace {

template <class... Pointers>
int32_t check(int width, int height, const Pointers*... pointers) {
    // Null pointers are reported before bad sides. The fold takes as many planes as the caller
    // names.
    if ((!pointers || ...)) return MCV_NULL;
    return width < 2 || height < 2 ? MCV_REFUSED : MCV_OK;
}

// Copies the border and computes value(p) for every other pixel, where p points to it in the source.
template <class Value>
void insideBorder(const uint8_t* src, uint8_t* dst, int width, int height, ptrdiff_t srcPitch, ptrdiff_t dstPitch,
                  Value&& value) {
    for (int y = 0; y < height; ++y) {
        const uint8_t* in = src + y * srcPitch;
        uint8_t* out = dst + y * dstPitch;
        // The first and last rows have no neighbour on one side, so value() must not see them.
        // With a height or width of 2 everything is border, and the image is just copied.
        if (y == 0 || y == height - 1) {
            std::memcpy(out, in, size_t(width));
            continue;
        }
        out[0] = in[0];
        for (int x = 1; x < width - 1; ++x) out[x] = value(in + x);
        out[width - 1] = in[width - 1];
    }
}

}  // namespace

int32_t mcvMean3x3Sep(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    const int32_t status = check(width, height, src, dst, tmp);
    if (status != MCV_OK) return status;
    // 85 / 256 is a little under a third, so flat areas darken: 255 gives 765 * 85 >> 8 = 254, and
    // the second pass turns that into 253.
    auto third = [](int sum) { return uint8_t(sum * 85 >> 8); };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const uint8_t* p = src + ptrdiff_t(y) * width + x;
            const bool border = y == 0 || y == height - 1;
            // The vertical pass fills all of tmp before the other one starts. src isn't read after
            // that, which is what lets dst share its memory.
            tmp[ptrdiff_t(y) * width + x] = border ? p[0] : third(p[-width] + p[0] + p[width]);
        }
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const uint8_t* p = tmp + ptrdiff_t(y) * width + x;
            // The left and right columns keep their vertical mean from tmp. The corners were
            // copied in both passes and equal the source.
            const bool border = x == 0 || x == width - 1;
            dst[ptrdiff_t(y) * width + x] = border ? p[0] : third(p[-1] + p[0] + p[1]);
        }
    return MCV_OK;
}

int32_t mcvMean3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height, int32_t srcPitch,
                   int32_t dstPitch) {
    const int32_t status = check(width, height, src, dst);
    if (status != MCV_OK) return status;
    const ptrdiff_t row = srcPitch;
    insideBorder(src, dst, width, height, srcPitch, dstPitch, [row](const uint8_t* p) {
        int sum = 0;
        for (const uint8_t* q : {p - row, p, p + row}) sum += q[-1] + q[0] + q[1];
        // 28 / 256 is a little under a ninth: nine samples of 255 give 2295 * 28 >> 8 = 251.
        return uint8_t(sum * 28 >> 8);
    });
    return MCV_OK;
}

int32_t mcvMedian3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height) {
    const int32_t status = check(width, height, src, dst);
    if (status != MCV_OK) return status;
    imgWindowFilterBands(nullptr, 1, src, width, dst, width, width, height);
    // The border is copied after the filter, so it replaces whatever the filter left there. src
    // must still be unchanged by then.
    std::memcpy(dst, src, size_t(width));
    std::memcpy(dst + ptrdiff_t(height - 1) * width, src + ptrdiff_t(height - 1) * width, size_t(width));
    // The inner loop visits just two offsets, the ends of row y: at a width of 10, row 2 copies 20
    // and 29.
    for (ptrdiff_t y = 1; y < height - 1; ++y)
        for (ptrdiff_t x : {y * width, y * width + width - 1}) dst[x] = src[x];
    return MCV_OK;
}

int32_t mcvSobel3x3(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height) {
    const int32_t status = check(width, height, src, dst);
    if (status != MCV_OK) return status;
    const ptrdiff_t row = width;
    insideBorder(src, dst, width, height, row, row, [row](const uint8_t* p) {
        const uint8_t *a = p - row, *b = p + row;
        const int gx = (a[1] + 2 * p[1] + b[1]) - (a[-1] + 2 * p[-1] + b[-1]);
        const int gy = (b[-1] + 2 * b[0] + b[1]) - (a[-1] + 2 * a[0] + a[1]);
        // Limited before the cast, which would wrap. A step from 0 to 100 between the left and
        // right columns gives gx = 400 and a result of 200; from 0 to 255 it is 510, cut to 255.
        return uint8_t(std::min((std::abs(gx) + std::abs(gy)) >> 1, 255));
    });
    return MCV_OK;
}
