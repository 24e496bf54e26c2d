// The cells of the matching grid that image pixels lie on, as the depth guide counts them: the nearest one, where the
// matcher takes the one before.
#pragma once

#include <algorithm>
#include <vector>

#include "stereo/optional/depth_guide.h"

constexpr int kPlainTexture = 9;  // cells with no more than this are the sensor's to judge

class GuideCells {
public:
    explicit GuideCells(const StereoGrid& grid)
        : rows_(nearest(grid.imageRows, grid.rows, grid.yDiv, grid.yMul)),
          columns_(nearest(grid.imageCols, grid.cols, grid.xDiv, grid.xMul)), last_(grid.rows) {
        for (int y = 0; y < grid.imageRows; ++y) last_[rows_[y]] = y;
    }
    int row(int y) const { return rows_[y]; }
    int column(int x) const { return columns_[x]; }
    int lastImageRow(int row) const { return last_[row]; }

private:
    static std::vector<int> nearest(int lines, int gridLines, int div, int mul) {
        std::vector<int> cells(lines);
        for (int i = 0; i < lines; ++i) cells[i] = std::min((2 * mul * i + div) / (2 * div), gridLines - 1);
        return cells;
    }
    std::vector<int> rows_, columns_, last_;
};

// Calls use(y, x, disparity) for each image pixel, row by row. The disparity is the cell's own and may be changed.
template <class Result, class Use>
void guidePixels(Result& result, const DepthGuide& guide, const Use& use) {
    const GuideCells cells(result.grid);
    for (int y = 0; y < guide.range.rows; ++y)
        for (int x = 0; x < guide.range.cols; ++x) use(y, x, result.disparity.checked(cells.row(y), cells.column(x)));
}
