// Grid, means, support regions and features of a pair; and the clean-up of its disparities.
#include "stereo/level_run.h"

#include <algorithm>

#include "platform/large_memory.h"
#include "stereo/image_filters.h"
#include "stereo/parallel_items.h"
#include "stereo/speckles.h"

// Brackets the matching of a level: stereoPrepareViews makes its inputs, and stereoCleanDisparity
// works in place on the checked disparities afterwards. The features come from the full-size
// means, the support arms from the main view sampled at the grid, and the texture from both that
// image and the arms. The clean-up needs the same arms and the texture stored in the result, so
// preparation must have run first.
PreparedViews stereoPrepareViews(const LevelRun& run) {
    StereoResult& r = *run.result;
    const cv::Mat_<uint8_t>&main = run.views.main, &second = run.views.second;
    PreparedViews p;
    p.image.create(r.grid.rows, r.grid.cols);
    r.mainMean = newImage(main.size(), CV_8U);
    cv::Mat_<uint8_t> secondMean = newImage(second.size(), CV_8U);
    // The three jobs write to separate images, allocated beforehand; the steps below read all of
    // them.
    runTogether(run.pool, {{main.rows, [&](int first, int end) { stereoBoxMean3(main, first, end, &r.mainMean); }},
                           {second.rows, [&](int first, int end) { stereoBoxMean3(second, first, end, &secondMean); }},
                           {r.grid.rows,
                            [&](int first, int end) { stereoSampleGrid(run.views, r.grid, first, end, &p.image); }}});
    p.arms = stereoSupportArms(run.pool, p.image);
    p.features =
        stereoMatchFeatures(run.pool, r.mainMean, secondMean, run.views.roi, r.grid, run.range, run.params.costMode);
    r.texture = stereoRegionTexture(run.pool, p.image.gray, p.arms);
    r.disparity = DisparityPlanes(r.grid.rows, r.grid.cols);
    return p;
}

void stereoCleanDisparity(const LevelRun& run, const SupportArms& arms) {
    StereoResult& r = *run.result;
    // The margin exceeds 15 from 512 grid rows on. With 640 rows it is 20, and a range of -16 to
    // 100 makes the frame 120 wide on the left and 36 on the right.
    const int margin = std::max(r.grid.rows / 32, 15);
    // Left and right by as much more as the search reaches beyond the second view.
    const SpeckleFrame frame = {margin, margin, margin + std::max(run.range.dmax(), 0),
                                margin - std::min(run.range.dmin, 0)};
    const SpeckleRule speckles = {run.range.dmin, 64, 32};
    // The vote comes first, so both speckle filters judge the disparities that it leaves.
    stereoRegionVote(run.pool, r.disparity.checked, arms, run.range, 2);
    stereoFilterSpecklesBorder(r.disparity.checked, frame, speckles);
    stereoFilterSpecklesTextured(run.pool, r.disparity.checked, r.texture, 12, speckles);
}
