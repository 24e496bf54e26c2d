// Render types 1 and 2: alternatives to the default chain that draw lights as discs of their own. The second
// blurs twice with smaller discs. No exported call selects them (RenderSettings::renderType).
#include <algorithm>

#include "platform/numeric.h"
#include "render/blur_map.h"
#include "render/chains.h"
#include "render/disc_blur.h"
#include "render/highlight.h"
#include "render/light_discs.h"
#include "render/map_kernels.h"

namespace {

// Runs two alternative sequences of render steps that hand their results on through the shared
// BokehRenderer. Each prepares the apertures before weighing the pixels, because the weighing may
// read the last aperture. Type 2 sends luma and chroma through two table-driven passes, where the
// second takes up the remainder that the first could not express in whole levels. Seams are
// repaired before the chroma blur in type 1, but after the blend in type 2.
int odd(int n) { return n | 1; }

// Fills weights, splatMap and, for type 1, blendMask.
void weighPixels(BokehRenderer* r, int focus, bool blendMask) {
    const BlurCompanions maps = bokehBuildBlurMap(r, focus);
    bokehOnSettingsChange(r);
    r->weights = WorkImage(*r->memory, r->levelMap.rows, r->levelMap.cols, CV_16S);
    r->splatMap = r->workingMap();
    WorkImage overflow = r->workingMap();
    if (r->settings.morphSwitch) {
        bokehHighlightWeightMap(r->pool, maps.ramp, r->highlightMap, maps.complement, r->weights, r->splatMap);
        // The unmasked weighing yields no overflow, so a blend mask made below is averaged from
        // zeros.
        overflow.setTo(0);
    } else {
        bokehHighlightWeightMapMasked(r->pool, maps.ramp, r->highlightMap, maps.complement, r->weights, r->splatMap,
                                      r->spotMap, overflow, r->lumaApertures.back().area);
    }
    if (!blendMask) return;
    r->blendMask = r->workingMap();
    boxMean(r->pool, overflow, r->blendMask, r->lumaDiameter / 2);
}

// The levels of two passes: the second goes on where the first left off.
struct TwoPassLevels {
    // Each table has an entry for every 8-bit map value; `first` drives source to between,
    // `second` between to the output.
    BlurLevelTable first, second;
};

// Turns distance from `start` into levels. With start 10 and both scales 4, value 17 gives a =
// 1.75: level 1, remainder 0.75. Then b = 1.75 + 0.75 = 2.5: level 2, fraction 32768. With count
// at least 2, the tables store 0 and 1.
TwoPassLevels bokehTwoPassLevelTables(int start, int count, bool fractions, float firstScale, float secondScale) {
    TwoPassLevels t;
    const float inverse[2] = {1.0f / firstScale, 1.0f / secondScale};
    auto floorOf = [](float x) { return saturateToInt<int>(std::floor(x)); };
    for (size_t i = 0; i < 256; ++i) {
        const float distance = float(int(i) - start);
        const float a = inverse[0] * distance;
        const int levelA = floorOf(a);
        // Below `start`, a = -0.25 has floor -1 and remainder 0.75, which would lift b from -0.25
        // to 0.5, into level 0. With `fractions` set the remainder is dropped there.
        const float rest = fractions && levelA < 0 ? 0.0f : a - float(levelA);
        const float b = inverse[1] * distance + rest;
        const int levelB = floorOf(b);
        // Stored levels run from -2, for values below `start`, through -1 for level 0, up to count
        // - 1.
        t.first.level[i] = int16_t(std::clamp(levelA, -1, count) - 1);
        t.second.level[i] = int16_t(std::clamp(levelB, -1, count) - 1);
        t.first.fraction[i] = 0;
        t.second.fraction[i] = levelB < 0 ? 0 : saturateToInt<uint16_t>((b - float(levelB)) * 65536.0f);
    }
    return t;
}

// One plane through both passes. Sharp pixels keep the working image.
void blurTwice(BokehRenderer* r, const cv::Mat& source, cv::Mat& out, const std::vector<ApertureKernel>& discs,
               const TwoPassLevels& levels) {
    const bool luma = source.channels() == 1;
    WorkImage between(*r->memory, source.rows, source.cols, source.type());
    (luma ? bokehTableBlurType2 : bokehTableBlurChroma)(
        {r->pool, *r->memory, r->levelMap, r->weights, source, source, between, nullptr, discs, levels.first});
    (luma ? bokehTableBlurPlain : bokehTableBlurChroma)(
        {r->pool, *r->memory, r->levelMap, r->weights, between, source, out, nullptr, discs, levels.second});
}

}  // namespace

void bokehRenderType1(BokehRenderer* r, int focus, int32_t radius) {
    bokehPrepareApertures(r, radius);
    weighPixels(r, focus, !r->settings.plainLumaBlur || r->settings.layoutMode == 1);
    const FlatBlocks flatBlocks = r->settings.quarterSize ? bokehReduceEdge : bokehReduceFlat;
    blurLuma(r, flatBlocks);
    repairSeams(r);
    blurChroma(r, flatBlocks);
    bokehTwoLevelBlend(r, radius);
    enlargeResult(r);
    smoothDepthEdges(r);
    addGrain(r);
}

// Splits 1.25 times the radius into two odd sizes of at least 3. Radius 20 gives 25, split into 13
// and 12, so luma gets 13 and 13, chroma 7 and 7.
TwoPassSizes bokehTwoPassSizes(int32_t radius) {
    const float total = float(double(radius) * 1.25);
    const int first = int(double(total) * 0.5 + 0.5);
    TwoPassSizes s;
    s.luma[0] = odd(std::max(first, 3));
    s.luma[1] = odd(std::max(int(total - float(first)), 3));
    for (int i = 0; i < 2; ++i) s.chroma[i] = s.luma[i] < 6 ? 3 : odd(s.luma[i] >> 1);
    return s;
}

void bokehRenderType2(BokehRenderer* r, int focus, int32_t radius) {
    const TwoPassSizes sizes = bokehTwoPassSizes(radius);
    // One set of apertures serves both passes, so it is prepared for the larger size.
    bokehPrepareApertures(r, std::max(sizes.luma[0], sizes.luma[1]), std::max(sizes.chroma[0], sizes.chroma[1]));
    weighPixels(r, focus, false);

    // Divided by half a disc size, this is the number of map values per level: 240 over 13 / 2 = 6
    // gives 40. It must not be 0, since the tables take the inverse.
    const float range = float(r->blurTop - r->blurStart);
    r->outY = r->workingMap();
    r->outVU = WorkImage(*r->memory, r->workVU.rows, r->workVU.cols, CV_8UC2);
    blurTwice(r, r->workY, r->outY, r->lumaApertures,
              bokehTwoPassLevelTables(r->blurStart, r->lumaLevelCount, true, range / float(sizes.luma[0] / 2),
                                      range / float(sizes.luma[1] / 2)));
    blurTwice(r, r->workVU, r->outVU, r->chromaApertures,
              bokehTwoPassLevelTables(r->blurStart, r->chromaLevelCount, false, range / float(sizes.chroma[0] / 2),
                                      range / float(sizes.chroma[1] / 2)));
    bokehTwoLevelBlend(r, radius);
    repairSeams(r);
    const bool enlarges = r->dst.width > r->workY.cols && r->dst.height > r->workY.rows;
    enlargeResult(r, enlarges);
    if (enlarges) smoothDepthEdges(r);
    addGrain(r);
}
