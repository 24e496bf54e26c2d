// Index tables of the matching grid, and the main view sampled through them.
#include "stereo/grid.h"

#include <algorithm>

#include "stereo/image_filters.h"

namespace {

// Of every `div` image lines the grid keeps the first `mul`.
void lineTables(int lines, int gridLines, int div, int mul, std::vector<int16_t>* toGrid,
                std::vector<int16_t>* toLine) {
    toGrid->resize(lines);
    toLine->resize(gridLines);
    const int covered = mul > 0 ? gridLines / mul * div : 0;
    for (int i = 0; i < lines; ++i)
        (*toGrid)[i] = static_cast<int16_t>(i < covered ? i / div * mul + std::min(i % div, mul - 1) : gridLines - 1);
    for (int j = 0; j < gridLines; ++j) (*toLine)[j] = static_cast<int16_t>(j / mul * div + j % mul);
}

// An incomplete group at the end adds no grid lines.
int gridLines(int lines, int div, int mul) { return mul > 0 && div >= mul ? lines / div * mul : 0; }

void doublePairs(const cv::Vec2b* pairs, int count, uint8_t* __restrict first, uint8_t* __restrict second) {
    for (int i = 0; i < count; ++i) {
        first[2 * i] = first[2 * i + 1] = pairs[i][0];
        second[2 * i] = second[2 * i + 1] = pairs[i][1];
    }
}

}  // namespace

StereoGrid stereoBuildGridTables(int H, int W, const StereoLevelParams& p) {
    StereoGrid grid;
    grid.imageRows = H;
    grid.imageCols = W;
    grid.rows = gridLines(H, p.yDiv, p.yMul);
    grid.cols = gridLines(W, p.xDiv, p.xMul);
    lineTables(H, grid.rows, p.yDiv, p.yMul, &grid.rowToGrid, &grid.gridToRow);
    lineTables(W, grid.cols, p.xDiv, p.xMul, &grid.colToGrid, &grid.gridToCol);
    grid.yDiv = p.yDiv;
    grid.yMul = p.yMul;
    grid.xDiv = p.xDiv;
    grid.xMul = p.xMul;
    // Rounded to the nearest: 7 over 2 gives 4, but 4 over 3 gives 1 although columns are skipped,
    // which is why everyColumn() compares the column counts too.
    grid.columnStep = p.xMul > 0 ? (p.xDiv + p.xMul / 2) / p.xMul : 0;
    return grid;
}

void stereoSampleGrid(const StereoViews& views, const StereoGrid& grid, int first, int end, GridImage* image) {
    std::vector<uint8_t> cb(grid.cols), cr(grid.cols);
    for (int y = first; y < end; ++y) {
        const int row = grid.gridToRow[y];
        const uint8_t* luma = views.main[row];
        // An odd last row or column shares the chroma of the one before it.
        const cv::Vec2b* chroma = views.mainChroma[std::min(row / 2, views.mainChroma.rows - 1)];
        const int lastPair = views.mainChroma.cols - 1;
        uint8_t* gray = image->gray[y];
        int k = 0;
        if (grid.everyColumn()) {
            std::copy(luma, luma + grid.cols, gray);
            // Whole pairs go the quick way, and the loop below takes the rest: of 9 columns with 4
            // chroma pairs, 8 are done here and the last one reuses pair 3.
            k = std::min(grid.cols / 2, lastPair + 1) * 2;
            // V comes first in each pair, so it goes to cr.
            doublePairs(chroma, k / 2, cr.data(), cb.data());
        }
        for (; k < grid.cols; ++k) {
            const int column = grid.gridToCol[k];
            const cv::Vec2b& pair = chroma[std::min(column / 2, lastPair)];
            gray[k] = luma[column];
            cr[k] = pair[0];
            cb[k] = pair[1];
        }
        stereoYCbCrToBgrRow(gray, cb.data(), cr.data(), grid.cols, image->channels[0][y], image->channels[1][y],
                            image->channels[2][y]);
    }
}
