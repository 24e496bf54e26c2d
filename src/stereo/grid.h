// The matching grid: which image rows and columns are compared, and the main view sampled at them.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/large_memory.h"
#include "stereo/level_params.h"

struct StereoGrid {
    int imageRows = 0, imageCols = 0, rows = 0, cols = 0;
    std::vector<int16_t> rowToGrid, colToGrid;  // an entry for each image row and column
    std::vector<int16_t> gridToRow, gridToCol;  // an entry for each grid row and column
    int columnStep = 1;                         // image columns from one grid column to the next, rounded
    int yDiv = 1, yMul = 1, xDiv = 1, xMul = 1;

    bool everyColumn() const { return cols == imageCols && columnStep == 1; }
};

// A multiplier of 0, or above its divisor, gives a grid without cells. Sizes up to 32767.
StereoGrid stereoBuildGridTables(int H, int W, const StereoLevelParams& p);

// The pair as the matcher gets it.
struct StereoViews {
    cv::Mat_<uint8_t> main;
    cv::Mat_<cv::Vec2b> mainChroma;  // half size, V before U
    cv::Mat_<uint8_t> second;
    cv::Rect roi;  // the main view's place in the second view's plane
};

// The main view at the grid's cells.
struct GridImage {
    cv::Mat_<uint8_t> channels[3];  // blue, green, red
    cv::Mat_<uint8_t> gray;         // the luma

    void create(int rows, int cols) {
        for (cv::Mat_<uint8_t>& channel : channels) channel = newImage({cols, rows}, CV_8U);
        gray = newImage({cols, rows}, CV_8U);
    }
};
// Fills the rows [first, end) of an image of the grid's size.
void stereoSampleGrid(const StereoViews& views, const StereoGrid& grid, int first, int end, GridImage* image);
