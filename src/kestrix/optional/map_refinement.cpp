/*
 * Cleans byte maps with the help of a colour image and decides from a map how a point compares
 * with its highest values. Both refinements mark doubtful pixels, let the segment step work with a
 * confidence for each pixel, then smooth the result; both also turn the values around. The two
 * point tests and the face refinement share one histogram search for a level that enough pixels
 * reach. The first three bytes of a map aren't depth but the state of kxFocusBehindHysteresis,
 * which kxRefineWithFaces carries over from the previous map, so frames must be chained in order.
 */
#include "kestrix/optional/map_refinement.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "kestrix/depth_map_estimator/median.h"
#include "kestrix/depth_map_estimator/temporal_blend.h"
#include "kestrix/optional/grid_solver.h"
#include "kestrix/optional/map_operations.h"
#include "kestrix/optional/map_statistics.h"
#include "kestrix/optional/resample.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr float kTrusted = 0.999f, kDoubted = 0.001f;

// The largest value that more than `count` pixels reach, down to 1; `none` when there is no such value.
int foregroundLevel(const uint8_t* map, int64_t size, int64_t count, int none) {
    // Counting starts at 255, and value 0 is left out. With a count of 200, 150 pixels at 255
    // aren't enough, but 100 more at 240 make 250, and the answer is 240.
    int64_t histogram[256] = {}, reached = 0;
    for (int64_t i = 0; i < size; ++i) ++histogram[map[i]];
    for (int k = 255; k > 0; --k)
        if ((reached += histogram[k]) > count) return k;
    return none;
}

struct Range {
    int low, high;  // high excluded
};

// What of the values below T is more than a few strays.
Range usualValues(const int32_t (&histogram)[256], int mean, int T) {
    // These limits stay when a search finds nothing, and keep low below T and high at most T.
    Range range = {mean, T};
    for (int b = 0, count = 0; b < mean; ++b) {
        // One well-filled value ends the search with a margin of one below it: 501 pixels at 40
        // give a low of 39. Otherwise small counts add up until they pass 600, and the value where
        // that happens is the first one kept.
        if (b >= 1 && histogram[b] > 500) {
            range.low = b - 1;
            break;
        }
        if ((count += histogram[b]) > 600) {
            range.low = b;
            break;
        }
    }
    // The same from above with smaller counts. Nothing was counted at T itself, and it is barred
    // from the first test because k + 1 would pass T. When the sum decides, k itself is excluded.
    for (int k = T, count = 0; k >= mean; --k) {
        if (k < T && histogram[k] > 120) {
            range.high = k + 1;
            break;
        }
        if ((count += histogram[k]) > 160) {
            range.high = k;
            break;
        }
    }
    return range;
}

struct Direction {
    float dx, dy;
};
// Indexed by face code. Codes 1 to 12 are vectors of about length 1, in steps of 30 degrees around
// the circle; entry 0 is no direction.
constexpr Direction kxFaceDirectionTable[13] = {
    {0, 0},         {0, -1},        {-1, 0},       {1, 0},        {0, 1},         {-0.5f, -.867f}, {-.867f, -0.5f},
    {-.867f, 0.5f}, {-0.5f, .867f}, {0.5f, .867f}, {.867f, 0.5f}, {.867f, -0.5f}, {0.5f, -.867f}};

bool isDirection(int code) { return code >= 1 && code <= 12; }

// A face without a direction takes that of the nearest one before it, or else of the last one that has any.
Direction directionOf(const KxFaceList& faces, int face) {
    // With codes 0, 3, 0, 5, face 2 takes code 3 from before it, while face 0 has nothing before
    // it and takes 5, the last one, not the nearer 3.
    for (int i = face; i >= 0; --i)
        if (isDirection(faces.faceValues[i])) return kxFaceDirectionTable[faces.faceValues[i]];
    for (int i = faces.faceCount - 1; i > face; --i)
        if (isDirection(faces.faceValues[i])) return kxFaceDirectionTable[faces.faceValues[i]];
    return {0, 0};
}

