// Working memory of the matcher, by its levels and cost modes, for 128 disparities.
#include "stereo/optional/work_sizes.h"

#include <algorithm>
#include <cstdint>

#include "quorvex_velantra.h"

namespace {

// Negative totals become 0 and totals past 32 bits become UINT32_MAX, so a huge size never wraps
// round to a small one.
uint32_t saturated(int64_t bytes) {
    return static_cast<uint32_t>(std::min<int64_t>(std::max<int64_t>(bytes, 0), UINT32_MAX));
}

// Divides before it multiplies, so an incomplete last step is dropped: 1081 lines with div 4 and
// mul 3 give 270 * 3 = 810. A zero div gives 0 lines.
int64_t gridLines(int64_t lines, int64_t div, int64_t mul) { return div ? lines / div * mul : 0; }

// What the block matcher of level 1 takes in four bands: 15 x 15 windows, 128 disparities.
int64_t blockMatchBytes(int64_t w) { return 4 * (6 * w + w * 129 * 15 + 2 * (128 + 2 * 128 * w + w)) + 16; }

}  // namespace

uint32_t stereoKernelWorkSize(int32_t height, int32_t width, const StereoLevelParams* params, uint32_t* bytes) {
    if (!bytes) return QVX_BAD_ARGUMENT;
    *bytes = 0;
    if (!params || params->level < 1 || params->level > 5 || params->level == 4) return QVX_BAD_ARGUMENT;
    // Widened to 64 bits first, as the products below can pass 32 bits.
    const int64_t h = height, w = width, r = gridLines(h, params->yDiv, params->yMul),
                  c = gridLines(w, params->xDiv, params->xMul), n = r * c;
    int64_t features, margins;  // of both views
    // Each features figure is a multiple of 2 * w + 127, a row of w plus one of w + 127 for 128
    // disparities: 4, 8, 1, 5 and 8 times in the order of the cases.
    switch (params->costMode) {
        case 1: features = (8 * w + 508) * r, margins = (2 * w + 135) * (h + 4); break;
        case 2: features = (16 * w + 1016) * r, margins = (2 * w + 139) * (h + 8); break;
        case 3: features = (2 * w + 127) * r, margins = 0; break;
        case 7: features = (10 * w + 635) * r, margins = (2 * w + 135) * (h + 4); break;
        case 8: features = (16 * w + 1016) * r, margins = (5 * h + 20) * (2 * w + 135); break;
        default: return QVX_BAD_ARGUMENT;
    }
    int64_t steady, peak;
    if (params->level == 1) {
        steady = features + 2 * n;
        peak = std::max(margins, blockMatchBytes(w)) + margins;
    } else {
        // Pairs of neighbouring cells, down and across: 3 x 4 cells give 2 * 4 + 3 * 3 = 17.
        const int64_t edges = (r - 1) * c + (c - 1) * r, texture = (11 * r + 22) * c + 16, vote = (6 * r + 12) * c + 8;
        steady = params->level == 5 ? 8 * (w + h) + 5 * w * h + (w + 128) * h * 5 / 4 + 6 * n + 256
                                    : h * (2 * w + 128) + 4 * (w + h) + 10 * n;
        // Only the largest of these counts, not their sum.
        peak = std::max({features + margins, edges, texture, 4 * n, vote});
    }
    *bytes = saturated(7 * n + steady + std::max(peak, 9 * n) + (int64_t(4) << 20));
    return QVX_OK;
}

uint32_t stereoQueryWorkSize(int32_t H, int32_t W, const StereoLevelParams* p) {
    if (!p) return 0;
    const int64_t h = H, w = W, rows = gridLines(h, p->yDiv, p->yMul), cols = gridLines(w, p->xDiv, p->xMul),
                  cells = rows * cols;
    uint32_t matcher = 0;
    // The result can be ignored: a refusal, as for level 4, leaves matcher at 0 and stage decides
    // below.
    stereoKernelWorkSize(H, W, p, &matcher);
    const int64_t stage = 9 * cells + w * h + (h + 4) * (w + 4) + 4 * w * h + 2 * cells + 1048576;
    return saturated(7 * cells + 2 * (w + h + rows + cols) + std::max<int64_t>(matcher, stage));
}
