/*
 * Computes byte counts for work buffers from the image size alone. The corner estimate takes the
 * larger of two stages on top of a common part, and the alignment estimate in turn takes the
 * larger of the corner search and the warps.
 */
#include "calib/optional/work_sizes.h"

#include <algorithm>

#include "calib/perspective_warp.h"
#include "platform/numeric.h"

int32_t caliCornerWorkSize(int32_t height, int32_t width, const CornerDetectParams* params) {
    // In unsigned arithmetic, which wraps like the 32-bit sums that callers have always been given.
    const auto h = static_cast<uint32_t>(height), w = static_cast<uint32_t>(width);
    const uint32_t pixels = h * w;
    uint32_t response = 24 * pixels;
    // An even block size counts as the next odd one: 4 gives 12 * (5 + w).
    if (params->blockSize != 3) response += 12 * ((static_cast<uint32_t>(params->blockSize) | 1) + w);
    uint32_t selection = 4 * pixels + 4 * w + 8 * (h - 2) * (w - 2);
    if (params->minDistance >= 1.0) {
        const auto cell = saturateToInt<uint32_t>(params->minDistance + 0.5);
        // Cells are counted rounding up: with a cell of 10, a width of 645 takes 65.
        selection = (selection & ~3u) + 41 * ((w + cell - 1) / cell) * ((h + cell - 1) / cell);
    }
    const int32_t larger = std::max(static_cast<int32_t>(response), static_cast<int32_t>(selection));
    return static_cast<int32_t>(4 * pixels + static_cast<uint32_t>(larger) + 1048576);
}

int32_t caliWarpWorkSize(int32_t width, int32_t height) {
    // One share of 264 bytes per row of blocks: 640 x 480 has blocks of 32 pixels, so 15 rows.
    return 264 * (((height - 1) >> caliWarpBlockShift(width, height)) + 1);
}

int32_t caliAlignWorkSize(int32_t width, int32_t height, bool withChroma) {
    const CornerDetectParams params;
    const int64_t corners = caliCornerWorkSize(height / 2 + 1, width / 2 + 1, &params);
    const int64_t search = std::max<int64_t>(28000 + 4 * corners, 56000) + 32000;
    const int64_t longer = std::max(width, height);
    int64_t warps = caliWarpWorkSize(height, width) + (longer + height) * (longer + width) * 2;
    if (withChroma) warps += (longer / 2 + width / 2) * (longer / 2 + height / 2) * 2;
    // The sums are kept in 64 bits, so large views end at INT32_MAX instead of wrapping.
    return static_cast<int32_t>(std::min<int64_t>(std::max(search, warps), INT32_MAX));
}
