// Checks a request to the matcher and hands it to its level.
#include "stereo/matcher.h"

#include "stereo/level3.h"
#include "stereo/optional/levels.h"

namespace {

// Checks the whole request, builds the grid, and only then resets the result and starts the
// level's chain of passes. The passes share one LevelRun, which refers to the caller's views and
// parameters and finds the grid already in the result.
constexpr int kLargestSide = 32767;  // index tables are 16-bit

// The roi must lie wholly inside the second view, so the side limit holds for the main view too.
// Half sizes round down: 5 rows need 2 rows of chroma.
bool fits(const StereoViews& v) {
    const cv::Rect plane(0, 0, v.second.cols, v.second.rows);
    return !v.main.empty() && v.roi.size() == v.main.size() && (v.roi & plane) == v.roi &&
           v.second.cols <= kLargestSide && v.second.rows <= kLargestSide && !v.mainChroma.empty() &&
           v.mainChroma.rows >= v.main.rows / 2 && v.mainChroma.cols >= v.main.cols / 2;
}

}  // namespace

uint32_t stereoRunPasses(StereoResult* result, ParallelEngine* pool, const StereoViews& views,
                         const StereoLevelParams& params, DepthGuide* guide) {
    if (!result || params.level < 1 || params.level > 5 || !stereoCostMode(params.costMode) || !fits(views))
        return QVX_BAD_ARGUMENT;
    if (params.numDisparities < 1 || params.numDisparities > kMostDisparities) return QVX_BAD_ARGUMENT;
    StereoGrid grid = stereoBuildGridTables(views.main.rows, views.main.cols, params);
    if (grid.rows < 1 || grid.cols < 1) return QVX_BAD_ARGUMENT;
    *result = StereoResult();
    // Must follow the reset, which would wipe the grid.
    result->grid = std::move(grid);
    const LevelRun run = {pool, views, params, {params.minDisparity, params.numDisparities}, result};
    switch (params.level) {
        case 1: return stereoRunLevel1(run);
        case 2: return stereoRunLevel2(run);
        case 4: return stereoRunLevel4(run, guide);
        case 5: return stereoRunLevel5(run);
        // Only level 3 gets here, as levels outside 1 to 5 were refused above.
        default: return stereoRunLevel3(run);
    }
}
