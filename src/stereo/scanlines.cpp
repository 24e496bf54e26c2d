// The four directions one after the other into one volume of 16-bit sums.
#include "stereo/scanlines.h"

#include <cstdlib>
#include <vector>

#include "core/scan_line.h"

namespace {

// Walks one path and adds its costs to the sums. The first cell has no predecessor and keeps its costs.
class Path {
public:
    // Two rows of path costs, each of D entries with a border entry on either side. With D = 32
    // they lie at 1 to 32 and 35 to 66 of 68 entries.
    Path(int D, const ScanlinePrices& prices) : D_(D), prices_(prices), lines_(2 * (D + 2), kScanLineBorder) {}

    // cells: how many; stride: entries from one to the next, in the volumes and in the gray image.
    void walk(const uint8_t* costs, int16_t* sums, const uint8_t* gray, int cells, ptrdiff_t stride,
              ptrdiff_t grayStride) {
        int16_t *previous = lines_.data() + 1, *current = previous + D_ + 2;
        int16_t least = 0;
        // The row still holds costs from the walk before; clearing it lets one Path serve many
        // walks.
        std::fill(previous, previous + D_, int16_t(0));
        for (int i = 0; i < cells; ++i, costs += stride, sums += stride, gray += grayStride) {
            // Minus grayStride leads back to the cell just visited, whichever way the path runs.
            // At i = 0 that could lie outside the image, so it isn't read.
            const int step = i ? std::abs(gray[0] - gray[-grayStride]) : 0;
            // With prices 10 and 30, a gray step of 10 makes a jump cost 10 + 20 / 2 = 20, and one
            // of 50 makes it 15.
            least = scanLineStep(previous, least, costs, current, D_, static_cast<int16_t>(prices_.smallStep),
                                 static_cast<int16_t>(prices_.jumpAcross(step)));
            for (int j = 0; j < D_; ++j) sums[j] = static_cast<int16_t>(sums[j] + current[j]);
            std::swap(previous, current);
        }
    }

private:
    int D_;
    ScanlinePrices prices_;
    std::vector<int16_t> lines_;
};

}  // namespace

Buffer<int16_t> stereoScanlineSums(ParallelEngine* pool, const Buffer<uint8_t>& costs, const cv::Mat_<uint8_t>& gray,
                                   int D, const ScanlinePrices& prices) {
    const int rows = gray.rows, cols = gray.cols;
    const ptrdiff_t row = ptrdiff_t(cols) * D;
    Buffer<int16_t> sums(costs.size());
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        Path path(D, prices);
        // The walks only add, and the column pass adds to what this one leaves, so each band
        // clears its rows first.
        std::fill(sums.data() + first * row, sums.data() + end * row, int16_t(0));
        for (int y = first; y < end; ++y) {
            // First entry of the row's last cell. The stride back is -D, but the entries within a
            // cell still run upwards.
            const ptrdiff_t last = y * row + row - D;
            path.walk(costs.data() + y * row, sums.data() + y * row, gray[y], cols, D, 1);
            path.walk(costs.data() + last, sums.data() + last, gray[y] + cols - 1, cols, -D, -1);
        }
    });
    runBands(pool, freeBands(pool, cols), cols, 1, [&](int, int first, int end) {
        Path path(D, prices);
        // Rows of the image may be padded, so the way to the next one is step1, not cols.
        const ptrdiff_t step = gray.step1();
        for (int x = first; x < end; ++x) {
            const ptrdiff_t top = ptrdiff_t(x) * D, bottom = (rows - 1) * row + top;
            path.walk(costs.data() + top, sums.data() + top, gray[0] + x, rows, row, step);
            path.walk(costs.data() + bottom, sums.data() + bottom, gray[rows - 1] + x, rows, -row, -step);
        }
    });
    return sums;
}

void stereoSelectAggregated(ParallelEngine* pool, const Buffer<int16_t>& sums, const StereoGrid& grid,
                            const DisparityRange& range, int worst, DisparityPlanes* out) {
    runBands(pool, freeBands(pool, grid.rows), grid.rows, 1, [&](int, int first, int end) {
        std::vector<int16_t> right(grid.cols);
        for (int y = first; y < end; ++y) {
            const int16_t* costs = sums.data() + size_t(y) * grid.cols * range.D;
            for (int k = 0; k < grid.cols; ++k) {
                const int best = stereoSelectBest(costs + size_t(k) * range.D, range.D, worst, &out->confidence(y, k));
                // Entry 0 is dmax: with dmin = -15 and D = 32, a best of 6 gives 16 * (16 - 6) =
                // 160.
                out->raw(y, k) = out->checked(y, k) = static_cast<int16_t>(16 * (range.dmax() - best));
            }
            stereoSelectRightRow(costs, right.data(), grid, range, worst);
            stereoMarkLeftRightRow(out->raw[y], right.data(), out->checked[y], grid, range, grid.columnStep);
        }
    });
}

// raw must still hold whole disparities, so this runs once, after the selection. With dmax = 16, a
// raw of 160 is entry 6; costs 20, 10, 14 around it give a shift of -76 and a raw of 156, which is
// 9.75.
void stereoRefineWinners(ParallelEngine* pool, const Buffer<uint8_t>& costs, const DisparityRange& range,
                         DisparityPlanes* out) {
    forRows(pool, out->raw.rows, [&](int y) {
        int16_t* raw = out->raw[y];
        const uint8_t* cell = costs.data() + size_t(y) * out->raw.cols * range.D;
        for (int x = 0; x < out->raw.cols; ++x, cell += range.D)
            raw[x] = stereoDisparityBetween([&](int j) { return int(cell[j]); }, range.dmax() - raw[x] / 16, range);
    });
}
