// The default chain's steps in another order, with the lights drawn in between.
#include "render/optional/type12_chains.h"

#include <algorithm>
#include <cmath>

#include "platform/box_mean.h"
#include "platform/numeric.h"
#include "render/default_chain.h"
#include "render/optional/light_discs.h"
#include "render/optional/light_weights.h"
#include "render/optional/spots.h"

namespace {

int odd(int n) { return n | 1; }

struct LightPlan {
    BlurPlan blur;
    WorkImage strengths;  // above 1 on lights: how strongly their discs show
};

LightPlan weighPixels(const BokehRenderer& r, const RenderDiscs& discs, int focus, bool blendMask) {
    BlurMap map = bokehBuildBlurMap(r, focus, int32_t(discs.luma.size()));
    const WorkImage highlights = findHighlights(r);
    // map.blur is moved away here, but map.ramp and map.complement stay behind for the weight
    // functions below. The blend mask starts empty and is made only on request.
    LightPlan plan = {{std::move(map.blur), map.range, r.workingMap(CV_16S), WorkImage()}, r.workingMap()};
    WorkImage overflow = r.workingMap();
    if (r.settings.morphSwitch) {
        bokehHighlightWeightMap(r.pool, map.ramp, highlights, map.complement, plan.blur.weights, plan.strengths);
        // Nothing else fills overflow in this branch, yet boxMean may read it below, so it has to
        // be cleared.
        overflow.setTo(0);
    } else {
        WorkImage spots = r.workingMap();
        bokehMorphType12(r.pool, highlights, spots, r.settings.morphTuning.spotSize);
        bokehHighlightWeightMapMasked(r.pool, map.ramp, highlights, map.complement, plan.blur.weights, plan.strengths,
                                      spots, overflow, discs.luma.back().area);
    }
    if (blendMask) {
        plan.blur.blendMask = r.workingMap();
        boxMean(r.pool, overflow, plan.blur.blendMask, discs.lumaDiameter / 2);
    }
    return plan;
}

// The levels of two passes: the second goes on where the first left off.
struct TwoPassLevels {
    BlurLevelTable first, second;
};

// Each blur map value becomes a distance from start, divided by the pass's step. What the first
// pass's whole level leaves over is added to the second. With start 100 and steps 2 and 4, value
// 105 gives 2.5, so level 2 and rest 0.5, then 1.25 + 0.5 = 1.75, so level 1 and fraction 49152.
TwoPassLevels bokehTwoPassLevelTables(int start, int count, bool fractions, float firstScale, float secondScale) {
    TwoPassLevels t;
    const float inverse[2] = {1.0f / firstScale, 1.0f / secondScale};
    auto floorOf = [](float x) { return saturateToInt<int>(std::floor(x)); };
    for (size_t i = 0; i < 256; ++i) {
        const float distance = float(int(i) - start);
        const float a = inverse[0] * distance;
        const int levelA = floorOf(a);
        // With fractions, values below start pass nothing on. Without, the rest counts there too:
        // for start 100, two steps of 2 and value 99, a is -0.5 and levelB comes out as 0 instead
        // of -1.
        const float rest = fractions && levelA < 0 ? 0.0f : a - float(levelA);
        const float b = inverse[1] * distance + rest;
        const int levelB = floorOf(b);
        // Stored levels run from -2 to count - 1, so the top one is the last index of a list of
        // count discs.
        t.first.level[i] = int16_t(std::clamp(levelA, -1, count) - 1);
        t.second.level[i] = int16_t(std::clamp(levelB, -1, count) - 1);
        t.first.fraction[i] = 0;
        t.second.fraction[i] = levelB < 0 ? 0 : saturateToInt<uint16_t>((b - float(levelB)) * 65536.0f);
    }
    return t;
}

// One plane through both passes. Sharp pixels keep the working image.
WorkImage blurTwice(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& source,
                    const std::vector<ApertureKernel>& discs, const TwoPassLevels& levels) {
    const bool luma = source.channels() == 1;
    // The second pass blurs what the first left in between, while source goes along in both as the
    // unblurred image.
    WorkImage between(*r.memory, source.rows, source.cols, source.type());
    WorkImage out(*r.memory, source.rows, source.cols, source.type());
    (luma ? bokehTableBlurType2 : bokehTableBlurChroma)(
        {r.pool, *r.memory, plan.blurMap, plan.weights, source, source, between, nullptr, discs, levels.first});
    (luma ? bokehTableBlurPlain : bokehTableBlurChroma)(
        {r.pool, *r.memory, plan.blurMap, plan.weights, between, source, out, nullptr, discs, levels.second});
    return out;
}

}  // namespace

