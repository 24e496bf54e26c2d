/*
 * Smooths an image along the lines of equal cost in a guide, in floats throughout. The guide is
 * first turned into rising coordinates, one set for rows and one for columns, which stay fixed for
 * the iterations. Each iteration then filters the rows into a turned image and the columns back
 * into the upright one, so both directions run through the same line filter. The caller's image is
 * written only at the end.
 */
#include "core/optional/domain_transform_float.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "core/domain_transform.h"

namespace {

// By running sums: in and at hold a line each, at the rising coordinates.
void filterFloatLine(const float* in, const float* at, int length, float radius, float* out) {
    static const std::array<float, 101> reciprocal = [] {
        std::array<float, 101> table;
        for (int n = 0; n <= 100; ++n) table[n] = n ? 1.0f / n : 1.0f;
        return table;
    }();
    float sum = 0;
    // The window holds coordinates from at[i] - radius up to, but not including, at[i] + radius.
    // As the coordinates rise, both ends only move forward, so a line takes linear time. At 1, 2,
    // 3, 4, 5 with radius 1.5, the middle pixel averages three.
    for (int i = 0, first = 0, end = 0; i < length; ++i) {
        while (first < length - 1 && at[first] < at[i] - radius) sum -= in[first++];
        while (end < length && at[end] < at[i] + radius) sum += in[end++];
        const int count = end - first;
        out[i] = sum * (count <= 100 ? reciprocal[count] : 1.0f / count);
    }
}

}  // namespace

void dtfFilterMat(const cv::Mat& guide, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR) {
    cv::Mat g, values;
    guide.convertTo(g, CV_32F);
    image->convertTo(values, CV_32F);
    const int rows = g.rows, cols = g.cols;
    const float k = sigmaS / sigmaR;
    cv::Mat alongRows(rows, cols, CV_32F), downCols(cols, rows, CV_32F), turned(cols, rows, CV_32F);
    for (int y = 0; y < rows; ++y) {
        const float* row = g.ptr<float>(y);
        const float* above = y ? g.ptr<float>(y - 1) : row;
        float* at = alongRows.ptr<float>(y);
        for (int x = 0; x < cols; ++x) {
            // With k = 2, a difference of 3 levels moves the coordinate on by 1 + 2 * 3 = 7.
            at[x] = x ? at[x - 1] + (1 + k * std::fabs(row[x] - row[x - 1])) : 1;
            // Stored turned, so that a column's coordinates lie in one row of memory.
            float* down = downCols.ptr<float>(x);
            down[y] = y ? down[y - 1] + (1 + k * std::fabs(row[x] - above[x])) : 1;
        }
    }
    std::vector<float> line(std::max(rows, cols));
    auto pass = [&](const cv::Mat& in, const cv::Mat& at, float radius, cv::Mat* out) {
        for (int y = 0; y < in.rows; ++y) {
            filterFloatLine(in.ptr<float>(y), at.ptr<float>(y), in.cols, radius, line.data());
            // Writing each line as a column turns the image; the second pass turns it back.
            for (int x = 0; x < in.cols; ++x) out->at<float>(x, y) = line[x];
        }
    };
    for (uint32_t i = 1; i <= iterations; ++i) {
        const float radius = dtfExactRadius(i, iterations, sigmaS);
        pass(values, alongRows, radius, &turned);
        pass(turned, downCols, radius, &values);
    }
    values.convertTo(*image, image->type());
}
