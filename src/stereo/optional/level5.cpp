// Level 5: level 3 over an image pyramid. The aggregated costs of the smaller images steady those of the full grid.
#include <algorithm>
#include <vector>

#include "stereo/optional/gray_pyramid.h"
#include "stereo/optional/levels.h"
#include "stereo/scanlines.h"

namespace {

// Weights of up to five scales, the finest first.
constexpr float kWeights[5][5] = {{1},
                                  {2 / 3.0f, 1 / 3.0f},
                                  {5 / 8.0f, 2 / 8.0f, 1 / 8.0f},
                                  {13 / 21.0f, 5 / 21.0f, 2 / 21.0f, 1 / 21.0f},
                                  {34 / 55.0f, 13 / 55.0f, 5 / 55.0f, 2 / 55.0f, 1 / 55.0f}};

// Below 16 disparities there is one scale, then one more at 16, 32, 64 and 128, up to five. With D
// = 64 the loop passes 64 and 32 and ends at four. This leaves even the coarsest scale at least 8
// disparities.
int scalesFor(int D) {
    if (D < 16) return 1;
    int scales = 2;
    for (; D > 31 && scales < 5; D /= 2) ++scales;
    return scales;
}

// The aggregated costs of one scale.
struct ScaleCosts {
    StereoGrid grid;
    int D, reduction;  // reduction: image lines of the main view for one of this scale
    Buffer<int16_t> sums;

    const int16_t* at(int row, int column) const {
        const int y = std::min(row / reduction, grid.rows - 1), x = std::min(column / reduction, grid.cols - 1);
        return sums.data() + (size_t(y) * grid.cols + x) * D;
    }
};

// The same steps for every scale, the full grid included, so that the sums can be mixed: costs,
// averaging over the arms, then scanlines with the prices of the cost mode.
ScaleCosts aggregate(const LevelRun& run, const GridImage& image, const MatchFeatures& features,
                     const SupportArms& arms, const StereoGrid& grid, const DisparityRange& range, int reduction) {
    const CostMode& mode = *stereoCostMode(run.params.costMode);
    Buffer<uint8_t> costs = stereoCostVolume(run.pool, features, grid, range);
    stereoCrossAggregate(run.pool, costs, arms, range.D);
    return {grid, range.D, reduction,
            stereoScanlineSums(run.pool, costs, image.gray, range.D, {mode.smallStep, mode.jump})};
}

// The main view's channels and the second view, halved again and again.
struct PyramidLevel {
    cv::Mat_<uint8_t> channels[3], second;
    int reduction = 1;

    // Replaces the images by new ones, so copies of the old headers taken earlier keep their
    // pixels.
    void halve(ParallelEngine* pool) {
        for (auto& channel : channels) channel = stereoPyrDownGray(pool, channel);
        second = stereoPyrDownGray(pool, second);
        reduction *= 2;
    }
};

std::vector<ScaleCosts> coarseScales(const LevelRun& run, int count) {
    const StereoLevelParams& p = run.params;
    const StereoLevelParams everyPixel = {p.level, p.costMode, 0, 0, 1, 1, 1, 1};
    // Image lines or columns for one of the matching grid, the larger of the two.
    const int step = std::max(p.yDiv / p.yMul, p.xDiv / p.xMul);
    PyramidLevel level;
    const StereoGrid fullGrid = stereoBuildGridTables(run.views.main.rows, run.views.main.cols, everyPixel);
    GridImage full;
    full.create(fullGrid.rows, fullGrid.cols);
    stereoSampleGrid(run.views, fullGrid, 0, fullGrid.rows, &full);
    std::copy(std::begin(full.channels), std::end(full.channels), level.channels);
    level.second = run.views.second;
    // Halves at least once and goes on until the image is no finer than the grid: a step of 4
    // starts at a quarter of the size.
    do level.halve(run.pool);
    while (level.reduction < step);

    std::vector<ScaleCosts> scales;
    for (int j = 1; j <= count; ++j, level.halve(run.pool)) {
        const int rows = level.channels[0].rows, cols = level.channels[0].cols;
        // A small image may run out before all scales are done. The list is then shorter, and
        // blend() picks its weights by the list's length.
        if (rows < 1 || cols < 1) break;
        GridImage image;
        std::copy(std::begin(level.channels), std::end(level.channels), image.channels);
        image.gray = stereoBgrToGray(image.channels);
        const StereoGrid grid = stereoBuildGridTables(rows, cols, everyPixel);
        // The range shrinks with each scale: 64 disparities become 32, 16 and 8.
        const DisparityRange range = {run.range.dmin >> j, run.range.D >> j};
        // Halving may have cost the second view more than the main one.
        const cv::Rect roi(std::min(run.views.roi.x / level.reduction, level.second.cols - cols),
                           std::min(run.views.roi.y / level.reduction, level.second.rows - rows), cols, rows);
        const MatchFeatures features =
            stereoMatchFeatures(run.pool, image.gray, level.second, roi, grid, range, p.costMode);
        scales.push_back(
            aggregate(run, image, features, stereoSupportArms(run.pool, image), grid, range, level.reduction));
    }
    return scales;
}

// Adds the weighted costs of the coarse scales to those of the full grid.
void blend(const LevelRun& run, ScaleCosts& fine, const std::vector<ScaleCosts>& coarse) {
    // The row is chosen by the number of coarse scales, at most four, and its first weight is the
    // full grid's. Two of them give 5/8, 2/8 and 1/8. Each row adds up to 1, so the mix is a mean
    // and still fits 16 bits.
    const float* weights = kWeights[coarse.size()];
    runBands(run.pool, freeBands(run.pool, fine.grid.rows), fine.grid.rows, 1, [&](int, int first, int end) {
        std::vector<float> sum(fine.D);
        for (int y = first; y < end; ++y)
            for (int k = 0; k < fine.grid.cols; ++k) {
                std::fill(sum.begin(), sum.end(), 0.0f);
                for (size_t s = 0; s < coarse.size(); ++s) {
                    // Grid cells are turned into image positions first, since the scales have
                    // nothing but the image in common.
                    const int16_t* costs = coarse[s].at(fine.grid.gridToRow[y], fine.grid.gridToCol[k]);
                    for (int i = 0; i < fine.D; ++i)
                        sum[i] += weights[s + 1] * costs[std::min(i / coarse[s].reduction, coarse[s].D - 1)];
                }
                // Changed in place: each band writes its own rows only, and the coarse sums are
                // just read.
                int16_t* own = fine.sums.data() + (size_t(y) * fine.grid.cols + k) * fine.D;
                for (int i = 0; i < fine.D; ++i) own[i] = static_cast<int16_t>(sum[i] + weights[0] * own[i] + 0.5f);
            }
    });
}

}  // namespace

uint32_t stereoRunLevel5(const LevelRun& run) {
    StereoResult& r = *run.result;
    // One less than the number of scales, because the full grid is the finest of them.
    const std::vector<ScaleCosts> coarse = coarseScales(run, scalesFor(run.range.D) - 1);

    const PreparedViews views = stereoPrepareViews(run);
    ScaleCosts fine = aggregate(run, views.image, views.features, views.arms, r.grid, run.range, 1);
    // With fewer than 16 disparities there is no coarse scale, and the full grid's sums are used
    // unchanged.
    if (!coarse.empty()) blend(run, fine, coarse);
    stereoSelectAggregated(run.pool, fine.sums, r.grid, run.range, 32767, &r.disparity);
    stereoCleanDisparity(run, views.arms);
    return QVX_OK;
}
