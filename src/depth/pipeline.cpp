// Runs the stages of a disparity call in order, and leaves the engine in a sound state however it ends.
#include "depth/pipeline.h"

#include <algorithm>
#include <functional>

#include "calib/remap.h"
#include "calib/splat.h"
#include "calib/valid_spans.h"
#include "depth/boxes.h"
#include "depth/capture_geometry.h"
#include "depth/face_cleanup.h"
#include "depth/match_views.h"
#include "depth/optional/box_cleanup.h"
#include "depth/optional/depth_sensor.h"
#include "depth/refinement.h"
#include "depth/subject_mask.h"
#include "depth/views.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

// Work beside the call's own. It reads images of the call, so the call can't end before it.
class BackgroundWork {
public:
    ~BackgroundWork() { wait(); }
    void start(ParallelEngine* pool, std::function<uint32_t()> work) {
        pool_ = pool, work_ = std::move(work);
        id_ = parallelEnginePostTask(
            pool, [](void* w) { static_cast<BackgroundWork*>(w)->run(); }, this);
        if (id_ < 0) run();
    }
    // Returns what the work did.
    uint32_t wait() const {
        if (id_ >= 0) parallelEngineWaitTask(pool_, static_cast<uint32_t>(id_));
        return status_;
    }

private:
    void run() { status_ = guarded(work_); }
    std::function<uint32_t()> work_;
    uint32_t status_ = QVX_OK;
    ParallelEngine* pool_ = nullptr;
    int32_t id_ = -1;
};

// One disparity call after its checks.
class DepthRun {
public:
    DepthRun(RefocusEngine* engine, const ImageDesc& main, const ImageDesc& aux, const DisparityRequest& request)
        : e(*engine), main(main), aux(aux), request(request),
          tilted(!dispIsLevel(engine->camera, {main.width, main.height}, request.orientation)) {}
    ~DepthRun() {
        finding.wait();
        if (search.taskId >= 0) dispFinishMaskNet(pool, &search, {}, nullptr);
    }

    uint32_t run() {
        uint32_t status = setUp();
        if (!status) status = prepareViews();
        if (!status) status = match();
        if (!status) status = cleanUp();
        if (!status) status = finish();
        return status;
    }

private:
    // Maps, working size and orientation, and the boxes in it.
    uint32_t setUp() {
        const uint32_t status = (tilted ? dispRectifySetupB : dispRectifySetupA)(&e, main.width, main.height, aux.width,
                                                                                 aux.height, request.orientation);
        if (status != QVX_OK) return status;
        angle = tilted ? e.maps.snappedAngle : request.orientation;
        const float scale = static_cast<float>(e.workHeight) / static_cast<float>(main.height);
        dispImportBoxes(&e, main, request, &faces, &extra, angle, scale);
        searching = e.netLoader && seesAFace();
        if (searching) dispStartMaskNet(&e, &main, &search, angle);
        dispRotateDetectorBoxes(&e, &detected, angle);
        return QVX_OK;
    }

    bool seesAFace() const {
        cv::Rect picture(0, 0, e.workWidth, e.workHeight);
        if (angle % 180 != 0) std::swap(picture.width, picture.height);
        return std::any_of(faces.boxes, faces.boxes + faces.count, [&](const FaceRect& face) {
            return !(cv::Rect({face.left, face.top}, cv::Point(face.right, face.bottom)) & picture).empty();
        });
    }

