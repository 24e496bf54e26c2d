// A quick look for things that stand nearer than the matcher is about to search.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"
#include "stereo/search_range.h"

// An upper bound for the disparity of the nearest thing beyond the searched range, or 0 when there is none, or when it
// lies above `most` (at most kMostDisparities). The views are equally large, with common rows. A thing counts from
// about 80 x 80 pixels on, and only if nothing within the range looks like it.
int stereoFindNearerThing(ParallelEngine* pool, const cv::Mat_<uint8_t>& main, const cv::Mat_<uint8_t>& second,
                          const DisparityRange& searched, int most);
