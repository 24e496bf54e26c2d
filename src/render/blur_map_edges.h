// Where the blur map meets depth edges: it is pulled to the borders that the picture shows.
#pragma once

#include <opencv2/core.hpp>

#include "render/blur_map.h"

// Makes the borders of blurred regions follow the picture instead of the coarser depth map: near depth edges each
// pixel takes the blur of neighbours that look like it. coarse: the blur map at the depth map's size; blur: the same
// at the working size, changed. Returns a mask of the pixels this was about.
WorkImage bokehRefineBlurMapEdges(const BokehRenderer& r, const cv::Mat& coarse, const BlurRange& range,
                                  WorkImage* blur);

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
