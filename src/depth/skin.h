// How likely a colour is skin.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

// 0 to 255; from 128 on a colour counts as skin. v and u: red and blue difference. Light and shadow make no
// difference to the chroma of skin, so luma has no say.
uint8_t skinLikelihood(uint8_t v, uint8_t u);

// The same for pixel (x, y) of a picture whose chroma has half its size.
inline uint8_t skinLikelihoodAt(const cv::Mat& chroma, int32_t x, int32_t y) {
    const uint8_t* pair = chroma.ptr<uint8_t>(y / 2) + x / 2 * 2;
    return skinLikelihood(pair[0], pair[1]);
}
