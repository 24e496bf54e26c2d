// Alignment of two frames by a shift alone, after Lucas and Kanade.
#include "kestrix/frame_shift.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

// Samples start this far inside the frame, so the neighbours a slope needs exist. kPasses ends the
// search when the steps don't fall below kSettled.
constexpr int kMargin = 10, kPasses = 16;
constexpr float kSettled = 0.03f;  // pixels

// Borrowed planes of one size, with rows packed at width bytes.
struct Frames {
    const uint8_t *ref, *cur, *mask, *map;
    int width, height;
};

// Means over the pixels with mask 255.
struct Means {
    float pixels, map, brighter;  // brighter: the current frame than the reference
};

// Without a valid pixel the divisions give NaN, so the caller tests pixels before using the other
// two.
Means meansOf(const Frames& f) {
    int64_t seen = 0, mapSum = 0, difference = 0;
    for (int64_t row = 0; row < int64_t(f.width) * f.height; row += f.width) {
        // One row fits an int; the sums of a whole large frame may not, hence the 64-bit totals.
        int rowSeen = 0, rowMap = 0, rowDifference = 0;
        for (int64_t i = row; i < row + f.width; ++i) {
            const int valid = f.mask[i] == 255;
            rowSeen += valid;
            rowMap += f.map[i] * valid;
            rowDifference += (f.cur[i] - f.ref[i]) * valid;
        }
        seen += rowSeen, mapSum += rowMap, difference += rowDifference;
    }
    const float pixels = static_cast<float>(seen);
    return {pixels, static_cast<float>(mapSum) / pixels, static_cast<float>(difference) / pixels};
}

// The slopes of the reference at every second pixel of every second row; 0 where a pixel has no say.
struct Slopes {
    int columns, rows;
    std::vector<int16_t> x, y;
};

Slopes slopesOf(const Frames& f, float farthest) {
    // A width of 640 gives 310 columns, at x = 10 to 628; 20 or less gives none.
    const int columns = std::max((f.width - 2 * kMargin + 1) / 2, 0),
              rows = std::max((f.height - 2 * kMargin + 1) / 2, 0);
    Slopes slopes = {columns, rows, std::vector<int16_t>(size_t(columns) * rows), {}};
    slopes.y = slopes.x;
    for (int r = 0; r < rows; ++r) {
        const int64_t start = int64_t(kMargin + 2 * r) * f.width + kMargin;
        int16_t *gx = slopes.x.data() + size_t(r) * columns, *gy = slopes.y.data() + size_t(r) * columns;
        for (int c = 0; c < columns; ++c) {
            const uint8_t* p = f.ref + start + 2 * c;
            // The limit itself is excluded: with farthest at 120, a map value of 119 counts and
            // 120 does not.
            const bool counts = f.mask[start + 2 * c] == 255 && static_cast<float>(f.map[start + 2 * c]) < farthest;
            // Half the difference of the two neighbours, cut towards zero: 100 and 107 give 3, 100
            // and 101 give 0.
            gx[c] = static_cast<int16_t>(counts ? (p[1] - p[-1]) / 2 : 0);
            gy[c] = static_cast<int16_t>(counts ? (p[f.width] - p[-f.width]) / 2 : 0);
        }
    }
    return slopes;
}

// Sums of slopes times slopes, and of slopes times what the reference is brighter at the shift.
struct Sums {
    float xx, yy, xy, xe, ye;
};

