// Finds points that two gray images both show: a fast-Hessian detector at one scale, integer SURF descriptors and a
// mutual-best match.
#pragma once

#include <cstdint>
#include <vector>

#include "kestrix/epipolar_rectify/point_match.h"

// Sum of all pixels up to and including (x, y), row by row; sums wrap at 32 bits and boxes still come out right.
struct KxIntegralImage {
    const uint32_t* data;
    int32_t width, height;
};

struct KxInterestPoint {
    float x, y, scale, orientation;  // orientation stays 0
    int32_t laplacian;               // 1 for a dark spot on bright ground
    int32_t response;
    int32_t descriptor[36];
};

// Matches in the order of the first image's points. Rows are packed.
std::vector<KxPointMatch> kxMatchFeatures(const uint8_t* image1, int32_t w1, int32_t h1, const uint8_t* image2,
                                          int32_t w2, int32_t h2);

// At most 500 points, none within 60 pixels of the border, with their descriptors.
std::vector<KxInterestPoint> kxDetectSurfFeatures(const uint8_t* image, int32_t W, int32_t H, int32_t threshold);

// Sum of rows x cols pixels from (col, row) on; the box and the row and column before it lie in the image.
inline int32_t kxBoxIntegral(const KxIntegralImage& image, int32_t row, int32_t col, int32_t rows, int32_t cols) {
    const uint32_t* above = image.data + int64_t(row - 1) * image.width + col - 1;
    const uint32_t* below = above + int64_t(rows) * image.width;
    return static_cast<int32_t>(above[0] - above[cols] - below[0] + below[cols]);
}

// Determinant and trace of the Hessian at (x, y), from boxes that reach `border` + 1 pixels far. lobe: a third of the
// filter's size.
struct KxHessian {
    int32_t response, trace;
};
KxHessian kxHessianResponse(const KxIntegralImage& image, int32_t x, int32_t y, int32_t lobe, int32_t border);

void kxSurfDescribeAll(const KxIntegralImage& image, std::vector<KxInterestPoint>& points);

// For each first point the index of its match, or -1.
std::vector<int32_t> kxMatchDescriptors(const std::vector<KxInterestPoint>& points1,
                                        const std::vector<KxInterestPoint>& points2);
