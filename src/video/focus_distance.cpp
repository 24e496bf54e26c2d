// The focus distance's calibration, where it is measured, and its history.
#include "video/focus_distance.h"

#include <algorithm>
#include <cmath>

#include "platform/image_desc.h"
#include "platform/numeric.h"
#include "platform/status.h"
#include "video/census_match.h"
#include "video/optional/frame_colours.h"

namespace {

// Estimates the subject's distance from the shift between two views. Creation stores the
// calibration, the camera sizes move its principal points, and each prepared frame pair scales it
// to the frame's size. The measurement looks for strong edges around the focus point, matches
// there or at the point itself, and divides a depth scale by the shift. The context holds all
// state between calls, including a history whose entries are averaged by confidence.
constexpr float kSmallestFocal = 0.001f;
constexpr int kSegment = 16;  // pixels of an edge search's step
constexpr int kMaxSteps = 15;
constexpr int kEdgeContrast = 25;  // gray levels
constexpr int kWidelyApart = 100;  // pixels, in both directions

struct EdgePoint {
    DistPoint at;
    float weight;  // contrast, less with the way to it
};

int levelAt(const ImageDesc& frame, int x, int y) {
    return isRgb24(frame.format) ? rgbLevelAt(frame, x, y) : frame.plane[0][int64_t(y) * frame.pitch[0] + x];
}

// Walks from the focus point until the gray value changes strongly. False when the border comes first.
bool findEdge(const ImageDesc& frame, DistPoint from, DistPoint direction, bool backwards, EdgePoint* edge) {
    // A segment reads 16 pixels beyond its start, so a start at size - 17 is the last one allowed
    // going up. A direction of 0 needs no room.
    auto inside = [](int position, int step, int size) {
        return step == 0 || (step > 0 ? position < size - kSegment : position > kSegment);
    };
    // The walk ends after 15 segments, 240 pixels from the point along each axis it moves on.
    for (int k = 1; k <= kMaxSteps; ++k) {
        const DistPoint start = {from.x + kSegment * (k - 1) * direction.x, from.y + kSegment * (k - 1) * direction.y};
        if (!inside(start.x, direction.x, frame.width) || !inside(start.y, direction.y, frame.height)) return false;
        auto level = [&](int i) { return levelAt(frame, start.x + i * direction.x, start.y + i * direction.y); };
        const int reference = level(backwards ? kSegment : 0);
        int most = 0, where = 0;
        for (int i = 1; i <= kSegment; ++i) {
            const int difference = std::abs(reference - level(backwards ? kSegment - i : i));
            if (difference > most) most = difference, where = i;
        }
        // Too weak a change leads on to the next segment. The root lets distance count less than
        // contrast: 60 in the fourth segment weighs 30, as much as 30 in the first.
        if (most <= kEdgeContrast) continue;
        *edge = {{start.x + where * direction.x, start.y + where * direction.y}, float(most) / std::sqrt(float(k))};
        return true;
    }
    return false;
}

// The two strongest edges around the point, the stronger one first.
bool edgePoints(const ImageDesc& frame, DistPoint point, EdgePoint (&best)[2]) {
    struct Direction {
        DistPoint step;
        bool backwards;  // compares with the far end of each segment
    };
    // The reference is the end of a segment that comes first in reading order: the upper one, or
    // the left one within a row. Upward and leftward walks therefore compare backwards.
    constexpr Direction kDirections[] = {{{1, -1}, true},  {{1, 0}, false}, {{1, 1}, false},  {{0, 1}, false},
                                         {{-1, 1}, false}, {{-1, 0}, true}, {{-1, -1}, true}, {{0, -1}, true}};
    int found = 0;
    // Any edge found has a weight above 0, so two finds replace both of these placeholders.
    best[0] = best[1] = {point, 0};
    for (const Direction& d : kDirections) {
        EdgePoint edge;
        if (!findEdge(frame, point, d.step, d.backwards, &edge)) continue;
        ++found;
        if (edge.weight > best[0].weight) {
            // The former best moves down before it is overwritten.
            best[1] = best[0];
            best[0] = edge;
        } else if (edge.weight > best[1].weight) {
            best[1] = edge;
        }
    }
    return found >= 2;
}

// The vectors begin zeroed, so codes on the rim, which the census doesn't write, remain 0.
DistPatch makePatch(int width, int height) {
    const size_t size = size_t(width) * height;
    return {width, height, std::vector<uint8_t>(size), std::vector<uint32_t>(size)};
}

}  // namespace

