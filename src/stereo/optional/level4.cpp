// Level 4: level 3 with the help of a depth sensor.
#include "stereo/optional/guide_corrections.h"
#include "stereo/optional/levels.h"
#include "stereo/scanlines.h"

// May change the guide: the offset check moves its offset, and the corrections at the end then use
// the moved one.
uint32_t stereoRunLevel4(const LevelRun& run, DepthGuide* guide) {
    if (!guide) return QVX_BAD_ARGUMENT;
    StereoResult& r = *run.result;
    const int costMode = run.params.costMode;
    const PreparedViews views = stereoPrepareViews(run);
    const CostMode& mode = *stereoCostMode(costMode);
    const ScanlinePrices prices = costMode == 8 ? ScanlinePrices{10, 40} : ScanlinePrices{mode.smallStep, mode.jump};
    // Takes the costs by value because aggregation works on them in place. Each call rewrites the
    // disparity planes, so a second one replaces the first result.
    auto match = [&](Buffer<uint8_t> costs) {
        stereoCrossAggregate(run.pool, costs, views.arms, run.range.D);
        const Buffer<int16_t> sums = stereoScanlineSums(run.pool, costs, views.image.gray, run.range.D, prices);
        stereoSelectAggregated(run.pool, sums, r.grid, run.range, 32767, &r.disparity);
    };
    Buffer<uint8_t> costs = stereoCostVolume(run.pool, views.features, r.grid, run.range);
    if (guide->guideUsable)
        stereoGuideBlendCost(costs, *guide, stereoGuideWeight(guide->range, run.views.main), r, run.range);
    match(std::move(costs));
    // A guide that was far off has spoilt the costs: match without it.
    if (guide->guideUsable && stereoGuideCheckOffset(guide, r, run.range))
        match(stereoCostVolume(run.pool, views.features, r.grid, run.range));

    // In other modes the guide only influences the costs.
    const bool correct = guide->guideUsable && (guide->mode == 1 || guide->mode == 2);
    if (correct) stereoGuideFill(&r, *guide, run.range);
    stereoCleanDisparity(run, views.arms);
    // Runs after the cleaning, so that nothing here alters the cells it sets; the filling comes
    // before, and its marks go through the cleaning.
    if (correct) stereoGuideSnap(&r, *guide, run.range);
    return QVX_OK;
}
