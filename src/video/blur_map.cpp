// Focus value, blur radius and blur of each map pixel.
#include "video/blur_map.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "platform/median.h"
#include "platform/numeric.h"
#include "platform/scale.h"

namespace {

// Turns a gray depth map into blur strengths. The median around a frame point serves as focus
// value, one table turns depth into radius and another radius into blur. Further steps hold a map
// back over time, let a share follow a threshold and double the size. The motion check stands
// apart: it compares coarse brightness sums with those the caller keeps between frames.
const uint8_t* rowOf(const ImageDesc* image, int y) { return image->plane[0] + int64_t(y) * image->pitch[0]; }
uint8_t* rowOf(ImageDesc* image, int y) { return image->plane[0] + int64_t(y) * image->pitch[0]; }

int rounded(double value) { return saturateToInt<int>(value + 0.5); }

// The smaller value is taken from the larger, so the difference can't wrap, and the target isn't
// overshot: from 250 to 255 by 10 ends at 255.
uint8_t towards(uint8_t from, uint8_t to, uint8_t step) {
    return to > from ? uint8_t(from + std::min(uint8_t(to - from), step))
                     : uint8_t(from - std::min(uint8_t(from - to), step));
}

}  // namespace

uint32_t bkvdSampleFocusPoint(const ImageDesc* map, int32_t x, int32_t y, float scale) {
    const int cx = std::clamp(rounded(float(x) / scale), 0, map->width - 1);
    const int cy = std::clamp(rounded(float(y) / scale), 0, map->height - 1);
    return imgMedianAround(map->plane[0], map->pitch[0], map->width, map->height, cx, cy);
}

void bkvdBuildRadiusMap(const ImageDesc* map, ImageDesc* radiusMap, int32_t focus, int32_t above, int32_t below,
                        int32_t capFactor) {
    const int cap = (std::max(above, below) * capFactor) >> 4;
    // In 128ths, for values from the focus up. With above 10 and below 20 it is 256, held to 255,
    // so a distance of 10 becomes 2550 >> 7 = 19.
    const int stretch = std::max(above, 1) >= below ? 128 : std::min((below << 7) / std::max(above, 1), 255);
    uint8_t radius[256];
    for (int d = 0; d < 256; ++d)
        radius[d] = clampToByte(d >= focus ? ((d - focus) * stretch) >> 7 : std::min(cap, focus - d));
    bkvdApplyLut(map, radiusMap, radius);
}

void bkvdBuildBlurTable(uint8_t table[256], int32_t blurLevel, int32_t range, float fullBlurMargin, float sharpMargin) {
    const int full = 64 + blurLevel * 191 / 100;
    const int zero = std::min(int(float(range) * sharpMargin), 254);
    const int end = std::min(range - int(float(range) * fullBlurMargin), 256);
    for (int i = 0; i < 256; ++i)
        table[i] = i <= zero ? 0 : i < end ? uint8_t((i - zero) * full / (end - zero)) : uint8_t(full);
    // A gentle rise up to where the blur sets in.
    const int first = table[zero + 1];
    // zero is at most 254, so table[zero + 1] exists; it stays as it is and the rise meets it. If
    // that entry is 5 and zero is 25, table[25] becomes 125 / 26 = 4.
    for (int i = 0; i <= zero; ++i) table[i] = uint8_t(i * first / (zero + 1));
}

void bkvdApplyLut(const ImageDesc* src, ImageDesc* dst, const uint8_t table[256]) {
    const int width = src->width;  // the compiler can't know that no row holds the descriptor
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* from = rowOf(src, y);
        uint8_t* to = rowOf(dst, y);
        for (int x = 0; x < width; ++x) to[x] = table[from[x]];
    }
}

void bkvdBlendMapTemporal(ImageDesc* current, const ImageDesc* previous, float factor, uint8_t step) {
    // factor must lie in 0 to 1, or b wraps. At 0.25, 200 now and 100 before blend to 125, which a
    // step of 10 holds to 110.
    const uint16_t a = uint16_t(factor * 128), b = uint16_t(128 - a);
    const int width = current->width;
    for (int y = 0; y < current->height; ++y) {
        uint8_t* now = rowOf(current, y);
        const uint8_t* before = rowOf(previous, y);
        for (int x = 0; x < width; ++x)
            now[x] = towards(before[x], uint8_t(uint16_t(a * now[x] + b * before[x] + 64) >> 7), step);
    }
}

// share carries over from call to call, so it needs a start value. With step 32 a pixel takes 8
// calls from 0 to 255.
void bkvdFollowThreshold(const ImageDesc* map, uint8_t threshold, uint8_t step, ImageDesc* share) {
    const int width = map->width;
    for (int y = 0; y < map->height; ++y) {
        const uint8_t* blur = rowOf(map, y);
        uint8_t* out = rowOf(share, y);
        for (int x = 0; x < width; ++x) out[x] = towards(out[x], blur[x] > threshold ? 255 : 0, step);
    }
}

void bkvdUpsamplePlane2x(const ImageDesc* src, ImageDesc* dst) {
    for (int y = 0; y < src->height; ++y)
        imgDoubleOntoRows(rowOf(src, y), rowOf(src, std::min(y + 1, src->height - 1)), src->width, rowOf(dst, 2 * y),
                          rowOf(dst, 2 * y + 1));
}

bool bkvdHasMoved(const ImageDesc* frame, std::vector<int>* seen) {
    constexpr int kParts = 32, kSamples = 8;  // parts across the frame, samples across a part
    constexpr int kLevels = 4;                // of a part's mean; noise stays below that
    // A frame 1920 wide gives step 7 and parts of 56 pixels; what is left over at the right and
    // bottom isn't sampled.
    const int step = std::max(frame->width / (kParts * kSamples), 1), size = step * kSamples;
    std::vector<int> sums;
    for (int top = 0; top + size <= frame->height; top += size)
        for (int left = 0; left + size <= frame->width; left += size) {
            int sum = 0;
            for (int y = 0; y < size; y += step)
                for (int x = 0; x < size; x += step) sum += rowOf(frame, top + y)[left + x];
            sums.push_back(sum);
        }
    // Exposure that follows the light makes all parts brighter alike.
    const double now = std::accumulate(sums.begin(), sums.end(), 1.0);
    // Both sums start at 1, which avoids dividing by zero while seen is empty.
    const double gain = now / std::accumulate(seen->begin(), seen->end(), 1.0);
    auto alike = [gain](int a, int b) { return std::abs(a - gain * b) <= kLevels * kSamples * kSamples; };
    // A differing number of parts counts as moved, as on the first call. Without movement seen
    // stays as it is, so slow changes add up against the same old picture until they pass the
    // tolerance.
    if (std::equal(sums.begin(), sums.end(), seen->begin(), seen->end(), alike)) return false;
    *seen = std::move(sums);
    return true;
}
