// Differences, conditions and curves of masks.
#include "portrait/optional/mask_arithmetic.h"

#include <algorithm>
#include <cmath>

#include "platform/mcv/optional/box_filter.h"
#include "portrait/mask_resize.h"

// Combines two masks or reshapes one, pixel by pixel, and blurs. The two-mask operations give
// combineMasks a rule that gets both pixels and the value already in out. The curves compute a
// table of 256 entries first, so their formula runs once per value instead of once per pixel.
uint32_t pmaskMinImages(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out, uint32_t flag) {
    if (flag) return largerOfMasks(pool, a, b, out);
    return combineMasks(pool, a, b, out, [](uint8_t p, uint8_t q, uint8_t) { return std::min(p, q); });
}

uint32_t pmaskBlurXY(MHandle memory, ParallelEngine* pool, ImageDesc* image, int32_t rx, int32_t ry, int32_t useMcv) {
    if (!useMcv) return boxFilterTwice(memory, pool, image, rx, ry);
    if (!image || !image->plane[0]) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        // The radii belong to two passes in place, the second working on the result of the first.
        // If the second fails, the image stays blurred once.
        for (const int32_t radius : {rx, ry}) {
            const size_t side = 2 * size_t(radius) + 1, width = size_t(image->width);
            // The size is worked out in bytes and divided by 4 for uint32_t elements, with one
            // more for the remainder. Radius 3 and width 100 give side 7 and 1800 / 4 + 1 = 451
            // elements.
            const Buffer<uint32_t> buffer((4 + 2 * side) * width / 4 + 1, memory);
            const int32_t status = mcvBoxFilter(image->plane[0], image->plane[0], buffer.data(), uint32_t(side),
                                                uint32_t(width), uint32_t(image->height), image->pitch[0]);
            if (status != 0) return uint32_t(status);
        }
        return QVX_OK;
    });
}

// Equal pixels count as not above 0, so they keep the old value instead of becoming 0. out must
// hold meaningful pixels beforehand.
uint32_t pmaskSubtractPositive(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out) {
    return combineMasks(pool, a, b, out,
                        [](uint8_t p, uint8_t q, uint8_t before) { return p > q ? uint8_t(p - q) : before; });
}

// b is just a switch: with 90 in out and 40 in a, any b but 0 gives 40, and b = 0 leaves 90.
uint32_t pmaskMinWhere(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out) {
    return combineMasks(pool, a, b, out,
                        [](uint8_t p, uint8_t q, uint8_t before) { return q ? std::min(p, before) : before; });
}

uint32_t pmaskThreshold(ParallelEngine* pool, ImageDesc* image, int32_t threshold) {
    if (const uint32_t status = pmaskCheckImage(image)) return status;
    uint8_t table[256];
    // A value equal to the threshold turns white. Thresholds of 0 or less make all white, those
    // above 255 all black.
    for (int v = 0; v < 256; ++v) table[v] = v < threshold ? 0 : 255;
    return pmaskApplyLutParallel(pool, image, table, nullptr);
}

uint32_t pmaskSigmoid(MHandle, ParallelEngine*, int32_t gain, ImageDesc* image) {
    uint8_t table[256];
    // The fraction is cut off, so 128 maps to 127 at any gain. A low gain doesn't reach the ends:
    // gain 10 maps 0 to 1 and 255 to 253.
    for (int v = 0; v < 256; ++v)
        table[v] = uint8_t(255.0f * (1.0f / (1.0f + std::exp(-(float((v - 128) * gain) / 255.0f)))));
    return pmaskApplyLut(image, table);
}
