// Checks a request to the matcher and hands it to its level; and what several levels begin and end with.
#include "stereo/matcher.h"

#include <algorithm>

#include "stereo/image_filters.h"
#include "stereo/parallel_items.h"
#include "stereo/speckles.h"

namespace {

constexpr int kLargestSide = 32767;  // index tables are 16-bit

bool fits(const StereoViews& v) {
    const cv::Rect plane(0, 0, v.second.cols, v.second.rows);
    return !v.main.empty() && v.roi.size() == v.main.size() && (v.roi & plane) == v.roi &&
           v.second.cols <= kLargestSide && v.second.rows <= kLargestSide && !v.mainChroma.empty() &&
           v.mainChroma.rows >= v.main.rows / 2 && v.mainChroma.cols >= v.main.cols / 2;
}

}  // namespace

PreparedViews stereoPrepareViews(const LevelRun& run) {
    StereoResult& r = *run.result;
    const cv::Mat_<uint8_t>&main = run.views.main, &second = run.views.second;
    PreparedViews p;
    p.image.create(r.grid.rows, r.grid.cols);
    r.mainMean.create(main.size());
    cv::Mat_<uint8_t> secondMean(second.size());
    runTogether(run.pool, {{main.rows, [&](int first, int end) { stereoBoxMean3(main, first, end, &r.mainMean); }},
                           {second.rows, [&](int first, int end) { stereoBoxMean3(second, first, end, &secondMean); }},
                           {r.grid.rows,
                            [&](int first, int end) { stereoSampleGrid(run.views, r.grid, first, end, &p.image); }}});
    p.arms = stereoSupportArms(run.pool, p.image);
    p.features =
        stereoMatchFeatures(run.pool, r.mainMean, secondMean, run.views.roi, r.grid, run.range, run.params.costMode);
    r.texture = stereoArmAggregate(run.pool, p.image.gray, p.arms);
    r.disparity = DisparityPlanes(r.grid.rows, r.grid.cols);
    return p;
}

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

uint32_t stereoRunPasses(StereoResult* result, ParallelEngine* pool, const StereoViews& views,
                         const StereoLevelParams& params, DepthGuide* guide) {
    if (!result || params.level < 1 || params.level > 5 || !stereoCostMode(params.costMode) || !fits(views))
        return QVX_BAD_ARGUMENT;
    if (params.numDisparities < 1 || params.numDisparities > 128) return QVX_BAD_ARGUMENT;
    StereoGrid grid = stereoBuildGridTables(views.main.rows, views.main.cols, params);
    if (grid.rows < 1 || grid.cols < 1) return QVX_BAD_ARGUMENT;
    *result = StereoResult();
    result->grid = std::move(grid);
    const LevelRun run = {pool, views, params, {params.minDisparity, params.numDisparities}, result};
    switch (params.level) {
        case 1: return stereoRunLevel1(run);
        case 2: return stereoRunLevel2(run);
        case 4: return stereoRunLevel4(run, guide);
        case 5: return stereoRunLevel5(run);
        default: return stereoRunLevel3(run);
    }
}
