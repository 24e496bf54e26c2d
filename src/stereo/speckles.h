// Removes small islands from a disparity map: cells joined to each other by small steps but to nothing else.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

struct SpeckleRule {
    int dmin;     // values of 16 * dmin and below belong to no island; removed cells get the mark kSpeckle
    int maxSize;  // cells of the largest island that goes
    int maxStep;  // between neighbours of one island, in 1/16 disparities
};

struct SpeckleFrame {
    int top, bottom, left, right;
};

// With a pool the map is cut into four bands of equal height, and an island that crosses a cut counts as two.
void stereoFilterSpeckles(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SpeckleRule& rule);

// Spares cells with at least this much texture; they still count for the size of their island.
void stereoFilterSpecklesTextured(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const cv::Mat_<uint8_t>& texture,
                                  int textureThreshold, const SpeckleRule& rule);

// Only cells of a frame along the map's edges are removed, but their islands may reach inside.
void stereoFilterSpecklesBorder(cv::Mat_<int16_t>& disparity, const SpeckleFrame& frame, const SpeckleRule& rule);