// One depth for the face and what is around it: the mean over the face and a line away from it.
void levelFace(uint8_t* map, int width, int height, const FaceRect& face, int code, Direction d) {
    auto inside = [&](int64_t x, int64_t y) { return x >= 0 && y >= 0 && x < width && y < height; };
    // The codes whose direction is closer to vertical than to horizontal; for these the height of
    // the face sets the scale, otherwise the width. This is the face's own code, so a face with a
    // borrowed direction is measured by its width.
    const bool upright = code == 1 || code == 4 || code == 5 || code == 8 || code == 9 || code == 12;
    const int64_t size = upright ? int64_t(face.bottom) - face.top : int64_t(face.right) - face.left;
    // A side of 80 gives a quarter of 20 and a radius of 38. The cap by the map's size bounds the
    // loop along the line, however large the rectangle is.
    const int64_t quarter = std::min<int64_t>(std::abs(size) >> 2, width + height), twice = 2 * quarter;
    const int64_t radius = twice < 3 ? twice : twice - 2;
    int64_t sum = 0, count = 0;
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, height); ++y)
        for (int x = std::max(face.left, 0); x < std::min(face.right, width); ++x, ++count)
            sum += map[ptrdiff_t(y) * width + x];
    const int64_t centreX = (int64_t(face.left) + face.right) >> 1, centreY = (int64_t(face.top) + face.bottom) >> 1;
    int64_t x = centreX, y = centreY;
    // Walks against the direction in growing steps: the distances from the centre are about 0, 0,
    // 1, 3, 6, 10. Without a direction each sample is the centre again, which gives it more weight
    // in the mean. Samples outside the map are skipped.
    for (int64_t k = 0; k < quarter + 10; ++k) {
        if (inside(x, y)) {
            sum += map[y * width + x];
            ++count;
        }
        x = saturateToInt<int32_t>(float(x) - float(k) * d.dx);
        y = saturateToInt<int32_t>(float(y) - float(k) * d.dy);
    }
    // A face and line wholly outside the map leave no samples; the mean is then 0 instead of a
    // division by zero.
    const auto mean = uint8_t(count ? sum / count : 0);
    auto fillDisc = [&](int64_t cx, int64_t cy) {
        for (int64_t v = std::max<int64_t>(cy - radius, 0); v < std::min<int64_t>(cy + radius, height); ++v)
            for (int64_t u = std::max<int64_t>(cx - radius, 0); u < std::min<int64_t>(cx + radius, width); ++u)
                if ((u - cx) * (u - cx) + (v - cy) * (v - cy) <= radius * radius) map[v * width + u] = mean;
    };
    fillDisc(centreX, centreY);
    // The second disc lies 8 pixels along the direction, on the side opposite to the sampled line.
    fillDisc(saturateToInt<int32_t>(float(centreX) + 8 * d.dx), saturateToInt<int32_t>(float(centreY) + 8 * d.dy));
}

}  // namespace

// Works on every second pixel in each direction, and writes to map only in the last step. Width
// and height must be at least 2, or the scale factors divide by 0.
uint32_t kxRefineHalfSize(uint8_t* map, int32_t width, int32_t height, const ImageDesc* guide) {
    const int halfWidth = width / 2, halfHeight = height / 2;
    const size_t size = size_t(halfWidth) * halfHeight;
    return guarded([&] {
        std::vector<uint8_t> colour(size * 3), half(size);
        std::vector<float> confidence(size);
        const ImageDesc small = {PIXFMT_BGR24, halfWidth, halfHeight, {colour.data()}, {3 * halfWidth}};
        kxResizeImage(guide, &small, float(guide->width) / float(halfWidth), float(guide->height) / float(halfHeight));
        const auto [shorter, longer] = std::minmax(guide->width, guide->height);
        // The limit for usable values depends on the shape of the guide: 16:9 has a ratio of 1.78
        // and gets 160, 4:3 has 1.33 and gets 200.
        const int invalid = float(longer) / float(shorter) > 1.5f ? 160 : 200;
        for (int y = 0, i = 0; y < halfHeight; ++y)
            for (int x = 0; x < halfWidth; ++x, ++i) {
                const int v = map[ptrdiff_t(2 * y) * width + 2 * x];
                confidence[i] = v < invalid ? kTrusted : kDoubted;
                // Valid values are turned around, 100 becoming 155. The others start from 205 with
                // low confidence.
                half[i] = uint8_t(v < invalid ? 255 - v : 205);
            }
        kxSegmentRefine(nullptr, colour.data(), half.data(), confidence.data(), halfWidth, halfHeight, nullptr);
        kxMedianFilterInPlace(nullptr, half.data(), 3, halfWidth, halfHeight);
        kxDomainTransformFilter(nullptr, half.data(), halfWidth, halfHeight, 1, nullptr, 60, 5);
        kxEnlargeBlocks(half.data(), halfWidth, halfHeight, 2, 2, map, width, height);
        return QVX_OK;
    });
}

