// The road of one video frame. bkvdProcessFrame, at the end, takes these steps in the order in which they stand here:
//
//     setUp         for the first frame pair of a size: the estimator and all images
//     updateDepth   takes over the depth map of a job that has ended, and starts the next one
//     render        the blur map for this frame's focus, and the picture
#include <algorithm>
#include <cstdlib>
#include <opencv2/core.hpp>

#include "platform/box_mean.h"
#include "platform/film_frame.h"
#include "platform/image_desc.h"
#include "platform/numeric.h"
#include "platform/status.h"
#include "video/blur_map.h"
#include "video/depth_job.h"
#include "video/frame_kernels.h"

namespace {

// In a film that stands still every step would show: there a new blur map, as where a face is lost and found again,
// takes over within a second. Calm begins some frames after the last motion, when the depth of what moved has arrived.
constexpr int kCalmFrames = 15;
constexpr uint8_t kCalmStep = 9, kAnyStep = 255;  // of the blur map, from frame to frame

constexpr int kTremble = 50;  // a followed focus point trembles by up to one part in so many of the frame's width

constexpr int kLateFrames = 15;  // without a depth job, until no newer map is expected

bool usable(const ImageDesc& main, const ImageDesc* aux) {
    auto hasLuma = [](const ImageDesc& image) { return isFilmFormat(image.format) || image.format == PIXFMT_GRAY; };
    return isFilmFormat(main.format) && (!aux || (hasLuma(*aux) && hasPlanes(*aux)));
}

// Everything is made for the sizes and the format of one kind of frame pair.
bool isMadeFor(const VideoEngine& engine, const ImageDesc& main, const ImageDesc* aux) {
    const ImageDesc &first = engine.jobMain.desc, &firstAux = engine.jobAux.desc;
    return engine.estimator && main.format == first.format && main.width == first.width &&
           main.height == first.height && (!aux || (aux->width == firstAux.width && aux->height == firstAux.height));
}

bool jobRunning(const VideoEngine* engine) {
    return engine->jobId >= 0 && !engine->jobDone.load(std::memory_order_acquire);
}

// Makes what the job wrote visible here. The job has ended, or is about to.
void endJob(VideoEngine* engine) {
    if (engine->jobId >= 0) parallelEngineWaitTask(engine->jobPool.get(), uint32_t(engine->jobId));
    engine->jobId = -1;
}

// ---- Set up ----

void forgetScene(VideoEngine* engine) {
    engine->frontValid = engine->newMapReady = engine->previousBlurMapValid = false;
    engine->front.isFlat = false;
    engine->calmFrames = 0;
    engine->depthState = engine->lastJobResult = QVX_OK;
}

uint32_t makeEstimator(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux) {
    const CameraSetup& camera = engine->camera;
    const CaliRecord record = caliTurnedRecord(camera.caliRecord, {main->width, main->height}, engine->imageDegree);
    const cv::Point2d second = caliAuxPlace(record, engine->imageDegree);
    if (std::abs(second.y) > std::abs(second.x)) return QVX_NOT_READY;  // the degree leaves it above or below
    engine->estimator.reset(kxDepthCreate(nullptr, main->width, main->height, aux->width, aux->height, 0,
                                          camera.calibrated ? &record : nullptr));
    KxDepthContext* estimator = engine->estimator.get();
    if (!estimator) return QVX_NO_MEMORY;
    kxDepthSetDistortionCoef(estimator, camera.distortion.main, camera.distortion.aux, camera.distortion.enabled);
    const RectifyParams& r = camera.rectifyParams;
    const uint32_t status = kxDepthSetCaliData(estimator, r.calibFloatCount, r.mainCamWidth, r.mainCamHeight,
                                               r.auxCamWidth, r.auxCamHeight, r.angleOffset, r.mainScale, r.auxScale);
    if (status == QVX_OK) kxDepthSetImageDegree(estimator, engine->imageDegree);
    return status;
}

uint32_t makeImages(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux) {
    engine->jobMain = bkvdAllocImage(main->width, main->height, main->format);
    // Only the luma of the second view is looked at.
    engine->jobAux = bkvdAllocImage(aux->width, aux->height, main->format);
    std::fill(engine->jobAux.pixels.begin(), engine->jobAux.pixels.end(), 128);
    bkvdAllocFrameImages(engine, main->width, main->height);

    const ImageDesc* map = kxDepthGetDisparityImage(engine->estimator.get());
    for (VideoImage* image : {&engine->front.image, &engine->back.image, &engine->movedMap, &engine->radiusMap,
                              &engine->smoothedRadiusMap, &engine->blurMap, &engine->previousBlurMap})
        *image = bkvdAllocImage(map->width, map->height, PIXFMT_GRAY);
    engine->mapScale = float(main->width) / float(map->width);
    engine->mapToHalf = {};
    const ImageDesc& half = engine->halfBlurMap.desc;
    if (half.width == 2 * map->width && half.height == 2 * map->height) return QVX_OK;
    return imgBuildResizeTables(map->width, map->height, 1, half.width, half.height, &engine->mapToHalf);
}

// When anything fails the next frame tries again.
uint32_t setUp(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux) {
    if (!engine->camera.rectifyParamsSet) return QVX_NOT_READY;
    engine->estimator.reset();
    forgetScene(engine);
    const uint32_t status = guarded([&] {
        const uint32_t made = makeEstimator(engine, main, aux);
        return made == QVX_OK ? makeImages(engine, main, aux) : made;
    });
    if (status != QVX_OK) engine->estimator.reset();
    return status;
}

// ---- Depth ----

// Answers refresh, or 0 while a restart waits until no job is left: such a frame neither collects nor starts one.
uint64_t restartDepth(VideoEngine* engine, uint64_t refresh) {
    const bool refreshBegins = engine->previousRefresh == 0 && refresh == 1;
    if (!refreshBegins && !engine->restartRequested) return refresh;
    if (engine->jobId >= 0) return 0;
    kxDepthReset(engine->estimator.get());
    if (!engine->restartRequested) engine->newMapReady = false;
    engine->restartRequested = false;
    return refresh;
}

void collectJob(VideoEngine* engine) {
    endJob(engine);
    if (engine->newMapReady) {
        std::swap(engine->front, engine->back);
        engine->frontValid = true;
        if (engine->depthState != QVX_OK) engine->calmFrames = 0;  // what the failed jobs left behind goes at once
        engine->newMapReady = false;
    }
    engine->depthState = engine->lastJobResult;
}

void startJob(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, const VideoFrameParams& frame) {
    if (bkvdHasMoved(main, &engine->calmPicture)) engine->calmFrames = 0;
    bkvdCopyImage(engine->stripePool.get(), &engine->jobMain.desc, main);
    ImageDesc luma = *aux;
    luma.format = PIXFMT_GRAY;
    bkvdCopyImage(engine->stripePool.get(), &engine->jobAux.desc, &luma);
    engine->back.subjectPath = engine->subjectPath;
    const KxFaceList faces = {engine->faces, engine->faceValues, engine->faceCount};
    kxDepthSetFaces(engine->estimator.get(), &faces);
    kxDepthSetFocus(engine->estimator.get(), frame.focusX, frame.focusY);
    engine->framesSinceJob = 0;
    engine->jobDone.store(false, std::memory_order_relaxed);
    engine->jobId = parallelEnginePostTask(engine->jobPool.get(), bkvdDepthTask, engine);
}

void updateDepth(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, const VideoFrameParams& frame) {
    const uint64_t refresh = engine->previousRefresh = restartDepth(engine, frame.refresh);
    engine->framesSinceJob = std::min(engine->framesSinceJob + 1, kLateFrames);
    if (jobRunning(engine)) return;
    if (refresh == 0) return endJob(engine);
    collectJob(engine);
    // While the estimator still works on a map, a job moves the last one to where the scene is now.
    if (aux) startJob(engine, main, aux, frame);
}

// ---- Render ----

// Whether the viewer chose another focus point or blur level since `seen`, which is then taken from this frame: that
// shows at once. A point that only trembles, as those of face trackers do, is no choice.
bool hasChosen(int width, const VideoFrameParams& frame, VideoFrameParams* seen) {
    auto apart = [width](int a, int b) { return std::abs(int64_t(a) - b) > width / kTremble; };
    if (!apart(frame.focusX, seen->focusX) && !apart(frame.focusY, seen->focusY) && frame.blurLevel == seen->blurLevel)
        return false;
    *seen = frame;
    return true;
}

void moveFaces(VideoEngine* engine, cv::Point2f step) {
    const auto move = [](int32_t* at, float way) { *at = saturateToInt<int32_t>(double(*at) + cvRound(way)); };
    for (FaceRect& face : engine->faces) {
        move(&face.left, step.x), move(&face.right, step.x);
        move(&face.top, step.y), move(&face.bottom, step.y);
    }
}

// Trackers move the focus point with the subject, bit by bit, and tremble: only what goes beyond that is followed. A
// point that jumps was chosen anew.
void followSubject(VideoEngine* engine, int width, const VideoFrameParams& frame) {
    if (frame.focusX < 0 || frame.focusY < 0) return;
    const cv::Point2f focus(float(frame.focusX), float(frame.focusY)), away = focus - engine->lastFocus;
    const float tremble = float(width) / kTremble, most = float(width) / 32 + tremble;
    if (std::max(std::abs(away.x), std::abs(away.y)) >= most) {
        engine->lastFocus = focus;
        return;
    }
    const auto beyond = [tremble](float way) { return way - std::clamp(way, -tremble, tremble); };
    const cv::Point2f step(beyond(away.x), beyond(away.y));
    engine->subjectPath += step;
    engine->lastFocus += step;
    if (engine->framesWithoutFaces > 0) moveFaces(engine, step);
}

// An image as it would be had all gone with the subject since it was made. What comes from outside repeats the border.
void moveWithSubject(const VideoEngine& engine, const cv::Mat& from, cv::Point2f pathThen, cv::Mat to) {
    const cv::Point2f way = (engine.subjectPath - pathThen) / engine.mapScale;
    const int x = std::clamp(cvRound(way.x), 1 - from.cols, from.cols - 1);
    const int y = std::clamp(cvRound(way.y), 1 - from.rows, from.rows - 1);
    const cv::Mat stays = from(cv::Rect({}, from.size()) & cv::Rect({-x, -y}, from.size()));
    cv::copyMakeBorder(stays, to, std::max(y, 0), std::max(-y, 0), std::max(x, 0), std::max(-x, 0),
                       cv::BORDER_REPLICATE | cv::BORDER_ISOLATED);
}

// The newest map is a frame old, or a few. One that isn't to be renewed stays as it is, and the point moves over it.
const ImageDesc* mapForNow(VideoEngine* engine, const VideoFrameParams& frame) {
    const DepthMap& map = engine->front;
    if (!engine->frontValid || frame.refresh == 0 || engine->framesSinceJob >= kLateFrames) return &map.image.desc;
    moveWithSubject(*engine, map.image.luma(), map.subjectPath, engine->movedMap.luma());
    return &engine->movedMap.desc;
}

// How far radii reach on both sides of the focus.
struct RadiusRange {
    int focus, above, below, largest;
};

RadiusRange radiusRange(const DepthMap& map, int focus) {
    focus = std::min(std::max(focus, map.low), map.high);
    const int above = map.high - focus, below = focus - map.low, span = map.high - map.low;
    const int most = std::max(above, below);
    if (most == 0) return {focus, 0, 0, 0};
    auto reach = [&](int side) { return std::max(side, map.radiusScale * side / span); };
    return {focus, reach(above), reach(below), reach(most)};
}

// Fills halfBlurMap, no further than step from the last frame's. Ends with this frame's map as the previous one.
void makeBlurMap(VideoEngine* engine, const ImageDesc* map, const VideoFrameParams& frame, const RadiusRange& range,
                 uint8_t step) {
    ParallelEngine* pool = engine->stripePool.get();
    const VideoBlurSettings& settings = engine->blurSettings;
    VideoImage &radius = engine->radiusMap, &smooth = engine->smoothedRadiusMap, &blur = engine->blurMap;
    cv::Mat smoothLuma = smooth.luma(), blurLuma = blur.luma(), half = engine->halfBlurMap.luma();
    bkvdBuildRadiusMap(map, &radius.desc, range.focus, range.above, range.below, settings.radiusCapFactor);
    boxMean(pool, radius.luma(), smoothLuma, 1);
    uint8_t table[256];
    bkvdBuildBlurTable(table, frame.blurLevel, range.largest, settings.fullBlurMargin, settings.sharpMargin);
    for (uint8_t& value : table) value = settings.gammaTable[value];
    bkvdApplyLut(&smooth.desc, &radius.desc, table);
    boxMean(pool, radius.luma(), blurLuma, settings.smoothRadius);
    if (engine->previousBlurMapValid) {
        moveWithSubject(*engine, engine->previousBlurMap.luma(), engine->previousPath, radius.luma());
        bkvdBlendMapTemporal(&blur.desc, &radius.desc, settings.blendFactor, step);
    }

    if (engine->mapToHalf.table.empty())
        bkvdUpsamplePlane2x(&blur.desc, &engine->halfBlurMap.desc);
    else
        imgResizeBilinearBands(pool, 8, &blurLuma, &half, &engine->mapToHalf);
    std::swap(engine->blurMap, engine->previousBlurMap);
    engine->previousPath = engine->subjectPath;
    engine->previousBlurMapValid = true;
}

void render(VideoEngine* engine, const ImageDesc* main, ImageDesc* dst, const VideoFrameParams& frame) {
    const bool hasFocus =
        frame.focusX >= 0 && frame.focusY >= 0 && frame.focusX < main->width && frame.focusY < main->height;
    if (!hasFocus || frame.blurLevel < 1 || !engine->frontValid) {
        if (engine->frontValid) {  // the blur comes back from none
            std::fill(engine->previousBlurMap.pixels.begin(), engine->previousBlurMap.pixels.end(), 0);
            engine->previousBlurMapValid = true;
        }
        engine->calmFrames = 0;
        return bkvdCopyImage(engine->stripePool.get(), dst, main);
    }
    const ImageDesc* map = mapForNow(engine, frame);
    const uint32_t focus = bkvdSampleFocusPoint(map, frame.focusX, frame.focusY, engine->mapScale);
    const RadiusRange range = radiusRange(engine->front, int(focus));
    if (range.largest == 0) return bkvdCopyImage(engine->stripePool.get(), dst, main);
    const uint8_t step = engine->calmFrames == kCalmFrames ? kCalmStep : kAnyStep;
    engine->calmFrames = std::min(engine->calmFrames + 1, kCalmFrames);
    makeBlurMap(engine, map, frame, range, step);
    bkvdFollowThreshold(&engine->halfBlurMap.desc, std::clamp(range.largest / 8, 1, 50), step,
                        &engine->refocusedShare.desc);
    bkvdBuildFramePyramid(engine, main);
    bkvdBlurBackground(engine);
    bkvdUpsampleToOutput(engine, main, dst);
    imgCompleteChromaRows(*dst);
}

}  // namespace

