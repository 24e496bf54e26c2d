// How much pixels count where lights are drawn as discs of their own (render types 1 and 2).
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// A light keeps a small weight and gets a splat strength above 1. In the masked form lights are only where spots (of
// bokehMorphType12) is 0, and other highlights weigh what they do in the default chain.
void bokehHighlightWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                             const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats);
void bokehHighlightWeightMapMasked(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                                   const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats, const cv::Mat& spots,
                                   cv::Mat& overflow, uint32_t largestDisc);