int32_t kxRefineWithFaces(MHandle memory, const void*, const uint8_t* previous, const ImageDesc* guide, uint8_t* map,
                          int32_t threshold, const KxFaceList* faces) {
    if (!guide || !map || guide->width < 1 || guide->height < 1) return 1;
    const int width = guide->width, height = guide->height, T = std::clamp(threshold, 0, 255);
    const size_t size = size_t(width) * height;
    // Saved first, because the pixels under these bytes take part in the refinement like the rest.
    // Without a previous map the first byte is 255, which isn't the marker of
    // kxFocusBehindHysteresis, so that one starts afresh.
    const uint8_t state[3] = {uint8_t(previous ? previous[0] : 255), uint8_t(previous ? previous[1] : 0),
                              uint8_t(previous ? previous[2] : 0)};
    const uint32_t status = guarded([&]() -> uint32_t {
        std::vector<float> confidence(size);
        std::vector<uint8_t> mask(size), distance(size);

        // 255 stands for a hole and doesn't count as the largest value.
        int most = 0;
        for (size_t i = 0; i < size; ++i)
            if (map[i] < 255) most = std::max<int>(most, map[i]);
        // Aims at 160 for the largest value, within limits: 100 is stretched by 1.6 to 160, 50 by
        // 1.8 to 90 only, and 200 still by 1.2 to 240.
        const float stretch = most ? std::clamp(160.f / float(most), 1.2f, 1.8f) : 1.8f;
        int32_t histogram[256] = {};
        int64_t count = 0, sum = 0;
        for (size_t i = 0; i < size; ++i) {
            if (map[i] < 255) map[i] = clampToByte(int(stretch * float(map[i])));
            if (map[i] >= T) continue;
            ++histogram[map[i]];
            ++count;
            sum += map[i];
        }
        // Without any value below T there is no mean to work from. The map becomes T throughout
        // and the call answers 1, though the state bytes are still put back.
        if (count == 0) {
            std::memset(map, T, size);
            return QVX_FAILED;
        }
        const int mean = int(sum / count);
        const Range usual = usualValues(histogram, mean, T);
        // Strays become holes. As high is at most T, each pixel left below 255 is also below T,
        // which the later tests against T rely on.
        for (size_t i = 0; i < size; ++i)
            if (map[i] < usual.low || map[i] >= usual.high) map[i] = 255;
        constexpr int kCorner = 15;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                uint8_t& v = map[ptrdiff_t(y) * width + x];
                if ((x < kCorner || x >= width - kCorner) && (y < kCorner || y >= height - kCorner)) v = 255;
                // Comes after the corners so that the outermost pixels win there too. Each row and
                // column then starts and ends with a valid value, and no run of holes reaches the
                // edge.
                if (x == 0 || y == 0 || x == width - 1 || y == height - 1) v = uint8_t(usual.low);
            }

        for (size_t i = 0; i < size; ++i) {
            confidence[i] = map[i] < T ? kTrusted : kDoubted;
            mask[i] = map[i] < T ? 0 : 255;
        }
        kxFillInvalidRuns(map, mask.data(), distance.data(), guide, width, height, T);
        // Holes that the filling left open take the mean, but with low confidence.
        for (size_t i = 0; i < size; ++i)
            if (map[i] >= T) {
                map[i] = uint8_t(mean);
                confidence[i] = kDoubted;
            }
        kxSegmentRefine(memory, guide->plane[0], map, confidence.data(), width, height, nullptr);
        kxMinFilter(memory, map, 3, width, height);
        kxDomainTransformFilter(memory, map, width, height, 2, nullptr, 30, 5);

        // The level that more than 1/32 of the pixels reach becomes the zero point of the turned
        // map. At a level of 150, 150 and 160 both become 0 and 100 becomes 50; with a previous
        // value of 60 the blend gives 0.4 * 50 + 0.6 * 60 = 56.
        const int nearest = foregroundLevel(map, int64_t(size), int64_t(size / 32), 0);
        for (size_t i = 0; i < size; ++i) {
            map[i] = uint8_t(std::max(nearest - map[i], 0));
            if (previous) map[i] = uint8_t(0.4f * float(map[i]) + 0.6f * float(previous[i]));
        }
        // Follows the blending, so that the flat discs aren't mixed with the previous map. Faces
        // are handled in order, and a later one averages over discs already drawn.
        for (int f = 0; faces && f < std::min(faces->faceCount, kKxMaxFaces); ++f)
            levelFace(map, width, height, faces->faces[f], faces->faceValues[f], directionOf(*faces, f));
        return QVX_OK;
    });
    // Must be the last write to the map, and runs after a failure as well, so that the state
    // survives a bad frame.
    std::memcpy(map, state, sizeof state);
    return status == QVX_OK ? 0 : 1;
}

