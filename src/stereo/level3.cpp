// Level 3, the one that photographs use: census costs, means over support regions, four-direction scan lines.
#include <algorithm>

#include "stereo/features.h"
#include "stereo/image_filters.h"
#include "stereo/matcher.h"
#include "stereo/photo_scanlines.h"
#include "stereo/region_costs.h"
#include "stereo/regions.h"
#include "stereo/scanlines.h"
#include "stereo/speckles.h"

void stereoCleanDisparity(const LevelRun& run, const SupportArms& arms) {
    StereoResult& r = *run.result;
    const int margin = std::max(r.grid.rows / 32, 15);
    const SpeckleFrame frame = {margin, margin, margin + std::max(run.range.dmax(), 0),
                                margin - std::min(run.range.dmin, 0)};
    const SpeckleRule speckles = {run.range.dmin, 64, 32};
    stereoRegionVote(run.pool, r.disparity.checked, arms, run.range, 2);
    stereoFilterSpecklesBorder(r.disparity.checked, frame, speckles);
    stereoFilterSpecklesTextured(run.pool, r.disparity.checked, r.texture, 12, speckles);
}

uint32_t stereoRunLevel3(const LevelRun& run) {
    StereoResult& r = *run.result;
    const CostMode& mode = *stereoCostMode(run.params.costMode);
    r.mainMean = stereoBoxMean3(run.pool, run.views.main);
    const cv::Mat_<uint8_t> secondMean = stereoBoxMean3(run.pool, run.views.second);
    const GridImage image = stereoSampleGrid(run.pool, run.views, r.grid);
    const SupportArms arms = stereoSupportArms(run.pool, image);
    r.texture = stereoArmAggregate(run.pool, image.gray, arms);
    r.disparity = DisparityPlanes(r.grid.rows, r.grid.cols);

    const MatchFeatures features =
        stereoMatchFeatures(run.pool, r.mainMean, secondMean, run.views.roi, r.grid, run.range, mode.mode);
    const ScanlinePrices prices = {mode.smallStep, mode.jump};
    if (mode.mode == 1 && r.grid.everyColumn()) {
        const stripes::Volume costs = stereoRegionCosts(run.pool, features, arms, run.range);
        stereoScanline4(run.pool, costs, image.gray, r.grid, run.range, prices, &r.disparity);
    } else {
        Buffer<uint8_t> costs = stereoCostVolume(run.pool, features, r.grid, run.range);
        stereoCrossAggregate(run.pool, costs, arms, run.range.D);
        const Buffer<int16_t> sums = stereoScanlineSums(run.pool, costs, image.gray, run.range.D, prices);
        const int worst = mode.maxCost + mode.jump < 64 ? 255 : 32767;
        stereoSelectAggregated(run.pool, sums, r.grid, run.range, worst, &r.disparity);
    }

    stereoCleanDisparity(run, arms);
    return QVX_OK;
}
