// Level 2: half the rows and columns, costs averaged twice over support regions, and disparities read off the second
// average without any check from the other view.
#include <algorithm>
#include <cstdlib>

#include "stereo/optional/levels.h"
#include "stereo/region_volume.h"
#include "stereo/speckles.h"

namespace {

// Arms of inner cells reach at least their neighbours.
void clampArms(SupportArms* arms) {
    // Cells on the rim are left out, as they have no neighbour on one side.
    const cv::Rect inner(1, 1, arms->left.cols - 2, arms->left.rows - 2);
    if (inner.width < 1 || inner.height < 1) return;
    for (cv::Mat_<uint8_t>* plane : {&arms->left, &arms->right, &arms->up, &arms->down}) {
        *plane = plane->clone();
        // A view into the fresh clone, so the maximum is written there and the caller's arms stay
        // as they were.
        cv::Mat part = (*plane)(inner);
        cv::max(part, 1, part);
    }
}

SupportArms transposed(const SupportArms& a) { return {a.up.t(), a.down.t(), a.left.t(), a.right.t()}; }

// At least 8 % better than all others but its neighbours.
bool isDistinct(const uint32_t* sums, int best, int D) {
    // With a best sum of 100 the next must exceed 108. A best sum of 0 never counts as distinct;
    // with no entry beyond the neighbours the limit stays at its maximum and the test passes.
    uint32_t second = UINT32_MAX;
    for (int j = 0; j < D; ++j)
        if (std::abs(j - best) > 1) second = std::min(second, sums[j]);
    return sums[best] != 0 && second != 0 && second > sums[best] + 8 * sums[best] / 100;
}

// The first pass runs over the turned grid and stores the region means back into the volume, so
// the costs are used up. The second sums these means along the other direction. It needs no
// division, because all disparities of a cell share the same region size.
void selectFromRegions(const Buffer<uint8_t>& volume, const SupportArms& arms, const DisparityRange& range,
                       DisparityPlanes* out) {
    const int cols = arms.left.cols, D = range.D;
    const CostSlice costs = {volume.data(), ptrdiff_t(cols) * D, D, D};
    const CostSlice turned = costs.transposed();
    forEachRegion(turned, transposed(arms),
                  [&](int x, int y, const uint32_t* sums, int n) { storeMeans(sums, n, turned.at(x, y), D); });
    forEachRegion(costs, arms, [&](int y, int x, const uint32_t* sums, int) {
        const int best = static_cast<int>(std::min_element(sums, sums + D) - sums);
        out->raw(y, x) = out->checked(y, x) =
            stereoDisparityBetween([&](int j) { return int64_t(sums[j]); }, best, range);
        out->confidence(y, x) = isDistinct(sums, best, D) ? 16384 : 0;
    });
}

}  // namespace

uint32_t stereoRunLevel2(const LevelRun& run) {
    StereoResult& r = *run.result;
    const PreparedViews views = stereoPrepareViews(run);
    const Buffer<uint8_t> costs = stereoCostVolume(run.pool, views.features, r.grid, run.range);
    SupportArms clamped = views.arms;
    clampArms(&clamped);
    selectFromRegions(costs, clamped, run.range, &r.disparity);
    // Votes with the unclamped arms, which clampArms has left alone.
    stereoRegionVote(run.pool, r.disparity.checked, views.arms, run.range, 1);
    stereoFilterSpeckles(run.pool, r.disparity.checked, {run.range.dmin, 48, 32});
    return QVX_OK;
}
