// Winner and left-right check, a row at a time.
#include "stereo/selection.h"

#include <cstdlib>
#include <vector>

// Direct neighbours of the winner are skipped, as they tend to be nearly as cheap. Costs 90, 40,
// 50, 60 give best = 1 and second = 60, so the confidence is 20 * 16384 / 40 = 8192.
int stereoSelectBest(const int16_t* costs, int D, int worst, uint16_t* confidence) {
    const int best = static_cast<int>(std::min_element(costs, costs + D) - costs);
    int second = worst;
    for (int j = 0; j < best - 1; ++j) second = std::min<int>(second, costs[j]);
    for (int j = best + 2; j < D; ++j) second = std::min<int>(second, costs[j]);
    *confidence = stereoConfidence(costs[best], second);
    return best;
}

void stereoSelectRightRow(const int16_t* costs, int16_t* out, const StereoGrid& grid, const DisparityRange& range,
                          int worst) {
    for (int k = 0; k < grid.cols; ++k) {
        const int x = grid.gridToCol[k];
        // Both limits keep column x + dmin + i inside the image. With dmin = -15 and x = 5, low is
        // 10, which is column 0.
        const int high = std::min(grid.imageCols - 1 - range.dmin - x, range.D - 1);
        const int low = std::max(-x - range.dmin, 0);
        int best = -1, cost = worst;
        // Downwards from the largest disparity, so that equal costs go to the larger one, as in
        // stereoSelectBest.
        for (int i = high; i >= low; --i) {
            const int c = costs[size_t(grid.colToGrid[x + range.dmin + i]) * range.D + range.D - 1 - i];
            if (c < cost) {
                cost = c;
                best = i;
            }
        }
        out[k] = static_cast<int16_t>(16 * (range.dmin + best));  // best is -1 without one: kNoMatch
    }
}

void stereoMarkLeftRightRow(const int16_t* left, const int16_t* right, int16_t* out, const StereoGrid& grid,
                            const DisparityRange& range, int tolerance) {
    const int width = grid.imageCols;
    std::vector<uint8_t> pointedAt(width);
    for (int x = 0; x < width; ++x) {
        const int d = right[grid.colToGrid[x]] >> 4;
        // The mark for no match lies below dmin and points nowhere.
        if (d >= range.dmin && x + d >= 0 && x + d < width) pointedAt[x + d] = 1;
    }
    const int16_t occluded = markOf(kOccluded, range.dmin);
    const int16_t mismatched = markOf(kMismatched, range.dmin);
    for (int k = 0; k < grid.cols; ++k) {
        // A winner of 160 at x = 100 looks at column 90 of the second view. If that says 7 and
        // tolerance is 2, the cell is marked: mismatched if pointedAt[100] is set, else occluded.
        const int d = left[k] >> 4, x = grid.gridToCol[k], other = x - d;
        if (other < 0 || other >= width)
            out[k] = occluded;
        else if (std::abs((right[grid.colToGrid[other]] >> 4) - d) > tolerance)
            out[k] = pointedAt[x] ? mismatched : occluded;
    }
}
