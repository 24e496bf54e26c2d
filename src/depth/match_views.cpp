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

cv::Mat copyOf(const cv::Mat& image) {
    cv::Mat copy = newImage(image.size(), image.type());
    image.copyTo(copy);
    return copy;
}

int32_t pitchOf(const cv::Mat& m) { return static_cast<int32_t>(m.step[0]); }

// Of the main camera, in pixels of the working view.
float focalLength(const MatchViewsArgs& args, int32_t longSide) {
    const RectifyCamera& camera = args.engine->maps.calib.mainCamera;
    const float picture = static_cast<float>(std::max(args.picture.width, args.picture.height));
    return (camera.fx + camera.fy) * 0.5f * static_cast<float>(longSide) / picture;
}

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

// Fills the stage's views, turned as the self-calibration found, and for pipeline B which part of their rows is valid.
uint32_t alignViews(const MatchViewsArgs& args, const SelfCalibArgs& found, StereoStageArgs* stage,
                    std::vector<ValidSpan>* spans) {
    // Where a homography doesn't reach, the views stay as they are.
    stage->main = copyOf(args.luma), stage->mainChroma = copyOf(args.chroma), stage->second = copyOf(args.secondView);
    AlignViewsArgs align;
    align.pool = found.pool;
    align.width = args.luma.cols, align.height = args.luma.rows;
    align.aY = args.luma.data, align.aYOut = stage->main.data, align.aOutPitch = pitchOf(stage->main);
    align.aVU = args.chroma.data, align.aVUOut = stage->mainChroma.data;
    align.aVUOutPitch = pitchOf(stage->mainChroma);
    align.b = args.secondView.data, align.bOut = stage->second.data, align.bOutPitch = pitchOf(stage->second);
    align.width2 = args.secondView.cols, align.height2 = args.secondView.rows;
    align.M1 = found.H1, align.M2 = found.H2;
    align.firstViewNV21 = true;
    align.ownSecondSize = args.secondView.size() != args.luma.size();
    if (!args.anyAngle) return caliAlignSecondViewA(align);

    cv::Mat valid = cv::Mat::zeros(args.luma.size(), CV_8UC1);
    align.c = args.valid.data, align.cOut = valid.data;
    const uint32_t status = caliAlignSecondViewB(align);
    spans->resize(valid.rows);
    caliRowValidSpan(found.pool, 8, valid.data, valid.cols, valid.rows, pitchOf(valid), spans->data());
    return status;
}

}  // namespace

uint32_t dispMatchViews(MatchViewsArgs& args) {
    RefocusEngine& e = *args.engine;
    const cv::Mat &luma = args.luma, &second = args.secondView;
    if (!e.poolWide || !luma.isContinuous() || !second.isContinuous()) return QVX_BAD_ARGUMENT;
    ParallelEngine* pool = e.poolWide.get();
    const int32_t rows = luma.rows, cols = luma.cols, longSide = std::max(rows, cols);
    const cv::Rect window(args.offset, luma.size());

    return guarded([&]() -> uint32_t {
        const bool ownSize = second.size() != luma.size();
        const cv::Mat first = args.anyAngle ? withoutBlackFrame(luma) : luma;
        const cv::Mat seen = args.anyAngle ? withoutBlackFrame(second) : ownSize ? second(window).clone() : second;
        SelfCalibArgs found;
        found.pool = pool;
        found.img1 = first.data, found.img2 = seen.data;
        found.width = cols, found.height = rows, found.pitch = pitchOf(luma);
        found.maxShift = kMostDisparities;
        found.focal = focalLength(args, longSide);
        if (e.depthSettings.sharedFocal) found.fit = caliFitSharedFocal;
        uint32_t status = caliSelfCalibrate(found);
        if (status != QVX_OK) return status;
        if (std::abs(int64_t(found.minDisparity)) > longSide || std::abs(int64_t(found.maxDisparity)) > longSide)
            return QVX_NOT_READY;
        if (ownSize) moveOrigin(found.H2, args.offset);

        StereoStageArgs stage;
        std::vector<ValidSpan> spans;
        status = alignViews(args, found, &stage, &spans);
        if (status != QVX_OK) return status;
        stage.roi = window;
        stereoFitRange(stage.main, stage.second(window), &found);

        StereoLevelParams level;
        SensorGuide guide;
        const bool sensor = args.sensor && !args.sensor->range.empty();
        const int32_t levels = e.depthSettings.stereoLevels;
        status = stereoInitLevelParams(&level, levels == 4 && !sensor ? 3 : levels);
        if (status != QVX_OK) return status;
        level.costMode = e.depthSettings.stereoFlag;
        stage.pool = pool;
        stage.p = &level;
        stage.minDisparity = found.minDisparity, stage.maxDisparity = found.maxDisparity;
        stage.matches = found.matchesOut, stage.matchCount = found.matchCount;
        stage.rowSpans = spans.data();
        stage.dispMap = newImage(luma.size(), CV_8UC1);
        stage.confMap = newImage(luma.size(), CV_32SC1);
        if (args.wantCandidates) {
            stage.rawDispMap = newImage(luma.size(), CV_8UC1);
            stage.textureMap = newImage(luma.size(), CV_8UC1);
        }
        if (sensor) {
            status = dispGuideBySensor(e, args.picture, luma.size(), found, args.sensor, &guide);
            if (status != QVX_OK) return status;
            stage.guide = &guide;
        }
        status = (args.anyAngle ? stereoStageB : stereoStageA)(stage);
        if (status != QVX_OK) return status;
        args.disparityOffset = stage.shiftOut;
        args.disparityRange = stage.numDisparitiesOut;

        auto back = [&](const cv::Mat& from, cv::Mat* to) {
            *to = newImage(from.size(), from.type());
            auto warp = [&](const auto* src, auto* dst) {
                return caliWarpByInverse(pool, src, static_cast<int32_t>(from.step1()), dst,
                                         static_cast<int32_t>(to->step1()), rows, cols, found.H1, WARP_NEAREST);
            };
            return from.elemSize() == 1 ? warp(from.data, to->data) : warp(from.ptr<uint32_t>(), to->ptr<uint32_t>());
        };
        status = back(stage.dispMap, &args.disparity);
        if (!status) status = back(stage.confMap, &args.confidence);
        if (!status && args.wantCandidates) status = back(stage.rawDispMap, &args.candidate);
        if (!status && args.wantCandidates) status = back(stage.textureMap, &args.support);
        return status;
    });
}
