// Makes the blur map: a curve over the distance from the focus, smoothed where the depth map is coarse.
#include "render/blur_map.h"

#include <algorithm>
#include <cmath>

#include "platform/box_mean.h"
#include "platform/min_max.h"
#include "platform/numeric.h"
#include "platform/tones.h"
#include "render/blur_map_edges.h"
#include "render/map_kernels.h"
#include "render/renderer.h"
#include "render/window_median.h"

namespace {

// Blur by distance in depth from the focus. What lies in front of it (smaller depth codes) is squeezed into the
// range that the far side has, so that a near thing doesn't dissolve.
struct BlurCurve {
    uint8_t blur[257] = {};
    int frontRatio = 32;  // in 32nds
    int start = 0, startIndex = 0, top = 0;

    BlurCurve(int front, int far, float exponent) {
        front = std::max(front, 0);
        far = std::max(far, 0);
        if (front > far) {
            const int squeezed = (front * 11) >> 5;
            frontRatio = squeezed > far ? 11 : (far << 5) / front;
            front = std::max(squeezed, far);
        }
        const int n = std::min(std::max(front, far), 255);
        for (int i = 0; i <= n; ++i)
            blur[i] = uint8_t(std::pow(float(i) / float(n + 1), exponent) * float(n + 1) + 0.5f);
        std::fill(blur + n + 1, blur + 256, blur[n]);
        top = std::max(blur[front], blur[far]);
        startIndex = int(double(top) * 1.5 / 10.0);
        start = blur[startIndex];
    }

    // The first distance whose blur value exceeds twice startIndex; 257 when there is none.
    int firstStrong() const {
        return int(std::find_if(blur, blur + 257, [&](uint8_t v) { return v > 2 * startIndex; }) - blur);
    }
};

// The per-pixel pass, one entry for each depth code.
struct LevelTables {
    uint8_t blur[256];        // at least 1
    uint8_t complement[256];  // 127 - blur by depth alone
    uint8_t ramp[256];        // falls steeply behind the focus; tells where lights may shine
};

LevelTables bokehBlurMapLevels(const BokehRenderer& r, int focus, const BlurCurve& curve) {
    const int slope = 65536 / std::max(232 - std::max(focus, 120), 1) * 212;
    const int frontLimit = r.settings.frontCap * curve.top / 10;
    LevelTables t;
    for (int depth = 0; depth < 256; ++depth) {
        // Which of two neighbouring disparities an even surface gets is chance, and mustn't show where they lie far
        // apart: blur begins one step from the focus, and has caught up with the curve at two.
        const int distance = std::abs(depth - focus), beyond = distance - r.depthStep();
        const int m = std::min({distance, std::max(2 * beyond, 0), 127});
        const bool front = depth < focus;
        const int blur = curve.blur[front ? (m * curve.frontRatio) >> 5 : m];
        const int limited = front ? std::min((blur * r.settings.frontGain) >> 4, frontLimit) : blur;
        t.blur[depth] = uint8_t(std::max(limited, 1));
        t.complement[depth] = uint8_t(std::clamp(127 - blur, 1, 126));
        t.ramp[depth] =
            depth < focus - 10 ? 127 : uint8_t(std::max<int64_t>(0, 127 - ((int64_t(slope) * distance) >> 16)));
    }
    return t;
}

// Moves each depth towards those around it, by up to `most`, but never away from the focus: outlines would go soft.
constexpr int kDepthsAround = 24;
WorkImage evenedDepths(const cv::Mat& depth, int focus, int most, MHandle memory) {
    WorkImage out(memory, depth.rows, depth.cols, CV_8U);
    boxMean(nullptr, depth, out, kDepthsAround);
    for (int y = 0; y < depth.rows; ++y) {
        const uint8_t* d = depth.ptr(y);
        uint8_t* o = out.ptr(y);
        for (int x = 0, cols = depth.cols; x < cols; ++x) {
            const int own = d[x], limit = std::clamp(focus, own - most, own + most);
            o[x] = uint8_t(std::clamp<int>(o[x], std::min(own, limit), std::max(own, limit)));
        }
    }
    return out;
}

struct DepthSizeMaps {
    WorkImage blur, ramp, complement;
};

// What the smoothing of the blur map goes by.
struct Smoothing {
    int reach, softness;  // radii of the regions' growth and of their borders
    int strong;           // blur values above are strong
    int nearer;           // depth codes below are well in front of the focus

