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
        id_ = parallelEnginePostTask(pool, [](void* w) { static_cast<BackgroundWork*>(w)->run(); }, this);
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

// One disparity call after its checks. Pipelines A and B differ in where the working orientation comes from, in the
// size of the rectified views, and in that only part of B's rectified views is valid.
class DepthRun {
public:
    DepthRun(RefocusEngine* engine, const ImageDesc& main, const ImageDesc& aux, const DisparityRequest& request)
        : e(*engine), main(main), aux(aux), request(request), anyAngle(!isRightAngle(request.orientation)) {}
    ~DepthRun() {
        finding.wait();
        if (subject.taskId >= 0) dispFinishMaskNet(pool, &subject, {}, nullptr);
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
        const uint32_t status =
            anyAngle ? dispRectifySetupB(&e, main.width, main.height, aux.width, aux.height, request.orientation)
                     : dispRectifySetupA(&e, main.width, main.height, aux.width, aux.height);
        if (status != QVX_OK) return status;
        angle = anyAngle ? e.maps.snappedAngle : request.orientation;
        const float scale = static_cast<float>(e.workHeight) / static_cast<float>(main.height);
        dispImportBoxes(&e, main, request, &faces, &extra, angle, scale);
        searching = e.netLoader && seesAFace();
        if (searching) dispStartMaskNet(&e, &main, &subject, angle);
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
        luma = newImage(size, CV_8UC1), chroma = newImage(size / 2, CV_8UC2);
        second = newImage(e.maps.rectMaps[RectificationMaps::AuxMapX].size(), CV_8UC1);
        status = (anyAngle ? caliRemapPairB : caliRemapPairA)(&e.maps, &main, &aux, luma, second, chroma, pool);
        if (status) return status;
        for (cv::Mat* view : {&luma, &chroma, &second}) turn(view);
        if (!anyAngle) return QVX_OK;

        // Which part of the rectified main view's rows shows the picture.
        valid = e.maps.rectMaps[RectificationMaps::MainValidMask];
        turn(&valid);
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
            solver.pool = e.poolPairA.get();
            solver.guideY = &guideLuma, solver.guideUV = &guideChroma, solver.subjectMask = &mask;
            bilatSolverTask(&solver);
            return solver.status;
        });
    }

    uint32_t findSubject() {
        ParallelEngine* const pair = e.poolPairA.get();
        cv::Mat mask = noMask();
        const cv::Rect part = dispSubjectRect(detected.boxes, detected.count, mask.size(), mask.size());
        const uint32_t status = dispFinishMaskNet(pair, &subject, part, &mask);
        if (status) return status;
        dispBoostMaskNearBoxes(guideChroma, &mask, faces, extra);
        dispRefineMask(pair, guideColour, &mask);
        subjectMask = mask;
        return QVX_OK;
    }

    cv::Mat noMask() const { return newImage(guideLuma.size(), CV_8UC1).setTo(0); }

    // Disparities and what belongs to them, in the guide's geometry.
    uint32_t match() {
        MatchViewsArgs views;
        views.engine = &e;
        views.anyAngle = anyAngle;
        views.picture = {main.width, main.height};
        views.luma = luma, views.chroma = chroma, views.secondView = second;
        views.offset = e.maps.auxOffset;
        if (angle % 180 != 0) std::swap(views.offset.x, views.offset.y);
        views.valid = valid;
        views.wantCandidates = searching;
        SensorView sensor;
        uint32_t status = anyAngle ? uint32_t(QVX_OK) : dispReadSensor(e, views.picture, angle, faces, &sensor);
        views.sensor = &sensor;
        if (!status) status = dispMatchViews(views);
        if (status) return status;
        disparityOffset = views.disparityOffset, disparityRange = views.disparityRange;
        disparity = views.disparity, confidence = views.confidence;
        candidate = views.candidate, support = views.support;
        cv::Mat *const third = searching ? &candidate : nullptr, *const fourth = searching ? &support : nullptr;
        if (!anyAngle) return caliSplatBackA(&e.maps, &disparity, &confidence, third, fourth, angle, pool);
        const cv::Size size = guideLuma.size();
        disparity = cv::Mat(size, CV_8UC1), confidence = cv::Mat(size, CV_32SC1);
        if (searching) candidate = cv::Mat(size, CV_8UC1), support = cv::Mat(size, CV_8UC1);
        return caliSplatBackB(&e.maps, &views.disparity, &views.confidence, &views.candidate, &views.support,
                              &disparity, &confidence, third, fourth, angle, pool);
    }

    uint32_t cleanUp() {
        CleanupImages images;
        images.pool = pool;
        images.luma = guideLuma, images.chroma = guideChroma;
        images.support = support, images.candidate = candidate;
        images.disparity = disparity, images.confidence = confidence;
        finding.wait();
        images.mask = subjectMask;
        uint32_t status = QVX_OK;
        if (e.depthSettings.optionalCleanup) status = dispPostOptional(images, 250);
        if (!status && !images.mask.empty()) status = dispPostFaces(images, faces, detected, disparityRange);
        if (!status && extra.count > 0) status = dispPostBoxes(images, faces, extra);
        if (!status && e.depthSettings.finishing && !anyAngle) dispPostFinish(e, &confidence);
        dispZeroToOne(&confidence);
        return status;
    }

    // Refines the map and hands it to the engine in the capture's own orientation.
    uint32_t finish() {
        uint32_t status = solving.wait();
        if (!status) status = dispRefine(pool, solver.solver.get(), confidence, &disparity);
        if (status) return status;
        CaptureResult& result = e.capture;
        double lowest = 255, highest = 0;
        cv::minMaxLoc(disparity, &lowest, &highest);
        result.disparityMin = static_cast<int32_t>(lowest);
        result.disparityMax = static_cast<int32_t>(highest);
        result.disparityOffset = disparityOffset;
        result.disparityRange = disparityRange;
        dispRotateFacesBack(result.faceRects, result.faceValues, result.faceCount, disparity.size(), angle);
        dispRotateResultBack(pool, &disparity, angle);
        result.disparity = disparity;
        return QVX_OK;
    }

    RefocusEngine& e;
    ParallelEngine* const pool = e.poolWide.get();
    const ImageDesc &main, &aux;
    const DisparityRequest& request;
    const bool anyAngle;
    MaskNetTask subject;
    bool searching = false;  // for the subject

    int32_t angle = 0;  // the clockwise turn into working orientation
    BoxList faces = {}, extra = {}, detected = {};
    cv::Mat guideLuma, guideChroma, guideColour;  // the last only while searching
    cv::Mat luma, chroma, second;  // the rectified views
    cv::Mat valid;                 // pipeline B: where the rectified main view is
    cv::Mat disparity, confidence, candidate, support;  // of the guide's size
    int32_t disparityOffset = 0, disparityRange = 0;
    cv::Mat subjectMask;  // of the guide's size; empty when there is none
    BilateralSolverTask solver;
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
        result.disparity = cv::Mat::zeros(e->workHeight, e->workWidth, CV_8UC1);
        return QVX_OK;
    });
    result.disparityReady = !result.disparity.empty();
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
    if (status == QVX_OK)
        engine->capture.disparityReady = true;
    else
        leaveFlatMap(engine);
    return status;
}
