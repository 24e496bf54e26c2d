// The chain behind every ordinary refocused photograph.
#include <algorithm>

#include "platform/image_ops.h"
#include "render/blur_map.h"
#include "render/chains.h"
#include "render/disc_blur.h"
#include "render/full_size.h"
#include "render/grain.h"
#include "render/highlight.h"
#include "render/map_kernels.h"
#include "render/spots.h"
#include "render/window_median.h"

namespace {

// Blur values from one disc size to the next.
float levelStep(const BokehRenderer* r, int32_t levels) { return float(r->blurTop - r->blurStart) / float(levels); }

bool isTwiceWorkingSize(const BokehRenderer* r) {
    return r->dst.width == 2 * r->workY.cols && r->dst.height == 2 * r->workY.rows;
}

// A working map at half the photograph's sides, which it normally has.
const cv::Mat& atHalfSize(BokehRenderer* r, const cv::Mat& map, WorkImage* own) {
    const cv::Size half(r->dst.width / 2, r->dst.height / 2);
    if (map.size() == half) return map;
    *own = WorkImage(*r->memory, half.height, half.width, CV_8U);
    fitMap(r->pool, map, *own);
    return *own;
}

// Rows of the level map with softer borders than the blur itself has. The outermost 3 are only right at the
// picture's border.
WorkImage softLevels(BokehRenderer* r, const cv::Range& rows) {
    auto image = [&] { return WorkImage(*r->memory, rows.size(), r->levelMap.cols, CV_8U); };
    WorkImage once = image(), twice = image();
    boxMean(nullptr, r->levelMap.rowRange(rows), once, 2);
    boxMean(nullptr, once, twice, 1);
    return twice;
}

}  // namespace

void bokehPrepareApertures(BokehRenderer* r, int32_t radius) {
    const int32_t diameter = std::max(radius, 3) | 1;
    bokehPrepareApertures(r, diameter, 2 * std::max(diameter >> 2, 1) + 1);
}

void bokehPrepareApertures(BokehRenderer* r, int32_t lumaDiameter, int32_t chromaDiameter) {
    r->lumaDiameter = lumaDiameter;
    r->chromaDiameter = chromaDiameter;
    r->lumaApertures = bokehBuildApertureSet(r->lumaDiameter, discRowElements(r->lumaDiameter));
    r->chromaApertures = bokehBuildApertureSet(r->chromaDiameter, discRowElements(r->chromaDiameter));
    r->lumaLevelCount = int32_t(r->lumaApertures.size());
    r->chromaLevelCount = int32_t(r->chromaApertures.size());
}

void bokehOnSettingsChange(BokehRenderer* r) {
    r->highlightMap = r->workingMap();
    bokehHighlightMap(r->pool, r->workY, r->blurLevel, r->highlightIntensity, r->highlightMap);
    if (r->settings.morphSwitch) {
        bokehMorphChain(r->pool, r->highlightMap, r->workY, 0, r->morphTuning);
    } else if (drawsLights(r->settings)) {
        r->spotMap = r->workingMap();
        bokehMorphType12(r->pool, r->highlightMap, r->spotMap, r->morphTuning.spotSize);
    }
}

void bokehBlurMapDefault(BokehRenderer* r, int focus) {
    WorkImage overflow;
    {
        const BlurCompanions maps = bokehBuildBlurMap(r, focus);
        bokehOnSettingsChange(r);
        overflow = std::move(r->highlightMap);
        r->weights = WorkImage(*r->memory, r->levelMap.rows, r->levelMap.cols, CV_16S);
        bokehApertureWeightMap(r->pool, maps.ramp, overflow, maps.complement, r->weights, overflow,
                               r->lumaApertures.back().area);
    }
    if (r->settings.layoutMode == 1 || !r->settings.plainLumaBlur) {
        r->blendMask = r->workingMap();
        boxMean(r->pool, overflow, r->blendMask, r->lumaDiameter / 2);
    }
}

void blurLuma(BokehRenderer* r, FlatBlocks flatBlocks) {
    const BlurLevelTable levels =
        bokehBlurLevelTable(r->blurStart, r->lumaLevelCount, levelStep(r, r->lumaLevelCount));
    const cv::Mat* mask = r->blendMask.empty() ? nullptr : &r->blendMask;
    r->outY = r->workingMap();
    const DiscBlurArgs args = {r->pool, *r->memory, r->levelMap, r->weights, r->workY, r->workY, r->outY, mask,
                               r->lumaApertures, levels, flatBlocks};
    // The estimates of the table kernels are worth their while where rows are whole blocks.
    const bool wholeBlocks = r->workY.cols % 4 == 0;
    if (mask)
        wholeBlocks ? bokehTableBlur(args) : bokehApertureBlur(args);
    else
        wholeBlocks ? bokehTableBlurPlain(args) : bokehApertureBlurPlain(args);
    r->blendMask = {};
}

