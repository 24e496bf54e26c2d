// Tells small, compact bright spots (lights) from other bright regions. Render types 1 and 2 and the engine's
// morphSwitch use it; no exported call turns them on.
#pragma once

#include <opencv2/core.hpp>

#include "render/renderer.h"

// spots: 0 on spots and on everything dark, 128 on other bright regions. size: the most that a spot covers, as a
// fraction of the picture.
void bokehMorphType12(ParallelEngine* pool, const cv::Mat& highlight, cv::Mat& spots, float size);

// Lowers the highlight map to `value` wherever it isn't on a compact spot that is bright in the picture itself.
void bokehMorphChain(ParallelEngine* pool, cv::Mat& highlight, const cv::Mat& luma, int value, const SpotRule& rule);