uint32_t bkvdProcessFrame(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, ImageDesc* dst,
                          VideoFrameParams* params) {
    if (!engine || !main || !dst || !params || !bkvdCanCopy(*dst, *main)) return QVX_BAD_ARGUMENT;
    uint32_t status = guarded([&]() -> uint32_t {
        if (!usable(*main, aux)) return QVX_BAD_ARGUMENT;
        params->blurLevel = std::clamp(params->blurLevel, 0, 100);
        if (!isMadeFor(*engine, *main, aux)) {
            if (!aux) return QVX_NOT_READY;
            // The app changed the resolution: frames stay sharp until the last depth jobs have ended.
            if (jobRunning(engine) || (engine->estimator && kxDepthBusy(engine->estimator.get()))) {
                bkvdCopyImage(engine->stripePool.get(), dst, main);
                return QVX_OK;
            }
            endJob(engine);
            const uint32_t status = setUp(engine, main, aux);
            if (status != QVX_OK) return status;
            engine->previousRefresh = params->refresh;
        }
        followSubject(engine, main->width, *params);
        updateDepth(engine, main, aux, *params);
        if (hasChosen(main->width, *params, &engine->choice)) engine->calmFrames = 0;
        render(engine, main, dst, *params);
        return QVX_OK;
    });
    // Whatever went wrong, the viewer gets a picture.
    if (status != QVX_OK) bkvdCopyImage(engine->stripePool.get(), dst, main);
    if (engine->depthState == QVX_VIDEO_NO_MATCH) return QVX_VIDEO_NO_MATCH;
    if (engine->front.isFlat) return QVX_VIDEO_NO_DEPTH;
    return status != QVX_OK ? status : engine->depthState;
}
