// Discs, blur, and the way back to the photograph's size.
#include "render/default_chain.h"

#include <algorithm>

#include "platform/box_mean.h"
#include "platform/min_max.h"
#include "render/full_size.h"
#include "render/highlight.h"
#include "render/map_kernels.h"
#include "render/optional/grain.h"
#include "render/optional/spots.h"
#include "render/window_median.h"

namespace {

bool isTwiceWorkingSize(const BokehRenderer& r) {
    return r.dst.width == 2 * r.workY.cols && r.dst.height == 2 * r.workY.rows;
}

// A working map at half the photograph's sides, which it normally has.
const cv::Mat& atHalfSize(const BokehRenderer& r, const cv::Mat& map, WorkImage* own) {
    const cv::Size half(r.dst.width / 2, r.dst.height / 2);
    if (map.size() == half) return map;
    *own = WorkImage(*r.memory, half.height, half.width, CV_8U);
    fitMap(r.pool, map, *own);
    return *own;
}

// Rows of the blur map with softer borders than the blur itself has: the mean of means, by their radii. The outermost
// kSoftReach rows are only right at the picture's border.
constexpr int kFirstMean = 2, kSecondMean = 1, kSoftReach = kFirstMean + kSecondMean;
WorkImage softBlur(const BokehRenderer& r, const cv::Mat& blurMap, const cv::Range& rows) {
    auto image = [&] { return WorkImage(*r.memory, rows.size(), blurMap.cols, CV_8U); };
    WorkImage once = image(), twice = image();
    boxMean(nullptr, blurMap.rowRange(rows), once, kFirstMean);
    boxMean(nullptr, once, twice, kSecondMean);
    return twice;
}

}  // namespace

RenderDiscs bokehPrepareApertures(int32_t radius) {
    // The working image has half the photograph's sides: what is the radius there is the diameter here.
    const int32_t diameter = std::max(radius, 3) | 1;
    return bokehPrepareApertures(diameter, 2 * std::max(diameter >> 2, 1) + 1);
}

RenderDiscs bokehPrepareApertures(int32_t lumaDiameter, int32_t chromaDiameter) {
    return {lumaDiameter, chromaDiameter, bokehBuildApertureSet(lumaDiameter, discRowElements(lumaDiameter)),
            bokehBuildApertureSet(chromaDiameter, discRowElements(chromaDiameter))};
}

WorkImage findHighlights(const BokehRenderer& r) {
    WorkImage highlights = r.workingMap();
    bokehHighlightMap(r.pool, r.workY, r.look.highlightBand, r.look.highlightGain, highlights);
    if (r.settings.morphSwitch) bokehMorphChain(r.pool, highlights, r.workY, 0, r.settings.morphTuning);
    return highlights;
}

BlurPlan planBlur(const BokehRenderer& r, const RenderDiscs& discs, int focus) {
    BlurMap map = bokehBuildBlurMap(r, focus, int32_t(discs.luma.size()));
    WorkImage highlights = findHighlights(r);  // then: where weights are too large for one byte
    BlurPlan plan = {std::move(map.blur), map.range, r.workingMap(CV_16S), WorkImage()};
    bokehApertureWeightMap(r.pool, map.ramp, highlights, map.complement, plan.weights, highlights,
                           discs.luma.back().area);
    if (r.settings.layoutMode == 1 || !r.settings.plainLumaBlur) {
        plan.blendMask = r.workingMap();
        boxMean(r.pool, highlights, plan.blendMask, discs.lumaDiameter / 2);
    }
    return plan;
}

WorkImage blurLuma(const BokehRenderer& r, const RenderDiscs& discs, const BlurPlan& plan, FlatBlocks flatBlocks) {
    const int32_t count = int32_t(discs.luma.size());
    const BlurLevelTable levels = bokehBlurLevelTable(plan.range.start, count, plan.range.step());
    const cv::Mat* mask = plan.blendMask.empty() ? nullptr : &plan.blendMask;
    WorkImage out = r.workingMap();
    // clang-format off
    const DiscBlurArgs args = {r.pool, *r.memory, plan.blurMap, plan.weights, r.workY, r.workY, out, mask,
                               discs.luma, levels, flatBlocks};
    // clang-format on
    // The estimates of the table kernels are worth their while where rows are whole blocks.
    const bool wholeBlocks = r.workY.cols % 4 == 0;
    if (mask)
        wholeBlocks ? bokehTableBlur(args) : bokehApertureBlur(args);
    else
        wholeBlocks ? bokehTableBlurPlain(args) : bokehApertureBlurPlain(args);
    return out;
}

WorkImage blurChroma(const BokehRenderer& r, const RenderDiscs& discs, const BlurPlan& plan, FlatBlocks flatBlocks) {
    const int32_t count = int32_t(discs.chroma.size());
    const BlurLevelTable levels = bokehBlurLevelTable(plan.range.start, count, plan.range.step(count + 1));
    WorkImage out(*r.memory, r.workVU.rows, r.workVU.cols, CV_8UC2);
    bokehTableBlurChroma({r.pool, *r.memory, plan.blurMap, plan.weights, r.workVU, r.workVU, out, nullptr, discs.chroma,
                          levels, flatBlocks});
    return out;
}

