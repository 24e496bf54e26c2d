// How much each pixel counts in the discs that cover it: the more the stronger it is blurred itself, so that
// the sharp subject doesn't bleed into its surroundings, and a lot more where it is a light in the background.
#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// 0 for all but the brightest pixels, rising to gain at white. band: 0 to 5, how wide the band of bright values is; a
// bright picture widens it.
void bokehHighlightMap(ParallelEngine* pool, const cv::Mat& luma, int32_t band, int32_t gain, cv::Mat& out);

// How many times its weight a highlight counts: by ramp value (see BlurMap) and highlight value.
using HighlightGains = std::array<std::array<uint8_t, 256>, 128>;
const HighlightGains& highlightGains();

// The largest weight with which no disc of this many pixels overflows 32 bits.
int32_t weightCap(uint32_t largestDisc);

// The weight is the pixel's blur (127 - complement), times up to 90 for a highlight behind the focus (ramp below
// 19), and capped so that no disc of largestDisc pixels overflows. overflow: 255 where it is above 255; it may be
// the highlight map.
void bokehApertureWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                            const cv::Mat& complement, cv::Mat& weights, cv::Mat& overflow, uint32_t largestDisc);