// Lights are blended in at working size, before enlargeResult; edge smoothing and grain follow on
// the result.
WorkImage bokehRenderType1(const BokehRenderer& r, int focus, int32_t radius) {
    const RenderDiscs discs = bokehPrepareApertures(radius);
    LightPlan plan = weighPixels(r, discs, focus, !r.settings.plainLumaBlur || r.settings.layoutMode == 1);
    const FlatBlocks flatBlocks = r.settings.quarterSize ? equalBlocks : nearlyEqualBlocks;
    WorkImage luma = repairSeams(r, plan.blur, blurLuma(r, discs, plan.blur, flatBlocks));
    WorkImage chroma = blurChroma(r, discs, plan.blur, flatBlocks);
    bokehTwoLevelBlend(r, plan.blur, plan.strengths, radius, &luma, &chroma);
    enlargeResult(r, plan.blur, luma, chroma);
    smoothDepthEdges(r);
    addGrain(r, plan.blur);
    return std::move(plan.blur.blurMap);
}

// Splits 1.25 times the radius into two nearly equal diameters. Radius 70 gives 87.5, so 44 and 43
// before odd() and 45 and 43 after; chroma gets 23 and 21.
TwoPassSizes bokehTwoPassSizes(int32_t radius) {
    const float total = float(double(radius) * 1.25);
    const int first = int(double(total) * 0.5 + 0.5);
    TwoPassSizes s;
    s.luma[0] = odd(std::max(first, 3));
    s.luma[1] = odd(std::max(int(total - float(first)), 3));
    for (int i = 0; i < 2; ++i) s.chroma[i] = s.luma[i] < 6 ? 3 : odd(s.luma[i] >> 1);
    return s;
}

WorkImage bokehRenderType2(const BokehRenderer& r, int focus, int32_t radius) {
    const TwoPassSizes sizes = bokehTwoPassSizes(radius);
    // One set of discs serves both passes, so it is prepared for the larger size; the level tables
    // then give each pass its own step.
    const RenderDiscs discs =
        bokehPrepareApertures(std::max(sizes.luma[0], sizes.luma[1]), std::max(sizes.chroma[0], sizes.chroma[1]));
    LightPlan plan = weighPixels(r, discs, focus, false);

    const BlurRange& range = plan.blur.range;
    WorkImage luma = blurTwice(r, plan.blur, r.workY, discs.luma,
                               bokehTwoPassLevelTables(range.start, int(discs.luma.size()), true,
                                                       range.step(sizes.luma[0] / 2), range.step(sizes.luma[1] / 2)));
    WorkImage chroma =
        blurTwice(r, plan.blur, r.workVU, discs.chroma,
                  bokehTwoPassLevelTables(range.start, int(discs.chroma.size()), false, range.step(sizes.chroma[0] / 2),
                                          range.step(sizes.chroma[1] / 2)));
    bokehTwoLevelBlend(r, plan.blur, plan.strengths, radius, &luma, &chroma);
    // Type 1 repairs seams before the lights go in, this one after; in both, only luma is
    // repaired.
    luma = repairSeams(r, plan.blur, luma);
    // enlargeResult is used only if both sides grow. Otherwise the planes are fitted straight into
    // r.dst, through headers that share its pixels.
    if (r.dst.width > r.workY.cols && r.dst.height > r.workY.rows) {
        enlargeResult(r, plan.blur, luma, chroma);
        smoothDepthEdges(r);
    } else {
        cv::Mat outY = lumaOf(r.dst), outVU = chromaOf(r.dst);
        fitMap(r.pool, luma, outY);
        fitMap(r.pool, chroma, outVU);
    }
    addGrain(r, plan.blur);
    return std::move(plan.blur.blurMap);
}
