/*
 * Three independent tools: a forward scatter of gray pixels through maps, a corner strength image
 * made row by row, and singular values for doubles and floats. The scatter works in two passes,
 * first collecting the source pixels per target block, then averaging the blocks that overlap each
 * target pixel.
 */
#include "calib/optional/geometry_tools.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "calib/corner_strength.h"
#include "core/small_matrix.h"
#include "platform/status.h"

void caliSplatInverse(const ImageDesc* src, ImageDesc* dst, const float* mapX, const float* mapY) {
    const int width = dst->width, height = dst->height;
    if (src->width < 1 || src->height < 1 || width < 1 || height < 1) return;
    // Sum and count of the pixels whose block starts here, in the lower and the upper half. A row and a column
    // before the picture stay empty.
    const int64_t stride = width + 1;
    std::vector<uint64_t> landed(stride * (height + 1), 0);
    // The limit of size - 2 leaves room for the block's second row and column. Negative and NaN
    // positions land at 0.
    auto clamped = [](float at, int size) {
        return at > 0 ? static_cast<int>(std::min(at, static_cast<float>(std::max(size - 2, 0)))) : 0;
    };
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* row = src->plane[0] + int64_t(y) * src->pitch[0];
        for (int x = 0; x < src->width; ++x) {
            const int64_t entry = int64_t(y) * src->width + x;
            const int64_t at = (clamped(mapY[entry], height) + 1) * stride + clamped(mapX[entry], width) + 1;
            // One addition updates both halves: the count goes up by one and the sum by the pixel.
            landed[at] += uint64_t(1) << 32 | row[x];
        }
    }
    for (int y = 0; y < height; ++y) {
        uint8_t* row = dst->plane[0] + int64_t(y) * dst->pitch[0];
        const uint64_t *above = landed.data() + y * stride, *here = above + stride;
        for (int x = 0; x < width; ++x) {
            // Pixel x is covered by the blocks that start at x - 1 or x, in this row or the one
            // before. Values 10 and 21 landing there give 31 / 2 = 15. The empty row and column
            // spare a test at the edges.
            const uint64_t block = above[x] + above[x + 1] + here[x] + here[x + 1];
            const uint32_t count = static_cast<uint32_t>(block >> 32);
            row[x] = count ? static_cast<uint8_t>(static_cast<uint32_t>(block) / count) : 0;
        }
    }
}

uint32_t caliCornerResponse(const uint8_t* image, int32_t stride, int32_t* response, int32_t responseStride,
                            int32_t height, int32_t width, int32_t blockSize, int32_t kind, double k) {
    if (kind != CORNER_HARRIS && kind != CORNER_MIN_EIGENVALUE) return QVX_OK;
    return guarded([&] {
        ResponseRows rows({image, stride, height, width}, blockSize, kind, k);
        // The cast comes before the product, so the offset of a late row does not overflow 32
        // bits.
        for (int y = 0; y < height; ++y) rows.next(response + static_cast<ptrdiff_t>(y) * responseStride);
        return uint32_t{QVX_OK};
    });
}

// The last argument is ignored; no work memory is needed from the caller.
int32_t caliSvdD(double* a, int32_t m, int32_t n, double* w, double* v, double*) { return svdInPlace(a, m, n, w, v); }

int32_t caliSvdF(float* a, int32_t m, int32_t n, float* w, float* v) {
    if (svdInPlace(a, m, n, w, v)) return 1;
    std::fputs("#rows must be > #cols \n", stderr);
    return 0;
}
