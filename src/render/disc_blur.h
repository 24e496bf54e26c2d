// The blur itself: every pixel becomes the weighted mean of a disc around it, as large as its blur value asks.
//
// Four neighbouring pixels of a row are a flat block when their blur values are as good as equal; it is blurred at
// the level of its first pixel. The kernels differ only in how they treat flat blocks and whether neighbouring disc
// sizes are mixed.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/task_pool.h"
#include "render/aperture.h"

// When a block counts as flat: every value within 1 of their mean, or all equal.
using FlatBlocks = void (*)(const uint8_t* blur, int blocks, uint8_t* flags);  // a flag for each 4 values, 0: flat
void nearlyEqualBlocks(const uint8_t* blur, int blocks, uint8_t* flags);
void equalBlocks(const uint8_t* blur, int blocks, uint8_t* flags);

// Luma planes have the blur map's size. Chroma planes (two channels) have half its sides and read it at
// (2 y, 2 x); their weights, means over 2 x 2 pixels, are mirrored at the picture's border, where those of luma end.
struct DiscBlurArgs {
    ParallelEngine* pool;
    MHandle memory;  // for scratch
    const cv::Mat& blurMap;
    const cv::Mat& weights;  // s16, 0 and above, at the blur map's size
    const cv::Mat& values;   // what the discs average
    const cv::Mat& source;   // what a sharp pixel keeps
    cv::Mat& destination;
    const cv::Mat* blendMask;                      // null: disc sizes are mixed everywhere
    const std::vector<ApertureKernel>& apertures;  // made for discRowElements()
    const BlurLevelTable& levels;
    FlatBlocks flatBlocks = nearlyEqualBlocks;
};

// Elements in a row of the integral images that discs up to this diameter are summed in.
int32_t discRowElements(int32_t diameter);

// Luma with the disc sizes mixed where the blend mask says so, and everywhere. The first pair estimates the mean
// of a flat block, which can be one off; the second takes exact means (in the masked kernel everywhere) and finer
// fractions.
void bokehTableBlur(const DiscBlurArgs& args);
void bokehTableBlurPlain(const DiscBlurArgs& args);
void bokehApertureBlur(const DiscBlurArgs& args);
void bokehApertureBlurPlain(const DiscBlurArgs& args);
// Chroma, with exact means to the nearest level, and luma for render type 2: never mixed.
void bokehTableBlurChroma(const DiscBlurArgs& args);
void bokehTableBlurType2(const DiscBlurArgs& args);
