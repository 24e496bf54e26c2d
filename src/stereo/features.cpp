// Census bits and derivatives of both views, and their plain comparison over all disparities.
#include "stereo/features.h"

#include <algorithm>
#include <cstdlib>
#include <opencv2/imgproc.hpp>

#include "platform/large_memory.h"
#include "stereo/image_filters.h"
#include "stereo/parallel_items.h"

namespace {

// Describes the pixels of both views by bit planes, by a capped derivative or by both, depending
// on the cost mode, and turns the differences into one byte of cost per grid cell and disparity.
// stereoMatchFeatures first finds the columns of the second view that the search can reach, then
// collects row passes and runs them together; mode 8 computes its planes at once instead. The
// planes have grid rows but full image columns, with mirrored columns where the second view ends,
// so stereoCostVolume can read a run of neighbouring bytes without testing for borders.
constexpr int kSlopeCap = 31;

// The part of the second view that the search can reach, and how many columns are missing on each side.
struct Reach {
    // In the second view's coordinates, whereas `origin` counts in the widened plane, made-up
    // columns included.
    cv::Rect existing;
    int missingLeft, missingRight;
    int origin;
};

// With dmax 20, dmin -5 and a roi at x = 8, 100 wide, in a view of 110 columns, 20 columns are
// wanted on the left and 5 on the right. Only 8 and 2 exist, so 12 and 3 are made up and the roi
// begins at plane column 20, the origin. The roi must lie inside the second view, or the counts
// turn negative.
Reach reachOf(const cv::Size& second, const cv::Rect& roi, const DisparityRange& range) {
    const int left = std::max(range.dmax(), 0), right = std::max(-range.dmin, 0);
    const int copyLeft = std::min(left, roi.x), copyRight = std::min(right, second.width - roi.x - roi.width);
    return {cv::Rect(roi.x - copyLeft, roi.y, copyLeft + roi.width + copyRight, roi.height), left - copyLeft,
            right - copyRight, left};
}

// Rows with columns to be made up beside them.
cv::Mat_<uint8_t> widePlane(int rows, int cols, const Reach& reach) {
    return newImage({reach.missingLeft + cols + reach.missingRight, rows}, CV_8U);
}

// Makes up columns on both sides of a row, which begins at `first`.
void mirrorMargins(uint8_t* first, int width, int left, int right) {
    for (int x = -left; x < 0; ++x) first[x] = first[mirrored(x, width)];
    for (int x = width; x < width + right; ++x) first[x] = first[mirrored(x, width)];
}
// Takes the start of the widened row; the real pixels begin missingLeft further on.
void mirrorMargins(uint8_t* row, int width, const Reach& reach) {
    mirrorMargins(row + reach.missingLeft, width, reach.missingLeft, reach.missingRight);
}

// Shifts the earlier bits up and puts the new one lowest. Equal brightness counts as 0.
void appendBits(const uint8_t* pixel, const uint8_t* neighbour, uint8_t* __restrict bits, int count) {
    for (int x = 0; x < count; ++x) bits[x] = static_cast<uint8_t>(2 * bits[x] + (pixel[x] > neighbour[x]));
}

// One bit for each neighbour in a window around the pixel: the pixel is brighter.
RowPass census(const cv::Mat_<uint8_t>& view, const Reach& reach, const StereoGrid& grid, int radiusX, int radiusY,
               std::vector<cv::Mat_<uint8_t>>* planes) {
    // Radii 2 and 2 give 5 x 5 - 1 = 24 neighbours in 3 planes; radii 3 and 4 give 7 x 9 - 1 = 62
    // in 8 planes, the last one holding 6 bits.
    const int cols = view.cols, pitch = cols + 2 * radiusX, neighbours = (2 * radiusX + 1) * (2 * radiusY + 1) - 1;
    for (int i = 0; i < neighbours; i += 8) planes->push_back(widePlane(grid.rows, cols, reach));
    // The pass runs later. It copies the view's header but refers to the grid and to the vector of
    // planes, so both must stay in place until it has run.
    return {grid.rows, [=, &grid](int first, int end) {
                std::vector<uint8_t> window(size_t(pitch) * (2 * radiusY + 1));  // rows with mirrored margins
                auto line = [&](int r) { return window.data() + (r + radiusY) * pitch + radiusX; };
                for (int y = first; y < end; ++y) {
                    for (int r = -radiusY; r <= radiusY; ++r) {
                        std::copy_n(view[mirrored(grid.gridToRow[y] + r, view.rows)], cols, line(r));
                        mirrorMargins(line(r), cols, radiusX, radiusX);
                    }
                    int i = 0;
                    for (int r = -radiusY; r <= radiusY; ++r)
                        for (int c = -radiusX; c <= radiusX; ++c) {
                            if (r == 0 && c == 0) continue;
                            uint8_t* bits = (*planes)[i / 8][y] + reach.missingLeft;
                            // Eight appended bits would push old contents out, but a last plane
                            // with only six would keep two stale bits without this.
                            if (i % 8 == 0) std::fill(bits, bits + cols, uint8_t(0));
                            appendBits(line(0), line(r) + c, bits, cols);
                            ++i;
                        }
                    for (auto& plane : *planes) mirrorMargins(plane[y], cols, reach);
                }
            }};
}

// The first and the last grid row mirror their neighbour row, even where the image has another one.
RowPass slopes(const cv::Mat_<uint8_t>& view, const Reach& reach, const StereoGrid& grid, cv::Mat_<uint8_t>* plane) {
    *plane = widePlane(grid.rows, view.cols, reach);
    return {grid.rows, [=, &grid](int first, int end) {
                for (int y = first; y < end; ++y) {
                    const int row = grid.gridToRow[y];
                    const int above = mirrored(y == 0 ? row + 1 : row - 1, view.rows);
                    const int below = mirrored(y == grid.rows - 1 ? row - 1 : row + 1, view.rows);
                    uint8_t* out = (*plane)[y];
                    stereoXPrefilterRow(view[above], view[row], view[below], out + reach.missingLeft, view.cols,
                                        kSlopeCap);
                    mirrorMargins(out, view.cols, reach);
                }
            }};
}

// Two bits for each neighbour: it is at least as bright, and its derivative lies on the other side of the local mean.
std::vector<cv::Mat_<uint8_t>> gradientSignCensus(ParallelEngine* pool, const cv::Mat& view, const Reach& reach,
                                                  const StereoGrid& grid) {
    cv::Mat_<uint8_t> padded;
    // The view can be a cutout of a larger image. BORDER_ISOLATED makes OpenCV mirror the cutout's
    // own pixels instead of taking the ones around it. From here on, coordinates in the padded
    // image are 2 higher.
    cv::copyMakeBorder(view, padded, 2, 2, 2, 2, cv::BORDER_REFLECT_101 | cv::BORDER_ISOLATED);
    const cv::Mat_<int16_t> slope = stereoSobelX16(pool, padded), mean = stereoBoxMeanS16(pool, slope, 2);
    std::vector<cv::Point> neighbours;
    for (int y = -2; y <= 2; ++y)
        for (int x = -2; x <= 2; ++x)
            if (x || y) neighbours.emplace_back(x, y);
    std::vector<cv::Mat_<uint8_t>> planes;
    // 24 neighbours at two bits each, four neighbours to a byte, make 6 planes and at most 48
    // differing bits.
    for (size_t i = 0; i < neighbours.size(); i += 4) planes.push_back(widePlane(grid.rows, view.cols, reach));
    runBands(pool, freeBands(pool, grid.rows), grid.rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            const int row = grid.gridToRow[y] + 2;
            for (int x = 0; x < view.cols; ++x) {
                const int own = slope(row, x + 2) - mean(row, x + 2);
                for (size_t i = 0; i < neighbours.size(); ++i) {
                    const int r = row + neighbours[i].y, c = x + 2 + neighbours[i].x;
                    const int brighter = padded(r, c) >= padded(row, x + 2);
                    // Both derivatives are measured against the mean at the centre pixel, not at
                    // the neighbour. If either equals that mean the product is 0 and the bit stays
                    // clear.
                    const int opposite = (slope(r, c) - mean(row, x + 2)) * own < 0;
                    uint8_t& out = planes[i / 4](y, reach.missingLeft + x);
                    // The first of four neighbours overwrites the byte, so the planes need no
                    // clearing.
                    out = static_cast<uint8_t>((i % 4 ? out * 4 : 0) + brighter * 2 + opposite);
                }
            }
            for (auto& plane : planes) mirrorMargins(plane[y], view.cols, reach);
        }
    });
    return planes;
}

