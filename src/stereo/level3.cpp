// Level 3, the one that photographs use: census costs, means over support regions, four-direction scan lines.
#include "stereo/level3.h"

#include "stereo/photo_costs.h"
#include "stereo/photo_scanlines.h"
#include "stereo/scanlines.h"

uint32_t stereoRunLevel3(const LevelRun& run) {
    StereoResult& r = *run.result;
    const PreparedViews views = stereoPrepareViews(run);
    const CostMode& mode = *stereoCostMode(run.params.costMode);
    const ScanlinePrices prices = {mode.smallStep, mode.jump};
    if (mode.mode == 1 && r.grid.everyColumn()) {  // the same as below, several times as fast
        const stripes::Volume costs = stereoPhotoCosts(run.pool, views.features, views.arms, run.range);
        stereoScanline4(run.pool, costs, views.image.gray, r.grid, run.range, prices, &r.disparity);
    } else {
        Buffer<uint8_t> costs = stereoCostVolume(run.pool, views.features, r.grid, run.range);
        stereoCrossAggregate(run.pool, costs, views.arms, run.range.D);
        const Buffer<int16_t> sums = stereoScanlineSums(run.pool, costs, views.image.gray, run.range.D, prices);
        const int worst = mode.maxCost + mode.jump < 64 ? 255 : 32767;
        stereoSelectAggregated(run.pool, sums, r.grid, run.range, worst, &r.disparity);
        stereoRefineWinners(run.pool, costs, run.range, &r.disparity);
    }
    stereoCleanDisparity(run, views.arms);
    // Whole ones until now: the clean-up would part a surface whose depth is nearly even.
    r.disparity.raw.copyTo(r.disparity.checked, r.disparity.checked >= 16 * run.range.dmin);
    return QVX_OK;
}