uint32_t kxFocusBehindHysteresis(uint8_t* map, int32_t width, int32_t height, int32_t x, int32_t y) {
    constexpr uint8_t kStateSet = 161, kPatience = 10;
    if (!map || x < 0 || y < 0 || x >= width || y >= height || int64_t(width) * height < 3) return 0;
    // A small cross, to keep a single odd pixel from deciding. Points off the map are skipped; the
    // centre was checked above, so count is at least 1.
    const struct { int x, y; } points[] = {{x, y}, {x + 2, y}, {x - 2, y}, {x, y - 2}, {x, y + 2}};
    int sum = 0, count = 0;
    for (const auto& p : points)
        if (p.x >= 0 && p.y >= 0 && p.x < width && p.y < height) {
            sum += map[ptrdiff_t(p.y) * width + p.x];
            ++count;
        }
    const int64_t size = int64_t(width) * height;
    // Behind means more than 1 below the level that over 2 % of the pixels reach: at a level of
    // 120, a mean of 118 counts and 119 doesn't. If no value is reached by that many, 255 is the
    // level.
    const uint8_t isBehind = foregroundLevel(map, size, size / 50, 255) - sum / count > 1;
    uint8_t &set = map[0], &flag = map[1], &disagreed = map[2];
    // The order of the tests matters: the counter rises only when a state exists and the new
    // answer differs from it. The flag changes at the tenth disagreement in a row, and an agreeing
    // call sets the count back to 0.
    if (set != kStateSet || isBehind == flag || ++disagreed >= kPatience) {
        set = kStateSet;
        flag = isBehind;
        disagreed = 0;
    }
    return flag;
}

bool kxPointNearForeground(const KxDepthContext* ctx, int32_t x, int32_t y) {
    const int range = ctx->disparityMax - ctx->disparityMin;
    if (range < 0) return false;
    // The number of map values for one disparity: a range of 63 gives 4. More than 256 disparities
    // leave less than one value each, and the answer is then simply true.
    const int step = 256 / (range + 1);
    if (step == 0) return true;
    const uint8_t* map = ctx->disparityImage.plane[0];
    const int64_t size = int64_t(ctx->workWidth) * ctx->workHeight;
    if (size < 1) return false;
    // x and y are in pixels of the main image, which must not be smaller than the map, or the
    // factor becomes 0. With longer sides of 4000 and 500 the factor is 8, and x = 100 falls on
    // column 12.
    const int factor = std::max(ctx->mainWidth, ctx->mainHeight) / std::max(ctx->workWidth, ctx->workHeight);
    const int64_t at = x / factor + int64_t(y / factor) * ctx->workWidth;
    const int value = map[std::clamp<int64_t>(at, 0, size - 1)];
    // Compares in whole disparities. At a step of 4 and a level of 200, a value of 193 is 50 - 48
    // = 2 below and near, while 188 is 3 below and not. Values above the level count as near too.
    return foregroundLevel(map, size, size / 10, 255) / step - value / step < 3;
}

int32_t kxCheckImagePair(MHandle memory, const ImageDesc* a, ImageDesc* b, int32_t mode) {
    if (mode != 0) return QVX_UNSUPPORTED;
    if (a->width != b->width || a->height != b->height) return QVX_BAD_ARGUMENT;
    // Only tries whether four bytes a pixel can be had; the block is given back at once, and
    // neither image is changed.
    void* block = MMemAlloc(memory, size_t(a->width) * a->height * 4);
    if (!block) return -1;
    MMemFree(memory, block);
    return QVX_OK;
}

int32_t kxTemporalBlendStatus(uint8_t* map, const uint8_t* colour, const uint8_t* previousMap,
                              const uint8_t* previousColour, int32_t gridWidth, int32_t gridHeight, float shiftX,
                              float shiftY, float newMapShare) {
    // The blend reports nothing that is looked at here, so the 0 says only that the call returned.
    kxTemporalBlend(map, colour, previousMap, previousColour, gridWidth, gridHeight, shiftX, shiftY, newMapShare);
    return 0;
}