// Over what the shift leaves in the frame. Slopes times slopes are added up the first time only.
void addUp(const Frames& f, const Slopes& slopes, float dx, float dy, float brighter, bool first, Sums* sums) {
    // All samples lie between their four pixels in the same way.
    const int ix = static_cast<int>(std::floor(dx)), iy = static_cast<int>(std::floor(dy));
    // Rounding down keeps the fractions between 0 and 1 for negative shifts too: -2.25 becomes -3
    // and 0.75.
    const float fx = dx - static_cast<float>(ix), fy = dy - static_cast<float>(iy);
    // Keeps both columns of each sample inside the frame. At width 100 and ix 15, end is 37: the
    // last sample reads x = 97 and 98, while one more would read 100.
    const int begin = std::clamp((1 - kMargin - ix) / 2, 0, slopes.columns);
    const int end = std::clamp((f.width - kMargin - ix) / 2, begin, slopes.columns);
    int64_t xx = 0, yy = 0, xy = 0, xe = 0, ye = 0;
    for (int r = 0; r < slopes.rows; ++r) {
        const int y = kMargin + 2 * r;
        // The blend also reads the row below, so the last usable row is height - 2.
        if (y + iy < 0 || y + iy > f.height - 2) continue;
        const int16_t *gx = slopes.x.data() + size_t(r) * slopes.columns,
                      *gy = slopes.y.data() + size_t(r) * slopes.columns;
        const uint8_t* ref = f.ref + int64_t(y) * f.width + kMargin;
        const uint8_t* cur = f.cur + int64_t(y + iy) * f.width + kMargin + ix;
        int rowXe = 0, rowYe = 0, rowXx = 0, rowYy = 0, rowXy = 0;
        for (int c = begin; c < end; ++c) {
            const uint8_t *p = cur + 2 * c, *q = p + f.width;
            const float top = p[0] + fx * static_cast<float>(p[1] - p[0]);
            const float bottom = q[0] + fx * static_cast<float>(q[1] - q[0]);
            // Adding brighter cancels a uniform change in exposure, which would otherwise pass for
            // movement.
            const int e = static_cast<int>(ref[2 * c] - (top + fy * (bottom - top)) + brighter);
            rowXe += e * gx[c];
            rowYe += e * gy[c];
        }
        for (int c = begin; first && c < end; ++c) {
            rowXx += gx[c] * gx[c];
            rowYy += gy[c] * gy[c];
            rowXy += gx[c] * gy[c];
        }
        xe += rowXe, ye += rowYe, xx += rowXx, yy += rowYy, xy += rowXy;
    }
    // Sets the whole record, so it must come before xe and ye are stored. Later passes keep the
    // first pass's slope products.
    if (first) *sums = {static_cast<float>(xx), static_cast<float>(yy), static_cast<float>(xy), 0, 0};
    sums->xe = static_cast<float>(xe), sums->ye = static_cast<float>(ye);
}

}  // namespace

// Finds the shift at which the current frame at (x + dx, y + dy) matches the reference at (x, y).
// dx and dy are also input: the search starts from them.
void kxEstimateFrameShift(const uint8_t* refLuma, const uint8_t* curLuma, const uint8_t* mask, const uint8_t* refMap,
                          int32_t width, int32_t height, float* dx, float* dy, float weight) {
    const Frames frames = {refLuma, curLuma, mask, refMap, width, height};
    const Means mean = meansOf(frames);
    if (mean.pixels == 0) {
        *dx = *dy = 0;
        return;
    }
    const Slopes slopes = slopesOf(frames, weight * mean.map);
    Sums s;
    for (int pass = 0; pass < kPasses; ++pass) {
        // Written as a negation so that NaN stops the loop too. It also keeps the conversion to
        // int in addUp within range.
        if (!(std::abs(*dx) < static_cast<float>(width) && std::abs(*dy) < static_cast<float>(height))) return;
        addUp(frames, slopes, *dx, *dy, mean.brighter, pass == 0, &s);
        // Near zero when slopes are missing or all point one way, as with plain vertical edges: no
        // unique step exists, and the shift stays as it came.
        const float determinant = s.xx * s.yy - s.xy * s.xy;
        if (determinant > -100 && determinant < 100) return;
        // Least-squares step for both axes. With xy = 0, xx = 400 and xe = 200, stepX is 0.5.
        const float stepX = (s.yy * s.xe - s.xy * s.ye) / determinant,
                    stepY = (s.xx * s.ye - s.xy * s.xe) / determinant;
        *dx += stepX;
        *dy += stepY;
        if (std::abs(stepX) < kSettled && std::abs(stepY) < kSettled) return;
    }
}
