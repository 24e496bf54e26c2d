// Self-calibration, alignment, matching, and the way back from the aligned views.
#include "depth/match_views.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "calib/align_views.h"
#include "calib/optional/shared_focal.h"
#include "calib/perspective_warp.h"
#include "calib/self_calibration.h"
#include "calib/valid_spans.h"
#include "depth/optional/depth_sensor.h"
#include "platform/large_memory.h"
#include "platform/status.h"
#include "stereo/search_range.h"
#include "stereo/stereo_stage.h"

namespace {

// The second view's homography holds for the part that shows the main view; this one holds for all of it.
void moveOrigin(double H[9], cv::Point offset) {
    const cv::Matx33d to(1, 0, offset.x, 0, 1, offset.y, 0, 0, 1), from(1, 0, -offset.x, 0, 1, -offset.y, 0, 0, 1);
    const cv::Matx33d moved = to * cv::Matx33d(H) * from;
    std::copy_n(moved.val, 9, H);
}

// A rectified view is black where the camera saw nothing. The outline of that would be the strongest corner of most
// pictures, next to which the search for corners finds all others too weak: let the picture's edge run on instead.
cv::Mat withoutBlackFrame(const cv::Mat& view) {
    cv::Mat out = view.clone();
    int32_t top = out.rows, bottom = -1;
    for (int32_t y = 0; y < out.rows; ++y) {
        uint8_t *row = out.ptr<uint8_t>(y), *end = row + out.cols;
        uint8_t* first = std::find_if(row, end, [](uint8_t v) { return v != 0; });
        if (first == end) continue;
        uint8_t* last = end - 1;
        while (!*last) --last;
        std::fill(row, first, *first);
        std::fill(last, end, *last);
        top = std::min(top, y);
        bottom = y;
    }
    for (int32_t y = 0; y < top && top < out.rows; ++y) out.row(top).copyTo(out.row(y));
    for (int32_t y = bottom + 1; y < out.rows && bottom >= 0; ++y) out.row(bottom).copyTo(out.row(y));
    return out;
}

// Finds what the calibration left over: the turn of each view, and which disparities the scene has.
uint32_t selfCalibrate(const RefocusEngine& e, const RectifiedViews& views, const cv::Rect& window,
                       SelfCalibArgs* found) {
    const bool partly = !views.valid.empty();
    const cv::Mat first = partly ? withoutBlackFrame(views.luma) : views.luma;
    const cv::Mat second = partly ? withoutBlackFrame(views.second) : views.second(window).clone();
    const int32_t longSide = std::max(first.rows, first.cols);
    const RectifyCamera& camera = e.maps.calib.mainCamera;
    const float picture = static_cast<float>(std::max(e.maps.mapsKey.mainWidth, e.maps.mapsKey.mainHeight));
    found->pool = e.poolWide.get();
    found->img1 = first.data, found->img2 = second.data;
    found->width = first.cols, found->height = first.rows, found->pitch = static_cast<int32_t>(first.step[0]);
    found->maxShift = kMostDisparities;
    found->focal = (camera.fx + camera.fy) * 0.5f * static_cast<float>(longSide) / picture;
    if (!e.depthSettings.useTwoFocal) found->fit = caliFitSharedFocal;
    const uint32_t status = caliSelfCalibrate(*found);
    if (status != QVX_OK) return status;
    if (std::abs(int64_t(found->minDisparity)) > longSide || std::abs(int64_t(found->maxDisparity)) > longSide)
        return QVX_NOT_READY;
    if (views.second.size() != first.size()) moveOrigin(found->H2, views.offset);
    return QVX_OK;
}

// Turns the views until their rows meet; where a homography doesn't reach, they stay as they are. spans: which part of
// each row is the picture's, or none at all when the main view has a picture everywhere.
uint32_t alignViews(const SelfCalibArgs& found, RectifiedViews& views, std::vector<ValidSpan>* spans) {
    uint32_t status = caliAlignView(found.pool, found.H2, views.second, {}, views.second);
    if (!status) status = caliAlignView(found.pool, found.H1, views.luma, views.chroma, views.luma, views.chroma);
    if (status != QVX_OK || views.valid.empty()) return status;
    spans->resize(views.valid.rows);
    const cv::Mat valid = cv::Mat::zeros(views.luma.size(), CV_8UC1);
    status = caliAlignView(found.pool, found.H1, views.valid, {}, valid);
    caliRowValidSpan(found.pool, 8, valid.data, valid.cols, valid.rows, valid.cols, spans->data());
    return status;
}

// The matches stay in `found`.
StereoStageArgs stageArgs(SelfCalibArgs& found, const RectifiedViews& views, StereoLevelParams* level, bool wantRaw) {
    const cv::Size size = views.luma.size();
    StereoStageArgs stage;
    stage.pool = found.pool;
    stage.p = level;
    stage.main = views.luma, stage.mainChroma = views.chroma, stage.second = views.second;
    stage.roi = {views.offset, size};
    stage.minDisparity = found.minDisparity, stage.maxDisparity = found.maxDisparity;
    stage.matches = found.matchesOut, stage.matchCount = found.matchCount;
    stage.dispMap = newImage(size, CV_8UC1), stage.confMap = newImage(size, CV_32SC1);
    stage.textureMap = newImage(size, CV_8UC1);
    if (wantRaw) stage.rawDispMap = newImage(size, CV_8UC1);
    return stage;
}

// Whether the views show the same: most of what has texture is matched surely then. A second view that is blurred, or
// shows less, leaves a twelfth of it; one of another scene not half of that.
bool agree(const StereoStageArgs& found) {
    constexpr int kTextured = 10;
    int32_t textured = 0, sure = 0;
    for (int y = 0; y < found.dispMap.rows; ++y) {
        const uint8_t *texture = found.textureMap.ptr<uint8_t>(y), *disparity = found.dispMap.ptr<uint8_t>(y);
        const auto* confidence = found.confMap.ptr<int32_t>(y);
        for (int x = 0; x < found.dispMap.cols; ++x) {  // without branches, or it is not vectorised
            const bool seen = texture[x] >= kTextured;
            textured += seen;
            sure += seen & stereoMatchedSurely(disparity[x], confidence[x]);
        }
    }
    return 12 * sure >= textured;
}

// A map of the aligned view in the geometry that the view had before.
cv::Mat takeBack(const SelfCalibArgs& found, const cv::Mat& map) {
    cv::Mat out = newImage(map.size(), map.type());
    auto warp = [&](const auto* from, auto* to) {
        const auto pitch = static_cast<int32_t>(map.step1()), outPitch = static_cast<int32_t>(out.step1());
        return caliWarpByInverse(found.pool, from, pitch, to, outPitch, map.rows, map.cols, found.H1, WARP_NEAREST);
    };
    const uint32_t status =
        map.elemSize() == 1 ? warp(map.data, out.data) : warp(map.ptr<uint32_t>(), out.ptr<uint32_t>());
    if (status != QVX_OK) throw std::bad_alloc();
    return out;
}

}  // namespace

