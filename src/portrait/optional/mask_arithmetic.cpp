// Differences, conditions and curves of masks.
#include "portrait/optional/mask_arithmetic.h"

#include <algorithm>
#include <cmath>

#include "portrait/mask_resize.h"

uint32_t pmaskSubtractPositive(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out) {
    return combineMasks(pool, a, b, out,
                        [](uint8_t p, uint8_t q, uint8_t before) { return p > q ? uint8_t(p - q) : before; });
}

uint32_t pmaskMinWhere(ParallelEngine* pool, const ImageDesc* a, const ImageDesc* b, ImageDesc* out) {
    return combineMasks(pool, a, b, out,
                        [](uint8_t p, uint8_t q, uint8_t before) { return q ? std::min(p, before) : before; });
}

uint32_t pmaskThreshold(ParallelEngine* pool, ImageDesc* image, int32_t threshold) {
    if (const uint32_t status = pmaskCheckImage(image)) return status;
    uint8_t table[256];
    for (int v = 0; v < 256; ++v) table[v] = v < threshold ? 0 : 255;
    return pmaskApplyLutParallel(pool, image, table, nullptr);
}

uint32_t pmaskSigmoid(MHandle, ParallelEngine*, int32_t gain, ImageDesc* image) {
    uint8_t table[256];
    for (int v = 0; v < 256; ++v)
        table[v] = uint8_t(255.0f * (1.0f / (1.0f + std::exp(-(float((v - 128) * gain) / 255.0f)))));
    return pmaskApplyLut(image, table);
}