uint32_t bkvdDistCreate(std::unique_ptr<FocusDistContext>* out, const float* values) {
    if (!out || !values) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        auto context = std::make_unique<FocusDistContext>();
        // Some data begins one value late.
        const int skip = std::abs(values[0] - values[1]) / values[1] > 0.2 ? 1 : 0;
        float* v = context->calibration;
        // When a value is skipped only 31 are copied, and the last one keeps its 0. The caller
        // must supply 32 either way.
        std::copy(values + skip, values + 32, v);
        std::copy_n(v, 32, context->working);
        // The calibration holds sizes times 100: 400000 stands for 4000 pixels.
        auto size = [v](int packed) { return saturateToInt<int32_t>(v[packed] / 100); };
        context->calibratedSize = {size(8), size(9), size(18), size(19)};
        // Needs calibratedSize to be set. With equal sizes the principal points stay the
        // calibrated ones until the caller gives others.
        bkvdDistSetCameraInfo(context.get(), context->calibratedSize);
        constexpr int kBlock = FocusDistContext::kBlock;
        for (int i = 0; i < FocusDistContext::kMaxLevels; ++i) {
            context->templates[i] = makePatch(kBlock, kBlock);
            // Room for 16 << i shifts beyond the block. The coarsest strip is 36 wide, which fits
            // exactly the 17 shifts tried there.
            context->strips[i] = makePatch((16 << i) + kBlock, kBlock);
        }
        *out = std::move(context);
        return QVX_OK;
    });
}

void bkvdDistSetCameraInfo(FocusDistContext* context, const CameraImageInfo& sizes) {
    const CameraImageInfo& whole = context->calibratedSize;
    const float* v = context->calibration;
    // Takes the given image as a crop from the middle of the calibrated one: from 4000 to 3000
    // wide, a centre of 2000 moves to 1500.
    auto shifted = [](float centre, int64_t calibrated, int64_t given) { return centre - (calibrated - given) / 2; };
    context->cameraSize = sizes;
    context->principal[0] = shifted(v[2], whole.mainWidth, sizes.mainWidth);
    context->principal[1] = shifted(v[3], whole.mainHeight, sizes.mainHeight);
    context->principal[2] = shifted(v[12], whole.auxWidth, sizes.auxWidth);
    context->principal[3] = shifted(v[13], whole.auxHeight, sizes.auxHeight);
}

uint32_t bkvdDistPrepareFrame(FocusDistContext* context, const ImageDesc* main, const ImageDesc* aux) {
    if (!context) return QVX_BAD_ARGUMENT;
    // Cleared before the checks, so that a rejected pair leaves no older one behind and
    // bkvdDistMean answers -3. The history stays.
    context->latestConfidence = 0;
    context->main = context->aux = {};
    auto usable = [](const ImageDesc* i) {
        return i && (isSemiPlanar420(i->format) || i->format == PIXFMT_GRAY || isRgb24(i->format)) && hasPlanes(*i);
    };
    const CameraImageInfo& camera = context->cameraSize;
    // Written as a negation so that a focal length that is not a number fails too.
    if (!(context->working[0] >= kSmallestFocal) || !usable(main) || !usable(aux) ||
        (isRgb24(main->format) && isRgb24(aux->format)) || main->width != aux->width || main->height != aux->height ||
        main->pitch[0] != aux->pitch[0] ||
        std::min({camera.mainWidth, camera.mainHeight, camera.auxWidth, camera.auxHeight}) < 1)
        return QVX_BAD_ARGUMENT;

    // The larger factor counts when the shapes differ: a 1920 x 1080 frame of a 4000 x 3000 camera
    // gives 0.48, not 0.36.
    auto scale = [main](int width, int height) {
        return std::max(float(main->width) / float(width), float(main->height) / float(height));
    };
    const float scales[2] = {scale(camera.mainWidth, camera.mainHeight), scale(camera.auxWidth, camera.auxHeight)};
    for (int i : {0, 1}) {
        // Scaling starts from the untouched calibration each time; starting from working would
        // multiply the factors frame after frame.
        const float* v = context->calibration + 10 * i;
        float* w = context->working + 10 * i;
        w[0] = v[0] * scales[i];
        w[1] = v[1] * scales[i];
        w[2] = context->principal[2 * i] * scales[i];
        w[3] = context->principal[2 * i + 1] * scales[i];
    }
    // Half the range is enough for small frames, and for all that follow.
    if (std::min(scales[0], scales[1]) < 0.5f) context->levels = 4;
    context->main = *main;
    context->aux = *aux;
    return QVX_OK;
}

