// The way from the self-calibration's range to the searched one.
#include "stereo/search_range.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "calib/self_calibration.h"
#include "stereo/near_things.h"

namespace {

constexpr int kMarginBelow = 15, kMarginAbove = 8;                       // that the matcher adds at least
constexpr int kWidest = kMostDisparities - kMarginBelow - kMarginAbove;  // range that leaves room for them

// Of a range that is too wide the matcher would lose the near end: near things would come back as background. Give up
// the far end instead, whose gaps are filled with the farthest depth around them anyway. Mostly a few false matches
// make the range so wide, so the outermost fiftieths count only as far as there is room.
void limitRange(SelfCalibArgs* found) {
    if (int64_t(found->maxDisparity) - found->minDisparity <= kWidest || found->matchCount < 1) return;
    std::vector<float> shifts;
    for (int32_t i = 0; i < found->matchCount; ++i) shifts.push_back(found->matchesOut[i].x1 - found->matchesOut[i].x2);
    std::sort(shifts.begin(), shifts.end());
    const size_t outer = shifts.size() / 50;
    const int32_t least = found->minDisparity, most = found->maxDisparity;
    const int32_t far = std::clamp(static_cast<int32_t>(std::floor(shifts[outer])), least, most);
    const int32_t near = std::clamp(static_cast<int32_t>(std::ceil(shifts[shifts.size() - 1 - outer])), least, most);
    found->maxDisparity = std::max(near, std::min(most, far + kWidest));
    found->minDisparity = std::max(least, found->maxDisparity - kWidest);
}

}  // namespace

void stereoFitRange(const cv::Mat_<uint8_t>& main, const cv::Mat_<uint8_t>& second, SelfCalibArgs* found) {
    limitRange(found);
    // Points that jump far, by about 85 pixels in a view 1008 wide, get lost in the self-calibration, and its range can
    // end before the nearest thing, which would then get any depth. Reach up to it as long as the farthest match stays
    // within the matcher's margin below the range.
    const int most = std::min(found->minDisparity + kWidest + kMarginBelow - 1, kMostDisparities - 4);
    const int near = stereoFindNearerThing(found->pool, main, second,
                                           stereoSearchRange(found->minDisparity, found->maxDisparity), most);
    if (near == 0) return;
    found->maxDisparity = near;
    found->minDisparity = std::max(found->minDisparity, near - kWidest);
}

DisparityRange stereoSearchRange(int minDisparity, int maxDisparity) {
    const int below = std::clamp(kMarginBelow - minDisparity, 0, 60);
    const int needed = below + maxDisparity + 1 + kMarginAbove;
    return {-below, std::clamp((needed + 15) / 16 * 16, 32, kMostDisparities)};
}