    Smoothing(const RenderSettings& settings, int focus, const BlurCurve& curve, int discs) {
        const bool quarter = settings.quarterSize;
        reach = quarter ? discs >> 1 : discs > 13 ? 9 : (discs >> 1) + 3;
        softness = quarter ? reach / 3 : reach < 5 ? reach - 2 : 3;
        float step = float(curve.top - curve.start) / float(discs);
        if (settings.layoutMode == 1) step *= 0.5f;
        strong = std::min(saturateToInt<int>(step * float(discs) * 0.25f + float(curve.start)),
                          saturateToInt<int>((quarter ? 2 : 3) * step + float(curve.start)));
        const int first = std::max(curve.firstStrong(), 1);
        nearer = quarter ? focus - std::min(first - 1, 3 * curve.startIndex) : focus + 1 - first;
    }
};

// Smooths the blur map and its complement where they jump between strong blurs, and leaves the borders
// of the sharp region alone. Takes the complement, and gives it back smoothed, with the blur map in `blur`.
void bokehSmoothBlurMap(const cv::Mat& depth, const cv::Mat& unsmoothed, const Smoothing& s, MHandle memory,
                        cv::Mat& complement, cv::Mat& blur) {
    WorkImage mask(memory, depth.rows, depth.cols, CV_8U), widened(memory, depth.rows, depth.cols, CV_8U);
    maxFilter(nullptr, complement, widened, Window::Square3);

    // Strongly blurred things in front of the focus, grown, with soft borders.
    bokehThresholdBelow(nullptr, depth, mask, s.nearer);
    bokehThresholdAbove(nullptr, unsmoothed, complement, s.strong);
    bokehMaskAnd(nullptr, mask, complement, mask);
    boxMean(nullptr, mask, blur, s.reach);
    bokehBinarize(nullptr, blur);
    boxMean(nullptr, blur, mask, s.softness);
    // All strongly blurred regions, shrunk, with soft borders.
    boxMean(nullptr, complement, blur, s.reach);
    bokehThresholdAbove(nullptr, blur, complement, 254);
    boxMean(nullptr, complement, blur, s.softness);
    bokehMaskMax(nullptr, mask, blur);

    boxMean(nullptr, widened, complement, s.reach);
    bokehMaskBlend(nullptr, widened, complement, complement, mask);
    boxMean(nullptr, unsmoothed, blur, s.reach);
    bokehMaskBlend(nullptr, unsmoothed, blur, blur, mask);
}

DepthSizeMaps depthSizeMaps(const BokehRenderer& r, int focus, const BlurCurve& curve, int32_t discs) {
    const cv::Mat& depth = r.depthMap;
    const MHandle memory = *r.memory;
    auto image = [&](int rows) { return WorkImage(memory, rows, depth.cols, CV_8U); };
    DepthSizeMaps maps = {image(depth.rows), image(depth.rows), image(depth.rows)};

    const LevelTables tables = bokehBlurMapLevels(r, focus, curve);
    const Smoothing smoothing(r.settings, focus, curve, discs);
    const int rampRadius = int(std::min<int64_t>(int64_t(discs) * depth.cols / r.workY.cols, depth.cols));
    // Where the map has few disparities, a wall that runs away would be blurred in steps.
    const int halfStep = r.depthStep() / 2;
    const bool hasSteps = halfStep > 1;
    const int margin = std::max(rampRadius, smoothing.reach + smoothing.softness + reachOf(Window::Square3)) +
                       (hasSteps ? kDepthsAround : 0);
    forOverlappingBands(r.pool, depth.rows, margin, [&](const cv::Range& wide, const cv::Range& own) {
        WorkImage unsmoothed = image(wide.size()), ramp = image(wide.size()), complement = image(wide.size()),
                  blur = image(wide.size());
        cv::Mat band = depth.rowRange(wide);
        WorkImage evened;
        if (hasSteps) band = evened = evenedDepths(band, focus, halfStep, memory);
        for (int y = 0; y < band.rows; ++y) {
            const uint8_t* d = band.ptr(y);
            uint8_t *blurs = unsmoothed.ptr(y), *complements = complement.ptr(y), *ramps = ramp.ptr(y);
            for (int x = 0, cols = band.cols; x < cols; ++x) {
                blurs[x] = tables.blur[d[x]];
                complements[x] = tables.complement[d[x]];
                ramps[x] = tables.ramp[d[x]];
            }
        }
        boxMean(nullptr, ramp, blur, rampRadius);
        keepOwnRows(blur, wide, own, maps.ramp);
        bokehSmoothBlurMap(band, unsmoothed, smoothing, memory, complement, blur);
        keepOwnRows(complement, wide, own, maps.complement);
        keepOwnRows(blur, wide, own, maps.blur);
    });
    return maps;
}

}  // namespace

BlurMap bokehBuildBlurMap(const BokehRenderer& r, int focus, int32_t discs) {
    uint32_t low, high;
    imgHistPercentileRange(&r.depthMap, &low, &high, 20);
    const BlurCurve curve(focus - int(low), int(high) - focus, r.look.blurExponent);
    const DepthSizeMaps maps = depthSizeMaps(r, focus, curve, discs);

    BlurMap map;
    map.blur = WorkImage(nullptr, r.workY.rows, r.workY.cols, CV_8U);
    map.range = {curve.start, curve.top, discs};
    map.ramp = r.workingMap();
    map.complement = r.workingMap();
    fitMap(r.pool, maps.ramp, map.ramp);
    fitMap(r.pool, maps.complement, map.complement);
    WorkImage blur = r.workingMap();
    fitMap(r.pool, maps.blur, blur);
    if (maps.blur.size() == blur.size()) {
        bokehBlurMapMedian<3>(r.pool, blur, map.blur, r.edgeMap);
    } else if (r.settings.layoutMode != 1 && 2 * blur.cols == r.src.width) {
        const WorkImage ring = bokehRefineBlurMapEdges(r, maps.blur, map.range, &blur);
        bokehBlurMapMedian<4>(r.pool, blur, map.blur, ring);
    } else {
        bokehBlurMapMedian<4>(r.pool, blur, map.blur, r.edgeMap);
    }
    return map;
}
