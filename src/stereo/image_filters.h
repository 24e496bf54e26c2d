// Small image operations that the matcher runs before it compares the views. Borders mirror about the edge pixel.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/mirrored.h"
#include "platform/task_pool.h"
#include "platform/yuv_pixel.h"

// Means of the 3 x 3 windows of the rows [first, end). mean has the size of src.
void stereoBoxMean3(const cv::Mat_<uint8_t>& src, int first, int end, cv::Mat_<uint8_t>* mean);

// One pixel, full-range BT.601.
inline void stereoYCbCrToBgrPixel(int Y, int Cb, int Cr, uint8_t* B, uint8_t* G, uint8_t* R) {
    yuvToBgr(Y, Cb, Cr, *B, *G, *R);
}

inline void stereoYCbCrToBgrRow(const uint8_t* Y, const uint8_t* Cb, const uint8_t* Cr, int count,
                                uint8_t* __restrict B, uint8_t* __restrict G, uint8_t* __restrict R) {
    for (int x = 0; x < count; ++x) stereoYCbCrToBgrPixel(Y[x], Cb[x], Cr[x], B + x, G + x, R + x);
}

// Clipped horizontal derivative: min(max(s + cap, 0), 2 * cap) of the Sobel response s; cap in the first and last
// column. above, row and below are neighbouring rows. cap: at most 127.
void stereoXPrefilterRow(const uint8_t* above, const uint8_t* row, const uint8_t* below, uint8_t* out, int width,
                         int cap);

// Horizontal Sobel response; 0 in the first and last column.
cv::Mat_<int16_t> stereoSobelX16(ParallelEngine* pool, const cv::Mat_<uint8_t>& src);
// Mean of the (2 * radius + 1) squared window, truncated; edge pixels repeated.
cv::Mat_<int16_t> stereoBoxMeanS16(ParallelEngine* pool, const cv::Mat_<int16_t>& src, int radius);