// Adds up bits in pairs, then in fours, then both halves: 0xB5 becomes 0x65, 0x32 and finally 5.
int bitCount(uint8_t v) {
    v = static_cast<uint8_t>(v - ((v >> 1) & 0x55));
    v = static_cast<uint8_t>((v & 0x33) + ((v >> 2) & 0x33));
    return (v + (v >> 4)) & 0x0F;
}

}  // namespace

// The highest costs follow from the features: mode 7 weighs 24 bits by 4 and adds a slope
// difference of up to 62, which makes 158 and still fits a byte.
const CostMode* stereoCostMode(int mode) {
    static constexpr CostMode modes[] = {
        {1, 24, 12, 4}, {2, 62, 40, 10}, {3, 62, 36, 8}, {7, 158, 80, 20}, {8, 48, 24, 8}};
    for (const CostMode& m : modes)
        if (m.mode == mode) return &m;
    return nullptr;
}

MatchFeatures stereoMatchFeatures(ParallelEngine* pool, const cv::Mat_<uint8_t>& mainMean,
                                  const cv::Mat_<uint8_t>& secondMean, const cv::Rect& roi, const StereoGrid& grid,
                                  const DisparityRange& range, int costMode) {
    const Reach none = {cv::Rect(0, 0, mainMean.cols, mainMean.rows), 0, 0, 0};
    const Reach reach = reachOf(secondMean.size(), roi, range);
    MatchFeatures features;
    features.origin = reach.origin;
    std::vector<RowPass> passes;
    // The passes keep pointers into `features`, so they must finish before it is returned. A mode
    // that matches no case leaves the planes empty, and the cost volume is then all zeros.
    auto describe = [&](const cv::Mat_<uint8_t>& view, const Reach& r, ViewFeatures* f) {
        const cv::Mat_<uint8_t> part = view(r.existing);
        if (costMode == 1 || costMode == 7) passes.push_back(census(part, r, grid, 2, 2, &f->bits));
        if (costMode == 2) passes.push_back(census(part, r, grid, 3, 4, &f->bits));
        if (costMode == 8) f->bits = gradientSignCensus(pool, part, r, grid);
        if (costMode == 3 || costMode == 7) passes.push_back(slopes(part, r, grid, &f->slope));
    };
    describe(mainMean, none, &features.main);
    describe(secondMean, reach, &features.second);
    runTogether(pool, passes);
    features.bitWeight = costMode == 7 ? 4 : 1;
    return features;
}

