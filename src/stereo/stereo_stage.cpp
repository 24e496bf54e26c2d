// One capture's matching: chooses the range to search, runs the matcher, judges its map by the matches of the
// self-calibration, and writes maps of the main view's size.
#include "stereo/stereo_stage.h"

#include <algorithm>
#include <cstring>

#include "platform/status.h"
#include "stereo/match_checks.h"
#include "stereo/matcher.h"
#include "stereo/optional/depth_guide.h"

namespace {

bool isMap(const cv::Mat& map, int type, const cv::Mat& main) {
    return map.data && map.type() == type && map.size() == main.size();
}

bool fits(const StereoStageArgs& a) {
    return a.p && a.main.type() == CV_8UC1 && a.mainChroma.type() == CV_8UC2 && a.second.type() == CV_8UC1 &&
           isMap(a.dispMap, CV_8UC1, a.main) && isMap(a.confMap, CV_32SC1, a.main) &&
           isMap(a.textureMap, CV_8UC1, a.main) && (a.rawDispMap.empty() || isMap(a.rawDispMap, CV_8UC1, a.main)) &&
           (a.matches || a.matchCount <= 0);
}

// Smallest disparity 255, largest about 0; values up to 16 * minDisparity 0.
std::vector<uint8_t> disparityBytes(int numDisparities) {
    const int n = 16 * numDisparities;
    std::vector<uint8_t> bytes(n);
    for (int k = 1; k < n; ++k) bytes[k] = static_cast<uint8_t>(255 - (255 * k + n / 2) / n);
    return bytes;
}

// Writes the image rows that belong to one row of the grid.
void writeGridRow(const StereoStageArgs& a, const StereoResult& r, int row, const std::vector<uint8_t>& bytes) {
    const int W = a.main.cols, least = 16 * a.p->minDisparity;
    const int first = r.grid.gridToRow[row], end = row + 1 < r.grid.rows ? r.grid.gridToRow[row + 1] : a.main.rows;
    const int16_t *checked = r.disparity.checked[row], *raw = r.disparity.raw[row], *toGrid = r.grid.colToGrid.data();
    const uint16_t* confidence = r.disparity.confidence[row];
    const uint8_t* texture = r.texture[row];
    auto byteOf = [&](int16_t disparity) { return disparity > least ? bytes[disparity - least] : uint8_t(0); };
    uint8_t* disp = a.dispMap.data + first * a.dispMap.step;
    uint8_t* textureOut = a.textureMap.data + first * a.textureMap.step;
    auto* conf = reinterpret_cast<int32_t*>(a.confMap.data + first * a.confMap.step);
    for (int x = 0; x < W; ++x) {
        const int k = toGrid[x];
        disp[x] = byteOf(checked[k]);
        conf[x] = checked[k] > least ? confidence[k] : 0;
        textureOut[x] = texture[k];
    }
    if (!a.rawDispMap.empty()) {
        uint8_t* out = a.rawDispMap.data + first * a.rawDispMap.step;
        for (int x = 0; x < W; ++x) out[x] = byteOf(raw[toGrid[x]]);
    }
    for (const cv::Mat* map : {&a.dispMap, &a.rawDispMap, &a.confMap, &a.textureMap})
        for (int y = first + 1; y < end && !map->empty(); ++y)
            std::memcpy(map->data + y * map->step, map->data + first * map->step, W * map->elemSize());
}

// What the self-calibration's bounds allow, with some room above.
DisparityBounds expectedBounds(int minDisparity, int maxDisparity) {
    const float above = std::max(0.075f * static_cast<float>(maxDisparity - minDisparity), 10.0f);
    return {16 * (minDisparity - 1), 16 * (static_cast<int>(above) + maxDisparity)};
}

uint32_t runStage(StereoStageArgs& a, const ValidSpan* rowSpans, float rareFraction) {
    if (!fits(a)) return QVX_BAD_ARGUMENT;
    constexpr int kFar = 100000;  // beyond any picture, and no sum with it overflows
    const int minDisparity = std::clamp(a.minDisparity, -kFar, kFar);
    const int maxDisparity = std::clamp(a.maxDisparity, -kFar, kFar);
    const DisparityRange range = stereoSearchRange(minDisparity, maxDisparity);
    a.shiftOut = -range.dmin;
    a.numDisparitiesOut = range.D;
    a.p->minDisparity = range.dmin;
    a.p->numDisparities = range.D;

    DepthGuide guide;
    uint32_t status = QVX_OK;
    if (a.p->level == 4 && (status = stereoInitDepthGuide(a, &guide)) != QVX_OK) return status;
    StereoResult r;
    status = stereoRunPasses(&r, a.pool, {a.main, a.mainChroma, a.second, a.roi}, *a.p, &guide);
    if (status != QVX_OK) return status;

    const int margin = std::max(r.grid.rows >> 5, 15), limit = (3 * r.grid.cols) >> 5;
    // Left and right by as much more as the search reaches beyond the second view.
    const MatchMargins margins = {margin, margin, std::min(margin + std::max(range.dmax(), 0), limit),
                                  std::min(margin - range.dmin, limit)};
    const int kept = stereoSelectMatches(a.pool, r.mainMean, a.matches, a.matchCount, margins);
    const DisparityBounds expected = expectedBounds(minDisparity, maxDisparity);
    DisparityBounds bounds = stereoTrustedRange(r.disparity.checked, r.grid, range.dmin, a.matches, kept, expected);
    // The nearest thing may have no match of its own: without this room it would vanish into what lies behind it.
    bounds.high = std::max(bounds.high, expected.high);

    const std::vector<cv::Range> columns = stereoValidColumns(r.grid, rowSpans);
    const DisparityBounds found =
        stereoRejectOutliers(a.pool, r.disparity.checked, columns, range.dmin, bounds, rareFraction);
    const std::vector<uint8_t> bytes = disparityBytes(range.D);
    runBands(a.pool, freeBands(a.pool, r.grid.rows), r.grid.rows, 1, [&](int, int first, int end) {
        for (int row = first; row < end; ++row) {
            if (!a.rawDispMap.empty()) stereoClipRawRange(r.disparity.raw[row], columns[row], range.dmin, found);
            writeGridRow(a, r, row, bytes);
        }
    });
    return QVX_OK;
}

}  // namespace

uint32_t stereoStageA(StereoStageArgs& args) {
    return guarded([&] { return runStage(args, nullptr, 0.08f); });
}

uint32_t stereoStageB(StereoStageArgs& args) {
    if (!args.rowSpans) return QVX_BAD_ARGUMENT;
    return guarded([&] { return runStage(args, args.rowSpans, 0.05f); });
}
