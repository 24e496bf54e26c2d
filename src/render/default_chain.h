// The chain behind every ordinary refocused photograph, and its steps, which other chains take in their own order.
// Each step reads the renderer and what earlier steps made, and returns what it makes.
#pragma once

#include <cstdint>
#include <vector>

#include "render/aperture.h"
#include "render/blur_map.h"
#include "render/disc_blur.h"
#include "render/renderer.h"

// The discs of one render, smallest first. Diameters are odd, in working pixels.
struct RenderDiscs {
    int32_t lumaDiameter, chromaDiameter;
    std::vector<ApertureKernel> luma, chroma;
};

// What the blur goes by.
struct BlurPlan {
    WorkImage blurMap;
    BlurRange range;
    WorkImage weights;    // s16: what a pixel counts in the discs that cover it
    WorkImage blendMask;  // where neighbouring disc sizes are mixed; empty: everywhere
};

// For an aperture of this radius, in photograph pixels.
RenderDiscs bokehPrepareApertures(int32_t radius);
RenderDiscs bokehPrepareApertures(int32_t lumaDiameter, int32_t chromaDiameter);

// How much each working pixel's brightness adds to its weight.
WorkImage findHighlights(const BokehRenderer& r);

// focus: a value of depthMap.
BlurPlan planBlur(const BokehRenderer& r, const RenderDiscs& discs, int focus);

// Working luma and chroma, blurred.
WorkImage blurLuma(const BokehRenderer& r, const RenderDiscs& discs, const BlurPlan& plan,
                   FlatBlocks flatBlocks = nearlyEqualBlocks);
WorkImage blurChroma(const BokehRenderer& r, const RenderDiscs& discs, const BlurPlan& plan,
                     FlatBlocks flatBlocks = nearlyEqualBlocks);
// The blurred luma, smoothed where sharp and blurred regions meet.
WorkImage repairSeams(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& luma);

// The blurred picture at the size of the photograph, into r.dst, with the photograph's own detail where it is in focus.
void enlargeResult(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& luma, const cv::Mat& chroma);
// Takes the jags that the working size leaves out of the depth edges in r.dst.
void smoothDepthEdges(const BokehRenderer& r);
// Does nothing as shipped (RenderSettings::grainMode).
void addGrain(const BokehRenderer& r, const BlurPlan& plan);

// The whole chain, into r.dst. Returns the blur map.
WorkImage bokehRenderDefault(const BokehRenderer& r, int focus, int32_t radius);