WorkImage repairSeams(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& luma) {
    WorkImage repaired = r.workingMap();
    constexpr Window kAround = Window::Square7, kGrowth = Window::Square3;
    constexpr int kReach = reachOf(kAround) + reachOf(kGrowth);
    forOverlappingBands(r.pool, repaired.rows, kReach, [&](const cv::Range& wide, const cv::Range& own) {
        auto image = [&] { return WorkImage(*r.memory, wide.size(), repaired.cols, CV_8U); };
        const cv::Mat blur = plan.blurMap.rowRange(wide);
        WorkImage highest = image(), lowest = image(), seams = image();
        maxFilter(nullptr, blur, highest, Window::Square3);
        minFilter(nullptr, blur, lowest, kAround);
        bokehDiffMask(nullptr, lowest, highest, seams, plan.range.start);
        maxFilter(nullptr, seams, highest, kGrowth);
        bokehMaskedSmooth3x3(nullptr, luma.rowRange(wide), lowest, highest);
        keepOwnRows(lowest, wide, own, repaired);
    });
    return repaired;
}

void enlargeResult(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& blurredLuma,
                   const cv::Mat& blurredChroma) {
    cv::Mat luma = lumaOf(r.dst), chroma = chromaOf(r.dst);
    const cv::Mat ownLuma = lumaOf(r.src), ownChroma = chromaOf(r.src);
    const int start = plan.range.start;
    const float step = plan.range.step();
    if (!isTwiceWorkingSize(r)) {
        WorkImage largeLuma(*r.memory, luma.rows, luma.cols, CV_8U), own;
        WorkImage largeChroma(*r.memory, chroma.rows, chroma.cols, CV_8UC2);
        fitMap(r.pool, blurredLuma, largeLuma);
        fitMap(r.pool, blurredChroma, largeChroma);
        const WorkImage soft = softBlur(r, plan.blurMap, cv::Range(0, plan.blurMap.rows));
        const cv::Mat& blur = atHalfSize(r, soft, &own);
        bokehFocusBandBlend(r.pool, ownLuma, blur, start, largeLuma, luma, step);
        bokehFocusBandBlend(r.pool, ownChroma, blur, start, largeChroma, chroma, step);
        return;
    }
    // The luma's enlargement looks at one row beyond a band, the soft blur at more.
    forOverlappingBands(r.pool, blurredLuma.rows, kSoftReach, [&](const cv::Range& wide, const cv::Range& own) {
        const cv::Range inBand(own.start - wide.start, own.end - wide.start);
        const WorkImage soft = softBlur(r, plan.blurMap, wide);
        const cv::Mat blur = soft.rowRange(inBand);
        WorkImage largeLuma(*r.memory, 2 * wide.size(), luma.cols, CV_8U);
        fitMap(nullptr, blurredLuma.rowRange(wide), largeLuma);
        cv::Mat out = luma.rowRange(2 * own.start, 2 * own.end);
        bokehFocusBandBlend(nullptr, ownLuma.rowRange(2 * own.start, 2 * own.end), blur, start,
                            largeLuma.rowRange(2 * inBand.start, 2 * inBand.end), out, step);

        WorkImage largeChroma(*r.memory, own.size(), chroma.cols, CV_8UC2);
        bokehUpsampleVU2x(blurredChroma, own.start / 2, own.end / 2, largeChroma);
        out = chroma.rowRange(own);
        bokehFocusBandBlend(nullptr, ownChroma.rowRange(own), blur, start, largeChroma, out, step);
    });
}

void smoothDepthEdges(const BokehRenderer& r) {
    WorkImage own;
    cv::Mat luma = lumaOf(r.dst);
    bokehMaskedMedian(r.pool, luma, atHalfSize(r, r.edgeMap, &own));
}

void addGrain(const BokehRenderer& r, const BlurPlan& plan) {
    if (!r.settings.grainMode || !isTwiceWorkingSize(r)) return;
    cv::Mat luma = lumaOf(r.dst);
    bokehGaussianStep(r.pool, r.settings, lumaOf(r.src), luma,
                      softBlur(r, plan.blurMap, cv::Range(0, plan.blurMap.rows)), r.edgeMap, plan.range.start);
}

WorkImage bokehRenderDefault(const BokehRenderer& r, int focus, int32_t radius) {
    const RenderDiscs discs = bokehPrepareApertures(radius);
    BlurPlan plan = planBlur(r, discs, focus);
    WorkImage luma = blurLuma(r, discs, plan);
    plan.blendMask = {};
    luma = repairSeams(r, plan, luma);
    const WorkImage chroma = blurChroma(r, discs, plan);
    plan.weights = {};
    enlargeResult(r, plan, luma, chroma);
    smoothDepthEdges(r);
    addGrain(r, plan);
    return std::move(plan.blurMap);
}
