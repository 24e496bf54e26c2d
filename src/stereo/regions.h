// Means and votes over support regions: the pixels around a cell that seem to lie on the same surface.
//
// A cell's row-first region is what the left and right arms of all cells on its up and down arms cover. Its
// column-first region is the same with rows and columns exchanged.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "core/support_arms.h"
#include "platform/memory.h"
#include "stereo/features.h"
#include "stereo/grid.h"

constexpr int kLongestArm = 33;  // cells

// With the matcher's limits.
SupportArms stereoSupportArms(ParallelEngine* pool, const GridImage& image);

// Replaces each cost by its rounded mean over the cell's column-first region.
void stereoCrossAggregate(ParallelEngine* pool, Buffer<uint8_t>& volume, const SupportArms& arms, int D);

// How much the brightness changes along the rows of a cell's row-first region (arms shortened by 2): 0 to 31.
cv::Mat_<uint8_t> stereoRegionTexture(ParallelEngine* pool, const cv::Mat_<uint8_t>& gray, const SupportArms& arms);

// Takes back near disparities whose row-first region is for more than 3 / 10 far or invalid; they get
// the mark kOutvoted. Runs `times` times.
void stereoRegionVote(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SupportArms& arms,
                      const DisparityRange& range, int times);