    // The main view as it is (the guide) and both views rectified, all in working orientation.
    uint32_t prepareViews() {
        uint32_t status = dispPrepareGuide(pool, main, searching ? &guideColour : nullptr, &guideLuma, &guideChroma,
                                           e.workWidth, e.workHeight);
        if (status) return status;
        for (cv::Mat* view : {&guideLuma, &guideChroma, &guideColour}) turn(view);
        startSolver();

        const cv::Size size = e.maps.rectMaps[RectificationMaps::MainMapX].size();
        views.luma = newImage(size, CV_8UC1), views.chroma = newImage(size / 2, CV_8UC2);
        views.second = newImage(e.maps.rectMaps[RectificationMaps::AuxMapX].size(), CV_8UC1);
        status = (tilted ? caliRemapPairB : caliRemapPairA)(&e.maps, &main, &aux, views.luma, views.second,
                                                            views.chroma, pool);
        if (status) return status;
        views.offset = e.maps.auxOffset;
        if (angle % 180 != 0) std::swap(views.offset.x, views.offset.y);
        cv::Mat& valid = views.valid = e.maps.rectMaps[RectificationMaps::MainValidMask];
        for (cv::Mat* view : {&views.luma, &views.chroma, &views.second, &valid}) turn(view);
        if (!tilted) return QVX_OK;
        e.maps.resultRowSpans = Buffer<ValidSpan>(valid.rows);
        caliRowValidSpan(pool, 8, valid.data, valid.cols, valid.rows, static_cast<int32_t>(valid.step[0]),
                         e.maps.resultRowSpans.data());
        return QVX_OK;
    }

    // Into working orientation.
    void turn(cv::Mat* image) const {
        if (!image->empty()) *image = dispRotateView(pool, *image, angle);
    }

    // Holes are filled and edges found by the guide and the subject's mask alone: all that goes on beside the matching.
    void startSolver() {
        if (searching) finding.start(e.poolSingle.get(), [this] { return findSubject(); });
        solving.start(e.poolSingle.get(), [this] {
            finding.wait();
            const cv::Mat mask = subjectMask.empty() ? noMask() : subjectMask;
            solverTask.pool = e.poolPairA.get();
            solverTask.guideY = &guideLuma, solverTask.guideUV = &guideChroma, solverTask.subjectMask = &mask;
            bilatSolverTask(&solverTask);
            return solverTask.status;
        });
    }

    uint32_t findSubject() {
        ParallelEngine* const pair = e.poolPairA.get();
        cv::Mat mask = noMask();
        const cv::Rect part = dispSubjectRect(detected.boxes, detected.count, mask.size(), mask.size());
        const uint32_t status = dispFinishMaskNet(pair, &search, part, &mask);
        if (status) return status;
        dispBoostMaskNearBoxes(guideChroma, &mask, faces, extra);
        dispRefineMask(pair, guideColour, &mask);
        subjectMask = mask;
        return QVX_OK;
    }

    cv::Mat noMask() const { return newImage(guideLuma.size(), CV_8UC1).setTo(0); }

    // Disparities and what belongs to them, in the guide's geometry.
    uint32_t match() {
        SensorView sensor;
        uint32_t status = QVX_OK;
        if (!tilted) status = dispReadSensor(e, {main.width, main.height}, angle, faces, &sensor);
        if (!status) status = dispMatchViews(e, views, sensor, searching, &found);
        if (status) return status;

        cv::Mat* const rawDisparity = searching ? &found.rawDisparity : nullptr;
        cv::Mat* const texture = searching ? &found.texture : nullptr;
        if (!tilted)
            return caliSplatBackA(&e.maps, &found.disparity, &found.confidence, rawDisparity, texture, angle, pool);
        const MatchedMaps rectified = found;
        const cv::Size size = guideLuma.size();
        found.disparity = cv::Mat(size, CV_8UC1), found.confidence = cv::Mat(size, CV_32SC1);
        if (searching) found.rawDisparity = cv::Mat(size, CV_8UC1), found.texture = cv::Mat(size, CV_8UC1);
        return caliSplatBackB(&e.maps, &rectified.disparity, &rectified.confidence, &rectified.rawDisparity,
                              &rectified.texture, &found.disparity, &found.confidence, rawDisparity, texture, angle,
                              pool);
    }

