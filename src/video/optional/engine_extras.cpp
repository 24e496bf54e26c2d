#include "video/optional/engine_extras.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric.h"

namespace {

bool within(float value, float low, float high) { return value >= low && value <= high; }

}  // namespace

uint32_t bkvdSetGamma(VideoEngine* engine, float exponent) {
    if (!engine || !within(exponent, 0.1f, 2.5f)) return QVX_BAD_ARGUMENT;
    for (int i = 0; i < 256; ++i)
        engine->blurSettings.gammaTable[i] = clampToByte(int(256 * std::pow(float(i) / 256, exponent) + 0.5f));
    return QVX_OK;
}

uint32_t bkvdSetFocusMargins(VideoEngine* engine, float fullBlurMargin, float sharpMargin) {
    if (!engine || !within(fullBlurMargin, 0, 0.5f) || !within(sharpMargin, 0, 0.5f)) return QVX_BAD_ARGUMENT;
    engine->blurSettings.fullBlurMargin = fullBlurMargin;
    engine->blurSettings.sharpMargin = sharpMargin;
    return QVX_OK;
}

uint32_t bkvdSetBlendFactor(VideoEngine* engine, float factor) {
    if (!engine || !(factor > 0 && factor <= 1)) return QVX_BAD_ARGUMENT;
    engine->blurSettings.blendFactor = factor;
    return QVX_OK;
}

uint32_t bkvdSetSmoothPasses(VideoEngine* engine, int32_t radius) {
    if (!engine || radius < 1 || radius > 5) return QVX_BAD_ARGUMENT;
    engine->blurSettings.smoothRadius = radius;
    return QVX_OK;
}

uint32_t bkvdSampleFocusRect(const ImageDesc* map, int32_t frameWidth, int32_t frameHeight, const FaceRect* rect) {
    // [first, end) in the map; an empty range becomes the one pixel before it.
    struct Range {
        int first, end;
    };
    auto range = [](int32_t from, int32_t to, int frameSize, int size) {
        const float scale = float(frameSize) / float(size);
        auto inMap = [scale](int32_t at) { return saturateToInt<int>(double(float(at) / scale) + 0.5); };
        const int first = inMap(from), end = inMap(to);
        const Range r = {std::max(first, 0), end < size ? end : size - 1};
        return r.first != r.end ? r : first < 1 ? Range{0, 1} : Range{first - 1, first};
    };
    const Range columns = range(rect->left, rect->right, frameWidth, map->width);
    const Range rows = range(rect->top, rect->bottom, frameHeight, map->height);
    uint8_t least = 255;
    for (int y = rows.first; y < rows.end; ++y) {
        const uint8_t* row = map->plane[0] + int64_t(y) * map->pitch[0];
        for (int x = columns.first; x < columns.end; ++x) least = std::min(least, row[x]);
    }
    return least;
}

void bkvdVersionRecord(VersionRecord* out) {
    if (out)
        // clang-format off
        *out = {1, 3, 125233004, 181, "Quorvex_Video_Velantra_1.3.125233004.181", "06/17/2019",
                "Quorvex Velantra: depth and background blur for photographs from two cameras"};
    // clang-format on
}
