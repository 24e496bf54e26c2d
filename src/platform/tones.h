// The value range of a map, and a tone curve for dark pictures.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

// The value range of a map without the perMille (at most 100) lowest and highest of every fourth pixel.
// An empty sample gives low 255 and high 0.
void imgHistPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille);
// The same without the pixels that are 0, where nothing is known.
void imgKnownPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille);

// A curve that lifts dark tones and reaches 255 at whitePoint; gain 1 and below leaves every tone alone.
void imgLogToneLut(uint8_t lut[256], double gain, double whitePoint);
