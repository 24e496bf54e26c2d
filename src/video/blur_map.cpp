// Focus value, blur radius and blur of each map pixel.
#include "video/blur_map.h"

#include <algorithm>

#include "platform/numeric.h"
#include "platform/scale.h"

namespace {

const uint8_t* rowOf(const ImageDesc* image, int y) { return image->plane[0] + int64_t(y) * image->pitch[0]; }
uint8_t* rowOf(ImageDesc* image, int y) { return image->plane[0] + int64_t(y) * image->pitch[0]; }

int rounded(double value) { return saturateToInt<int>(value + 0.5); }

uint8_t towards(uint8_t from, uint8_t to, uint8_t step) {
    return to > from ? uint8_t(from + std::min(uint8_t(to - from), step))
                     : uint8_t(from - std::min(uint8_t(from - to), step));
}

}  // namespace

uint32_t bkvdSampleFocusPoint(const ImageDesc* map, int32_t x, int32_t y, float scale) {
    const int cx = std::clamp(rounded(float(x) / scale), 0, map->width - 1);
    const int cy = std::clamp(rounded(float(y) / scale), 0, map->height - 1);
    uint8_t values[25];
    int n = 0;
    for (int j = std::max(cy - 2, 0); j <= std::min(cy + 2, map->height - 1); ++j)
        for (int i = std::max(cx - 2, 0); i <= std::min(cx + 2, map->width - 1); ++i) values[n++] = rowOf(map, j)[i];
    std::sort(values, values + n);
    return n % 2 ? values[n / 2] : (values[n / 2 - 1] + values[n / 2] + 1u) >> 1;
}

uint32_t bkvdSampleFocusRect(const ImageDesc* map, int32_t frameWidth, int32_t frameHeight, const FaceRect* rect) {
    const float sx = float(frameWidth) / float(map->width), sy = float(frameHeight) / float(map->height);
    // [first, end) in the map; an empty range becomes the one pixel before it.
    struct Range {
        int first, end;
    };
    auto range = [](int from, int to, int size) {
        Range r = {std::max(from, 0), to < size ? to : size - 1};
        if (r.first == r.end) r = from < 1 ? Range{0, 1} : Range{from - 1, from};
        return r;
    };
    const Range columns = range(rounded(float(rect->left) / sx), rounded(float(rect->right) / sx), map->width);
    const Range rows = range(rounded(float(rect->top) / sy), rounded(float(rect->bottom) / sy), map->height);
    uint8_t least = 255;
    for (int y = rows.first; y < rows.end; ++y)
        for (int x = columns.first; x < columns.end; ++x) least = std::min(least, rowOf(map, y)[x]);
    return least;
}

void bkvdBuildRadiusMap(const ImageDesc* map, ImageDesc* radiusMap, int32_t focus, int32_t above, int32_t below,
                        int32_t capFactor) {
    const int cap = (std::max(above, below) * capFactor) >> 4;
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
    const uint16_t a = uint16_t(factor * 128), b = uint16_t(128 - a);
    const int width = current->width;
    for (int y = 0; y < current->height; ++y) {
        uint8_t* now = rowOf(current, y);
        const uint8_t* before = rowOf(previous, y);
        for (int x = 0; x < width; ++x)
            now[x] = towards(before[x], uint8_t(uint16_t(a * now[x] + b * before[x] + 64) >> 7), step);
    }
}

void bkvdFollowThreshold(const ImageDesc* map, uint8_t threshold, uint8_t amount, uint8_t step, ImageDesc* share) {
    const int width = map->width;
    for (int y = 0; y < map->height; ++y) {
        const uint8_t* blur = rowOf(map, y);
        uint8_t* out = rowOf(share, y);
        for (int x = 0; x < width; ++x) out[x] = towards(out[x], blur[x] > threshold ? amount : uint8_t(0), step);
    }
}

void bkvdUpsamplePlane2x(const ImageDesc* src, ImageDesc* dst) {
    for (int y = 0; y < src->height; ++y)
        imgDoubleOntoRows(rowOf(src, y), rowOf(src, std::min(y + 1, src->height - 1)), src->width, rowOf(dst, 2 * y),
                          rowOf(dst, 2 * y + 1));
}