Buffer<uint8_t> stereoCostVolume(ParallelEngine* pool, const MatchFeatures& f, const StereoGrid& grid,
                                 const DisparityRange& range) {
    const int D = range.D;
    Buffer<uint8_t> volume(size_t(grid.rows) * grid.cols * D);
    runBands(pool, freeBands(pool, grid.rows), grid.rows, 1, [&](int, int first, int end) {
        // Each band starts at its own first cell and writes on from there, so bands never share
        // bytes. Widening to size_t first keeps the product from overflowing int.
        uint8_t* __restrict costs = volume.data() + size_t(first) * grid.cols * D;
        for (int y = first; y < end; ++y) {
            for (int k = 0; k < grid.cols; ++k, costs += D) {
                // Index 0 is the largest disparity, and each further index is one less. With x =
                // 30, dmax 20 and origin 20, `other` is 30; index 5 reads column 35, which is
                // disparity 15.
                const int x = grid.gridToCol[k], other = x - range.dmax() + f.origin;
                std::fill(costs, costs + D, uint8_t(0));
                for (size_t i = 0; i < f.main.bits.size(); ++i) {
                    const uint8_t own = f.main.bits[i](y, x), *theirs = f.second.bits[i][y] + other;
                    for (int j = 0; j < D; ++j)
                        costs[j] = static_cast<uint8_t>(costs[j] + f.bitWeight * bitCount(own ^ theirs[j]));
                }
                if (!f.main.slope.empty()) {
                    const uint8_t own = f.main.slope(y, x), *theirs = f.second.slope[y] + other;
                    for (int j = 0; j < D; ++j) costs[j] = static_cast<uint8_t>(costs[j] + std::abs(own - theirs[j]));
                }
            }
        }
    });
    return volume;
}
