// From the rendered working image to the photograph's own size.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// 2x enlargement of chroma pairs, of the source rows from first to end - 1: a source sample lands on every second
// column and row, the mean of its neighbours between them. dst has twice the width and as many rows as that takes,
// or one more of each.
void bokehUpsampleVU2x(const cv::Mat& src, int first, int end, cv::Mat& dst);

// A plane of the rendered picture with the photograph's own detail where it is in focus: photograph alone where the
// blur map is well below start, fading out until one level (scale blur values) above it. The blur map has half the
// photograph's sides: a value for 2 x 2 pixels of luma, or for a chroma pair.
void bokehFocusBandBlend(ParallelEngine* pool, const cv::Mat& photograph, const cv::Mat& blurMap, int start,
                         const cv::Mat& rendered, cv::Mat& out, float scale);
