// How much each pixel counts in the discs that cover it: the more the stronger it is blurred itself, so that
// the sharp subject doesn't bleed into its surroundings, and a lot more where it is a light in the background.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// 0 for all but the brightest pixels, rising to intensity at white. level: 0 to 5, how wide the band of bright
// values is; a bright picture widens it.
void bokehHighlightMap(ParallelEngine* pool, const cv::Mat& luma, int32_t level, int32_t intensity, cv::Mat& out);

// The weight is the pixel's blur (127 - complement), times up to 90 for a highlight behind the focus (ramp below
// 19), and capped so that no disc of largestDisc pixels overflows. overflow: 255 where it is above 255; it may be
// the highlight map.
void bokehApertureWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                            const cv::Mat& complement, cv::Mat& weights, cv::Mat& overflow, uint32_t largestDisc);

// The weights of render types 1 and 2, which draw lights as discs of their own: a light keeps a small weight and
// gets a splat strength above 1. In the masked form lights are only where spots (of bokehMorphType12) is 0, and
// other highlights weigh what they do in the default chain.
void bokehHighlightWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                             const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats);
void bokehHighlightWeightMapMasked(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                                   const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats, const cv::Mat& spots,
                                   cv::Mat& overflow, uint32_t largestDisc);