void repairSeams(BokehRenderer* r) {
    WorkImage repaired = r->workingMap();
    forOverlappingBands(r->pool, repaired.rows, 4, [&](const cv::Range& wide, const cv::Range& own) {
        auto image = [&] { return WorkImage(*r->memory, wide.size(), repaired.cols, CV_8U); };
        const cv::Mat levels = r->levelMap.rowRange(wide);
        WorkImage highest = image(), lowest = image(), seams = image();
        max3x3(nullptr, levels, highest);
        if (imgMinFilterBandsA(nullptr, 1, &levels, &lowest) != QVX_OK) throw std::bad_alloc();
        bokehDiffMask(nullptr, lowest, highest, seams, r->blurStart);
        max3x3(nullptr, seams, highest);
        bokehMaskedSmooth3x3(nullptr, r->outY.rowRange(wide), lowest, highest);
        keepOwnRows(lowest, wide, own, repaired);
    });
    r->outY = std::move(repaired);
}

void blurChroma(BokehRenderer* r, FlatBlocks flatBlocks) {
    const BlurLevelTable levels =
        bokehBlurLevelTable(r->blurStart, r->chromaLevelCount, levelStep(r, r->chromaLevelCount + 1));
    r->outVU = WorkImage(*r->memory, r->workVU.rows, r->workVU.cols, CV_8UC2);
    bokehTableBlurChroma({r->pool, *r->memory, r->levelMap, r->weights, r->workVU, r->workVU, r->outVU, nullptr,
                          r->chromaApertures, levels, flatBlocks});
    r->weights = {};
}

void enlargeResult(BokehRenderer* r, bool keepsFocus) {
    cv::Mat luma = lumaOf(r->dst), chroma = chromaOf(r->dst);
    if (!keepsFocus) {
        fitMap(r->pool, r->outY, luma);
        fitMap(r->pool, r->outVU, chroma);
        return;
    }
    const cv::Mat ownLuma = lumaOf(r->src), ownChroma = chromaOf(r->src);
    const float step = levelStep(r, r->lumaLevelCount);
    if (!isTwiceWorkingSize(r)) {
        WorkImage largeLuma(*r->memory, luma.rows, luma.cols, CV_8U), own;
        WorkImage largeChroma(*r->memory, chroma.rows, chroma.cols, CV_8UC2);
        fitMap(r->pool, r->outY, largeLuma);
        fitMap(r->pool, r->outVU, largeChroma);
        const WorkImage soft = softLevels(r, cv::Range(0, r->levelMap.rows));
        const cv::Mat& levels = atHalfSize(r, soft, &own);
        bokehFocusBandBlend(r->pool, ownLuma, levels, r->blurStart, largeLuma, luma, step);
        bokehFocusBandBlend(r->pool, ownChroma, levels, r->blurStart, largeChroma, chroma, step);
        return;
    }
    forOverlappingBands(r->pool, r->outY.rows, 3, [&](const cv::Range& wide, const cv::Range& own) {
        const cv::Range inBand(own.start - wide.start, own.end - wide.start);
        const WorkImage soft = softLevels(r, wide);
        const cv::Mat levels = soft.rowRange(inBand);
        WorkImage largeLuma(*r->memory, 2 * wide.size(), luma.cols, CV_8U);
        fitMap(nullptr, r->outY.rowRange(wide), largeLuma);
        cv::Mat out = luma.rowRange(2 * own.start, 2 * own.end);
        bokehFocusBandBlend(nullptr, ownLuma.rowRange(2 * own.start, 2 * own.end), levels, r->blurStart,
                            largeLuma.rowRange(2 * inBand.start, 2 * inBand.end), out, step);

        WorkImage largeChroma(*r->memory, own.size(), chroma.cols, CV_8UC2);
        bokehUpsampleVU2x(r->outVU, own.start / 2, own.end / 2, largeChroma);
        out = chroma.rowRange(own);
        bokehFocusBandBlend(nullptr, ownChroma.rowRange(own), levels, r->blurStart, largeChroma, out, step);
    });
}

void smoothDepthEdges(BokehRenderer* r) {
    WorkImage own;
    cv::Mat luma = lumaOf(r->dst);
    bokehMaskedMedian(r->pool, luma, atHalfSize(r, r->edgeMap, &own));
}

void addGrain(BokehRenderer* r) {
    if (!r->settings.grainMode || !isTwiceWorkingSize(r)) return;
    cv::Mat luma = lumaOf(r->dst);
    bokehGaussianStep(r->pool, r->settings, lumaOf(r->src), luma, softLevels(r, cv::Range(0, r->levelMap.rows)),
                      r->edgeMap, r->blurStart);
}

void bokehRenderDefault(BokehRenderer* r) {
    blurLuma(r);
    repairSeams(r);
    blurChroma(r);
    enlargeResult(r);
    smoothDepthEdges(r);
    addGrain(r);
}