float bkvdDistMeasureAtEdges(FocusDistContext* context, DistPoint point) {
    EdgePoint edge[2];
    if (!edgePoints(context->main, point, edge)) return -1;
    const int apartX = std::abs(edge[0].at.x - edge[1].at.x), apartY = std::abs(edge[0].at.y - edge[1].at.y);
    float disparity;
    // The edges must lie over 100 pixels apart both across and down. If they are 300 apart across
    // but only 40 down, the point itself is measured once instead.
    if (std::min(apartX, apartY) <= kWidelyApart) {
        disparity = bkvdDistCensusMatch(context, point, &context->latestConfidence);
    } else {
        float d[2], confidence[2];
        for (int i : {0, 1}) d[i] = bkvdDistCensusMatch(context, edge[i].at, &confidence[i]);
        // Shifts of 10 and 7 differ by 0.3 of the larger and are rejected. Two shifts of 0 give no
        // number here, pass, and end as a distance that isn't finite.
        if (std::abs(d[0] - d[1]) / std::max(d[0], d[1]) > 0.2f) return -1;
        const float a = edge[0].weight, b = edge[1].weight;
        // The stronger edge counts more: 10 at weight 30 and 9 at weight 10 give 9.75.
        disparity = (d[0] * a + d[1] * b) / (a + b);
        context->latestConfidence = (a * confidence[0] + b * confidence[1]) / (a + b);
    }
    return context->depthScale / disparity;
}

float bkvdDistMean(FocusDistContext* context, DistPoint point) {
    if (!context) return -5;
    const float fx = context->working[0], fy = context->working[1];
    // Focal lengths of 1000 and 1200 pass with 200 / 2200 = 0.09, 1000 and 1300 don't. This and
    // the other early returns leave the history untouched.
    if (!(fx >= kSmallestFocal) || !(std::abs(fx - fy) / (fx + fy) <= 0.1f)) return -2;
    if (!context->main.plane[0] || !context->aux.plane[0]) return -3;
    if (point.x < 0 || point.y < 0 || point.x >= context->main.width || point.y >= context->main.height) return -4;

    float distance = bkvdDistMeasureAtEdges(context, point);
    // One infinite or undefined entry would spoil the sum for as long as it stays in the history.
    // With confidence 0 the replacement has no weight.
    if (!std::isfinite(distance)) {
        distance = -1;
        context->latestConfidence = 0;
    }
    // A full history drops its oldest entry. Both lists move together, since an index must name
    // the same frame in each.
    if (context->historyCount == FocusDistContext::kHistory) {
        for (float* list : {context->distances, context->confidences})
            std::copy(list + 1, list + FocusDistContext::kHistory, list);
        --context->historyCount;
    }
    context->distances[context->historyCount] = distance;
    // The count goes up only here, after both lists have been filled at the same index.
    context->confidences[context->historyCount++] = context->latestConfidence;
    float sum = 0, weights = 0;
    for (int i = 0; i < context->historyCount; ++i) {
        sum += context->distances[i] * context->confidences[i];
        weights += context->confidences[i];
    }
    // Frames without a result still take a place, so the last good distance lives on until 30
    // newer entries have pushed it out; then the weights are 0 and -1 is returned. Example: 100 at
    // confidence 1 and 120 at confidence 3 average to 115.
    return weights > 0 ? sum / weights : -1;
}
