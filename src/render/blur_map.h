// How strongly each pixel is to be blurred, from the depth map and the focus.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "render/work_image.h"

struct BokehRenderer;

// Two companions of the blur map: the ramp (127 at the focus and in front of it, falling to 0 behind) and the
// complement (126 sharp, falling with blur).
struct BlurCompanions {
    WorkImage ramp, complement;
};

// Fills levelMap, blurStart and blurTop from depthMap. focus: a value of depthMap. lumaLevelCount must be set.
BlurCompanions bokehBuildBlurMap(BokehRenderer* r, int focus);

// Makes the borders of blurred regions follow the picture instead of the coarser depth map: near depth edges each
// pixel takes the blur of neighbours that look like it. blurMap: as large as the depth map; levels: the same at the
// working size, changed. step: blur values from one disc size to the next. Returns a mask of the pixels this was
// about.
WorkImage bokehRefineBlurMapEdges(BokehRenderer* r, const cv::Mat& blurMap, float step, WorkImage* levels);

// dst = the weighted median of a sparse window where the mask is set and src is above the threshold, else src.
// Neighbours count by their distance (sigmaS), and by how near they are in luma and chroma (sigmaY, sigmaC).
struct GuidedMedianArgs {
    const cv::Mat& src;
    const cv::Mat& luma;
    const cv::Mat& chroma;  // a pair for every pixel
    const cv::Mat& mask;
    cv::Mat& dst;
    int window;  // odd
    int threshold;
    float sigmaS, sigmaY, sigmaC;
};
void bokehGuidedWeightedMedian(ParallelEngine* pool, const GuidedMedianArgs& args);