    uint32_t cleanUp() {
        CleanupImages images;
        images.pool = pool;
        images.luma = guideLuma, images.chroma = guideChroma;
        images.texture = found.texture, images.rawDisparity = found.rawDisparity;
        images.disparity = found.disparity, images.confidence = found.confidence;
        finding.wait();
        images.mask = subjectMask;
        uint32_t status = QVX_OK;
        if (e.depthSettings.optionalCleanup) status = dispPostOptional(images, 250);
        if (!status && !images.mask.empty()) status = dispPostFaces(images, faces, detected, found.disparityRange);
        if (!status && extra.count > 0) status = dispPostBoxes(images, faces, extra);
        if (!status && e.depthSettings.finishing && !tilted) dispPostFinish(e, &found.confidence);
        dispZeroToOne(&found.confidence);
        return status;
    }

    // Refines the map and hands it to the engine in the capture's own orientation.
    uint32_t finish() {
        cv::Mat& disparity = found.disparity;
        uint32_t status = solving.wait();
        if (!status) status = dispRefine(pool, solverTask.solver.get(), found.confidence, &disparity);
        if (status) return status;
        CaptureResult& result = e.capture;
        double lowest = 255, highest = 0;
        cv::minMaxLoc(disparity, &lowest, &highest);
        result.disparityMin = static_cast<int32_t>(lowest);
        result.disparityMax = static_cast<int32_t>(highest);
        result.disparityOffset = found.disparityOffset;
        result.disparityRange = found.disparityRange;
        dispRotateFacesBack(result.faceRects, result.faceValues, result.faceCount, disparity.size(), angle);
        dispRotateResultBack(pool, &disparity, angle);
        result.disparity = disparity;
        return QVX_OK;
    }

    RefocusEngine& e;
    ParallelEngine* const pool = e.poolWide.get();
    const ImageDesc &main, &aux;
    const DisparityRequest& request;
    const bool tilted;  // not level: the maps tell how to turn it, and leave parts of the views empty
    MaskNetTask search;
    bool searching = false;  // there are a face and a network: the subject is looked for

    int32_t angle = 0;  // the clockwise turn into working orientation
    BoxList faces = {}, extra = {}, detected = {};
    cv::Mat guideLuma, guideChroma, guideColour;  // the last only while searching
    RectifiedViews views;
    MatchedMaps found;    // by match() brought to the guide's geometry
    cv::Mat subjectMask;  // of the guide's size; empty when there is none
    BilateralSolverTask solverTask;
    BackgroundWork finding, solving;
};

bool isPhotograph(const ImageDesc* image) {
    return image && isSemiPlanar420(image->format) && image->width > 1 && image->height > 1 && hasPlanes(*image);
}

bool fits(const ImageDesc* main, const ImageDesc* aux, const DisparityRequest* request) {
    return isPhotograph(main) && isPhotograph(aux) && aux->format == main->format && request && request->viewAngle > 0;
}

// What a failed call leaves: a flat map, with which a render gives the picture back as it was.
void leaveFlatMap(RefocusEngine* e) {
    CaptureResult& result = e->capture;
    result.disparity.release();  // whatever happens, an earlier photograph's map is gone
    result.faceCount = 0;        // and so are its faces; this one's may still be turned
    if (e->workWidth < 1 || e->workHeight < 1) return;
    guarded([&]() -> uint32_t {
        // Not in place: an image for which there is no memory would have a size without pixels.
        const cv::Mat flat = cv::Mat::zeros(e->workHeight, e->workWidth, CV_8UC1);
        result.disparity = flat;
        return QVX_OK;
    });
}

}  // namespace

uint32_t dispRunPipeline(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                         const DisparityRequest* request) {
    if (!engine) return QVX_BAD_ARGUMENT;
    if (engine->mode != QVX_FULL) return QVX_FAILED;
    const uint32_t status = guarded([&]() -> uint32_t {
        if (!fits(main, aux, request)) return QVX_BAD_ARGUMENT;
        return DepthRun(engine, *main, *aux, *request).run();
    });
    if (status != QVX_OK) leaveFlatMap(engine);
    engine->capture.disparityReady = true;  // also without a size or memory for a flat map
    return status;
}
