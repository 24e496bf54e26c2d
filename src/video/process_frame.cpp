// One video frame: collects and starts depth jobs, makes the blur map and renders.
#include <algorithm>

#include "platform/box_mean.h"
#include "platform/status.h"
#include "video/blur_map.h"
#include "video/depth_job.h"
#include "video/frame_kernels.h"

namespace {

// Depth that starts afresh differs a little from what was there: the blur changes over so many frames.
constexpr int kSettlingFrames = 12;
constexpr float kSettlingBlend = 0.2f;
constexpr uint32_t kViewsDontMatch = 0x10002, kNoDepth = 0x10007;

bool anyOf(uint32_t format, std::initializer_list<uint32_t> formats) {
    return std::find(formats.begin(), formats.end(), format) != formats.end();
}

bool usable(const ImageDesc& main, const ImageDesc* aux) {
    return anyOf(main.format, {PIXFMT_NV12, PIXFMT_NV21, PIXFMT_YV12}) &&
           (!aux ||
            (anyOf(aux->format, {PIXFMT_NV12, PIXFMT_NV21, PIXFMT_YV12, PIXFMT_GRAY}) && hasPlanes(*aux)));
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

// The estimator and every image, for the sizes of this pair; what was known of the scene is forgotten. When anything
// fails the next frame tries again.
uint32_t setUp(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux) {
    if (!engine->rectifyParamsSet) return QVX_NOT_READY;
    engine->estimator.reset();
    engine->mapToHalf = {};
    engine->frontValid = engine->newMapReady = engine->previousBlurMapValid = false;
    engine->front.spread = -1;
    engine->depthState = engine->lastJobResult = QVX_OK;
    engine->estimator.reset(kxDepthCreate(nullptr, main->width, main->height, aux->width, aux->height, 0,
                                          engine->calibrated ? &engine->calibration : nullptr));
    KxDepthContext* estimator = engine->estimator.get();
    if (!estimator) return QVX_NO_MEMORY;
    const uint32_t status = guarded([&]() -> uint32_t {
        if (engine->distortionSet)
            kxDepthSetDistortionCoef(estimator, engine->mainDistortion, engine->auxDistortion, engine->distortionFlag);
        const RectifyParams& r = engine->rectifyParams;
        const uint32_t status =
            kxDepthSetCaliData(estimator, r.calibFloatCount, r.mainCamWidth, r.mainCamHeight, r.auxCamWidth,
                               r.auxCamHeight, r.angleOffset, r.mainScale, r.auxScale);
        if (status != QVX_OK) return status;
        kxDepthSetImageDegree(estimator, engine->imageDegree);

        engine->jobMain = bkvdAllocImage(main->width, main->height, main->format);
        // Only the luma of the second view is looked at.
        engine->jobAux = bkvdAllocImage(aux->width, aux->height, main->format);
        std::fill(engine->jobAux.pixels.begin(), engine->jobAux.pixels.end(), 128);
        bkvdAllocFrameImages(engine, main->width, main->height);

        const ImageDesc* map = kxDepthGetDisparityImage(estimator);
        for (VideoImage* image : {&engine->front.image, &engine->back.image, &engine->radiusMap,
                                  &engine->smoothedRadiusMap, &engine->blurMap, &engine->previousBlurMap})
            *image = bkvdAllocImage(map->width, map->height, PIXFMT_GRAY);
        engine->mapScale = float(main->width) / float(map->width);
        const ImageDesc& half = engine->halfBlurMap.desc;
        if (half.width == 2 * map->width && half.height == 2 * map->height) return QVX_OK;
        return imgBuildResizeTables(map->width, map->height, 1, half.width, half.height, &engine->mapToHalf);
    });
    if (status != QVX_OK) engine->estimator.reset();
    return status;
}

// A requested restart waits until no job is left; that frame then neither collects nor starts one.
void restartDepth(VideoEngine* engine, VideoFrameParams& frame) {
    const bool refreshBegins = engine->previousRefresh == 0 && frame.refresh == 1;
    if (!refreshBegins && !engine->restartRequested) return;
    if (engine->jobId >= 0) {
        frame.refresh = 0;
        return;
    }
    kxDepthReset(engine->estimator.get());
    if (!engine->restartRequested) engine->newMapReady = false;
    engine->restartRequested = false;
    engine->jobAfresh = true;
}

void collectJob(VideoEngine* engine) {
    endJob(engine);
    if (engine->newMapReady) {
        std::swap(engine->front, engine->back);
        engine->frontValid = true;
        engine->newMapReady = false;
        if (engine->jobAfresh) engine->settling = kSettlingFrames;
        engine->jobAfresh = false;
    }
    engine->depthState = engine->lastJobResult;
}

void startJob(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, const VideoFrameParams& frame) {
    bkvdCopyImage(engine->stripePool.get(), &engine->jobMain.desc, main);
    ImageDesc luma = *aux;
    luma.format = PIXFMT_GRAY;
    bkvdCopyImage(engine->stripePool.get(), &engine->jobAux.desc, &luma);
    engine->launchFocusX = frame.focusX;
    engine->launchFocusY = frame.focusY;
    const KxFaceList faces = {engine->faces, engine->faceValues, engine->faceCount};
    kxDepthSetFaces(engine->estimator.get(), &faces);
    engine->jobDone.store(false, std::memory_order_relaxed);
    engine->jobId = parallelEnginePostTask(engine->jobPool.get(), bkvdDepthTask, engine);
}

void updateDepth(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, VideoFrameParams& frame) {
    restartDepth(engine, frame);
    if (jobRunning(engine)) return;
    if (frame.refresh == 0) return endJob(engine);
    collectJob(engine);
    if (aux) startJob(engine, main, aux, frame);
}

// The blur map that frames without blur leave behind, so that the next one fades in.
void keepSharp(VideoEngine* engine) {
    std::fill(engine->previousBlurMap.pixels.begin(), engine->previousBlurMap.pixels.end(), 0);
    engine->previousBlurMapValid = true;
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

// Fills halfBlurMap. Ends with this frame's map as the previous one.
void makeBlurMap(VideoEngine* engine, const VideoFrameParams& frame, const RadiusRange& range) {
    ParallelEngine* pool = engine->stripePool.get();
    VideoImage &radius = engine->radiusMap, &smooth = engine->smoothedRadiusMap, &blur = engine->blurMap;
    cv::Mat smoothLuma = smooth.luma(), blurLuma = blur.luma(), half = engine->halfBlurMap.luma();
    bkvdBuildRadiusMap(&engine->front.image.desc, &radius.desc, range.focus, range.above, range.below,
                       engine->radiusCapFactor);
    boxMean(pool, radius.luma(), smoothLuma, 1);
    uint8_t table[256];
    bkvdBuildBlurTable(table, frame.blurLevel, range.largest, engine->fullBlurMargin, engine->sharpMargin);
    for (uint8_t& value : table) value = engine->gammaTable[value];
    bkvdApplyLut(&smooth.desc, &radius.desc, table);
    boxMean(pool, radius.luma(), blurLuma, engine->smoothRadius);
    if (engine->previousBlurMapValid)
        bkvdBlendMapTemporal(&blur.desc, &engine->previousBlurMap.desc,
                             engine->settling > 0 ? kSettlingBlend : engine->blendFactor);
    engine->settling = std::max(engine->settling - 1, 0);

    if (engine->mapToHalf.table.empty())
        bkvdUpsamplePlane2x(&blur.desc, &engine->halfBlurMap.desc);
    else
        imgResizeBilinearBands(pool, 8, &blurLuma, &half, &engine->mapToHalf);
    std::swap(engine->blurMap, engine->previousBlurMap);
    engine->previousBlurMapValid = true;
}

void render(VideoEngine* engine, const ImageDesc* main, ImageDesc* dst, const VideoFrameParams& frame) {
    const ImageDesc* map = &engine->front.image.desc;
    const FaceRect& rect = engine->focusRect;
    const bool point = frame.focusX >= 0 && frame.focusY >= 0 && frame.focusX < main->width &&
                       frame.focusY < main->height;
    const bool area = std::min({rect.left, rect.top, rect.right, rect.bottom}) >= 0;
    if (frame.blurLevel < 1 || !engine->frontValid || (!point && !area)) {
        keepSharp(engine);
        return bkvdCopyImage(engine->stripePool.get(), dst, main);
    }
    const uint32_t focus = point ? bkvdSampleFocusPoint(map, frame.focusX, frame.focusY, engine->mapScale)
                                 : bkvdSampleFocusRect(map, main->width, main->height, &rect);
    const RadiusRange range = radiusRange(engine->front, int(focus));
    if (range.largest == 0) return bkvdCopyImage(engine->stripePool.get(), dst, main);
    makeBlurMap(engine, frame, range);
    bkvdBuildFramePyramid(engine, main);
    bkvdBlurBackground(engine);
    bkvdUpsampleToOutput(engine, main, std::min(range.largest / 8, 50), dst);
}

}  // namespace

uint32_t bkvdProcessFrame(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, ImageDesc* dst,
                          VideoFrameParams* params) {
    if (!engine || !main || !dst || !params || !bkvdCanCopy(*dst, *main)) return QVX_BAD_ARGUMENT;
    uint32_t status = guarded([&]() -> uint32_t {
        if (!usable(*main, aux)) return QVX_BAD_ARGUMENT;
        params->blurLevel = std::clamp(params->blurLevel, 0, 100);
        VideoFrameParams frame = *params;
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
            engine->previousRefresh = frame.refresh;
        }
        updateDepth(engine, main, aux, frame);
        engine->previousRefresh = frame.refresh;
        render(engine, main, dst, frame);
        return QVX_OK;
    });
    // Whatever went wrong, the viewer gets a picture.
    if (status != QVX_OK) bkvdCopyImage(engine->stripePool.get(), dst, main);
    if (engine->depthState == 2) return kViewsDontMatch;
    if (engine->front.spread == 0) return kNoDepth;
    return status != QVX_OK ? status : engine->depthState;
}
