// Alignment of two frames by a shift alone, after Lucas and Kanade.
#include "kestrix/frame_shift.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr int kMargin = 10, kPasses = 16;
constexpr float kSettled = 0.03f;  // pixels

}  // namespace

void kxEstimateFrameShift(const uint8_t* refLuma, const uint8_t* curLuma, const uint8_t* mask, const uint8_t* refMap,
                          int32_t width, int32_t height, float* dx, float* dy, float weight) {
    const int64_t pixels = int64_t(width) * height;
    int64_t seen = 0, mapSum = 0, difference = 0;
    for (int64_t row = 0; row < pixels; row += width) {
        int n = 0, map = 0, diff = 0;
        for (int64_t i = row; i < row + width; ++i) {
            const int valid = mask[i] == 255;
            n += valid;
            map += refMap[i] * valid;
            diff += (curLuma[i] - refLuma[i]) * valid;
        }
        seen += n, mapSum += map, difference += diff;
    }
    if (seen == 0) {
        *dx = *dy = 0;
        return;
    }
    const float meanMap = weight * (static_cast<float>(mapSum) / static_cast<float>(seen));
    const float meanDiff = static_cast<float>(difference) / static_cast<float>(seen);

    // Every second pixel of every second row; the others of the grid have no gradient and so no say.
    const int columns = std::max((width - 2 * kMargin + 1) / 2, 0), rows = std::max((height - 2 * kMargin + 1) / 2, 0);
    if (columns == 0 || rows == 0) return;
    struct Gradient {
        std::vector<int16_t> x, y;
    } gradient = {std::vector<int16_t>(size_t(columns) * rows), std::vector<int16_t>(size_t(columns) * rows)};
    for (int r = 0; r < rows; ++r) {
        const int64_t start = int64_t(kMargin + 2 * r) * width + kMargin;
        int16_t *gx = &gradient.x[size_t(r) * columns], *gy = &gradient.y[size_t(r) * columns];
        for (int c = 0; c < columns; ++c) {
            const uint8_t* p = refLuma + start + 2 * c;
            const bool counts = mask[start + 2 * c] == 255 && static_cast<float>(refMap[start + 2 * c]) < meanMap;
            gx[c] = static_cast<int16_t>(counts ? (p[1] - p[-1]) / 2 : 0);
            gy[c] = static_cast<int16_t>(counts ? (p[width] - p[-width]) / 2 : 0);
        }
    }

    float sxx = 0, syy = 0, sxy = 0, det = 0;
    for (int pass = 0; pass < kPasses; ++pass) {
        if (!(std::abs(*dx) < static_cast<float>(width) && std::abs(*dy) < static_cast<float>(height))) return;
        // All samples lie between their four pixels in the same way.
        const int ix = static_cast<int>(std::floor(*dx)), iy = static_cast<int>(std::floor(*dy));
        const float fx = *dx - static_cast<float>(ix), fy = *dy - static_cast<float>(iy);
        // Columns whose shifted cell lies in the frame.
        const int first = std::clamp((1 - kMargin - ix) / 2, 0, columns);
        const int end = std::clamp((width - kMargin - ix) / 2, first, columns);
        int64_t xx = 0, yy = 0, xy = 0, xe = 0, ye = 0;
        for (int r = 0; r < rows; ++r) {
            const int y = kMargin + 2 * r;
            if (y + iy < 0 || y + iy > height - 2) continue;
            const int16_t *gx = &gradient.x[size_t(r) * columns], *gy = &gradient.y[size_t(r) * columns];
            const uint8_t* ref = refLuma + int64_t(y) * width + kMargin;
            const uint8_t* cur = curLuma + int64_t(y + iy) * width + kMargin + ix;
            int rowXe = 0, rowYe = 0;
            for (int c = first; c < end; ++c) {
                const uint8_t *p = cur + 2 * c, *q = p + width;
                const float top = p[0] + fx * static_cast<float>(p[1] - p[0]);
                const float bottom = q[0] + fx * static_cast<float>(q[1] - q[0]);
                const int e = static_cast<int>(ref[2 * c] - (top + fy * (bottom - top)) + meanDiff);
                rowXe += e * gx[c];
                rowYe += e * gy[c];
            }
            xe += rowXe, ye += rowYe;
            if (pass > 0) continue;
            int rowXx = 0, rowYy = 0, rowXy = 0;
            for (int c = first; c < end; ++c) {
                rowXx += gx[c] * gx[c];
                rowYy += gy[c] * gy[c];
                rowXy += gx[c] * gy[c];
            }
            xx += rowXx, yy += rowYy, xy += rowXy;
        }
        if (pass == 0) {
            sxx = static_cast<float>(xx), syy = static_cast<float>(yy), sxy = static_cast<float>(xy);
            det = sxx * syy - sxy * sxy;
            if (det > -100 && det < 100) return;
        }
        const float sxe = static_cast<float>(xe), sye = static_cast<float>(ye);
        const float stepX = (syy * sxe - sxy * sye) / det, stepY = (sxx * sye - sxy * sxe) / det;
        *dx += stepX;
        *dy += stepY;
        if (std::abs(stepX) < kSettled && std::abs(stepY) < kSettled) return;
    }
}
