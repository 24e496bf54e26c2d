// Per-pixel steps on 8-bit maps that the blur map and the masks are made with. A mask holds 0 or 255, a blend
// mask anything between. The result may be one of the sources, but for the last.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// In place: every value above 0 becomes 255.
void bokehBinarize(ParallelEngine* pool, cv::Mat& map);
// 255 where src < t.
void bokehThresholdBelow(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t);
// 255 where src > t.
void bokehThresholdAbove(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int t);
// 255 where both masks are.
void bokehMaskAnd(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out);
// In place: a = max(a, b).
void bokehMaskMax(ParallelEngine* pool, cv::Mat& a, const cv::Mat& b);
// From a (mask 0) to b (mask 255). Values above 128 lose 1 at 255.
void bokehMaskBlend(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask);
// The same for chroma pairs, with a mask of twice their size.
void bokehMaskBlendVU(ParallelEngine* pool, const cv::Mat& a, const cv::Mat& b, cv::Mat& out, const cv::Mat& mask);

// 255 where sharp and blurred meet: the lower map below 2 t, the upper more than t above it.
void bokehDiffMask(ParallelEngine* pool, const cv::Mat& lower, const cv::Mat& upper, cv::Mat& out, int t);

// dst = src, smoothed (1 2 1 both ways) where the mask is set. The picture's outermost pixels are never smoothed.
void bokehMaskedSmooth3x3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, const cv::Mat& mask);