uint32_t dispMatchViews(const RefocusEngine& e, RectifiedViews& views, SensorView& sensor, bool wantRaw,
                        MatchedMaps* out) {
    return guarded([&]() -> uint32_t {
        const cv::Size size = views.luma.size();
        const cv::Rect window(views.offset, size);
        SelfCalibArgs found;
        std::vector<ValidSpan> spans;
        uint32_t status = selfCalibrate(e, views, window, &found);
        if (!status) status = alignViews(found, views, &spans);
        if (status != QVX_OK) return status;
        stereoFitRange(views.luma, views.second(window), &found);

        StereoLevelParams level;
        const int32_t levels = e.depthSettings.stereoLevels;
        status = stereoInitLevelParams(&level, levels == 4 && sensor.range.empty() ? 3 : levels);
        if (status != QVX_OK) return status;
        level.costMode = e.depthSettings.stereoFlag;
        StereoStageArgs stage = stageArgs(found, views, &level, wantRaw);
        stage.rowSpans = spans.data();
        SensorGuide guide;
        if (!sensor.range.empty()) {
            status = dispGuideBySensor(e, size, found, &sensor, &guide);
            if (status != QVX_OK) return status;
            stage.guide = &guide;
        }
        status = (spans.empty() ? stereoStageA : stereoStageB)(stage);
        if (status != QVX_OK) return status;
        if (!agree(stage)) return QVX_NOT_READY;
        out->disparityOffset = stage.shiftOut, out->disparityRange = stage.numDisparitiesOut;
        out->disparity = takeBack(found, stage.dispMap), out->confidence = takeBack(found, stage.confMap);
        if (!wantRaw) return QVX_OK;
        out->rawDisparity = takeBack(found, stage.rawDispMap), out->texture = takeBack(found, stage.textureMap);
        return QVX_OK;
    });
}
