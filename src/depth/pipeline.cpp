// Runs the stages of a disparity call in order, and leaves the engine in a sound state however it ends.
#include "depth/pipeline.h"

#include <algorithm>

#include "calib/rectification.h"
#include "depth/boxes.h"
#include "depth/cleanup.h"
#include "depth/pipeline_body.h"
#include "depth/refinement.h"
#include "depth/views.h"
#include "platform/status.h"

namespace {

using Engine = RefocusEngine;

// The bilateral solver on its way. The task reads images of the call, so the call can't end before it.
class SolverInTheMaking {
public:
    ~SolverInTheMaking() { wait(); }
    void start(Engine* e, const cv::Mat& guideY, const cv::Mat& guideUV, const cv::Mat& subjectMask) {
        guideY_ = guideY, guideUV_ = guideUV, subjectMask_ = subjectMask;
        task_.pool = e->poolPairA.get();
        task_.guideY = &guideY_, task_.guideUV = &guideUV_, task_.subjectMask = &subjectMask_;
        pool_ = e->poolSingle.get();
        id_ = parallelEnginePostTask(
            pool_, [](void* t) { bilatSolverTask(static_cast<BilateralSolverTask*>(t)); }, &task_);
        if (id_ < 0) bilatSolverTask(&task_);
    }
    uint32_t collect(std::shared_ptr<BilateralSolver>* solver) {
        wait();
        *solver = std::move(task_.solver);
        return task_.status;
    }

private:
    void wait() {
        if (id_ >= 0) parallelEngineWaitTask(pool_, static_cast<uint32_t>(id_));
        id_ = -1;
    }
    BilateralSolverTask task_;
    cv::Mat guideY_, guideUV_, subjectMask_;
    ParallelEngine* pool_ = nullptr;
    int32_t id_ = -1;
};

// One disparity call after its checks. Pipelines A and B differ in where the working orientation comes from, in the
// size of the rectified views, and in that only part of B's rectified views is valid.
class DepthRun {
public:
    DepthRun(Engine* engine, const ImageDesc& main, const ImageDesc& aux, const DisparityRequest& request,
             bool anyAngle, SubjectMaskFinder* finder)
        : e(*engine), main(main), aux(aux), request(request), anyAngle(anyAngle), finder(finder) {}
    ~DepthRun() {
        if (searching) finder->finish(nullptr);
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
        if (e.calibrated) {
            const uint32_t status =
                anyAngle ? dispRectifySetupB(&e, main.width, main.height, aux.width, aux.height, request.orientation)
                         : dispRectifySetupA(&e, main.width, main.height, aux.width, aux.height);
            if (status != QVX_OK) return status;
        } else {
            if (anyAngle) return QVX_BAD_ARGUMENT;
            const cv::Size size = dispDeriveWorkingSize(e.sizeClass, main.width, main.height);
            e.workWidth = e.canvasWidth = size.width;
            e.workHeight = e.canvasHeight = size.height;
            if (size.width < 1 || size.height < 1) return QVX_BAD_ARGUMENT;
        }
        angle = anyAngle ? e.snappedAngle : request.orientation;
        const float scale = static_cast<float>(e.workHeight) / static_cast<float>(main.height);
        dispImportBoxes(&e, main, request, &faces, &extra, angle, scale);
        searching = finder && faces.count > 0 && finder->start(main, angle);
        dispRotateDetectorBoxes(&e, &detected, angle);
        return QVX_OK;
    }

    // The main view as it is (the guide) and both views rectified, all in working orientation.
    uint32_t prepareViews() {
        ParallelEngine* pool = e.poolWide.get();
        cv::Mat luma, chroma, second;
        uint32_t status = dispPrepareGuide(pool, main, nullptr, &luma, &chroma, e.workWidth, e.workHeight);
        if (!status) status = turn(luma, Engine::GuideLuma);
        if (!status) status = turn(chroma, Engine::GuideChroma);
        if (status) return status;
        // Holes are filled and edges found by the guide alone: all that can go on beside the matching.
        if (!searching) solver.start(&e, e.work[Engine::GuideLuma], e.work[Engine::GuideChroma], noMask());

        if (!e.calibrated) {
            status = dispPrepareLuma(pool, aux, &second, e.workWidth, e.workHeight);
            if (status) return status;
            stereoGammaMatchA(&luma, &second, pool);
            return turn(second, Engine::SecondView);
        }
        const cv::Size size = e.rectMaps[Engine::MainMapX].size();
        cv::Mat rectLuma(size, CV_8UC1), rectChroma(size / 2, CV_8UC2);
        second.create(e.rectMaps[Engine::AuxMapX].size(), CV_8UC1);
        status = (anyAngle ? caliRemapPairB : caliRemapPairA)(&e, &main, &aux, rectLuma, second, rectChroma);
        if (!status) status = turn(rectLuma, Engine::RectLuma);
        if (!status) status = turn(rectChroma, Engine::RectChroma);
        if (!status) status = turn(second, Engine::RectSecondView);
        if (!status && anyAngle) status = findValidSpans();
        return status;
    }

    uint32_t turn(const cv::Mat& image, int to) { return dispRotateView(e.poolWide.get(), image, &e.work[to], angle); }

    cv::Mat noMask() const { return cv::Mat::zeros(e.work[Engine::GuideLuma].size(), CV_8UC1); }

    // Which part of the rectified main view's rows and columns shows the picture.
    uint32_t findValidSpans() {
        ParallelEngine* pool = e.poolWide.get();
        const uint32_t status = dispRotateView(pool, e.rectMaps[Engine::MainValidMask], &valid, angle);
        if (status) return status;
        e.resultRowSpans = Buffer<ValidSpan>(valid.rows);
        e.resultColSpans = Buffer<ValidSpan>(valid.cols);
        cv::Mat filled = cv::Mat::zeros(valid.size(), CV_8UC1);
        const int32_t pitch = static_cast<int32_t>(valid.step[0]);
        caliRowValidSpanFill(pool, 8, valid.data, valid.cols, valid.rows, pitch, e.resultRowSpans.data(), filled.data);
        caliColValidSpan(pool, 8, filled.data, valid.cols, valid.rows, pitch, e.resultColSpans.data());
        return QVX_OK;
    }

    // Disparities and what belongs to them, in the guide's geometry.
    uint32_t match() {
        PipelineBodyArgs body;
        body.engine = &e;
        body.anyAngle = anyAngle;
        body.pictureLongSide = std::max(main.width, main.height);
        body.viewAngle = request.viewAngle;
        body.luma = e.work[e.calibrated ? Engine::RectLuma : Engine::GuideLuma];
        body.chroma = e.work[e.calibrated ? Engine::RectChroma : Engine::GuideChroma];
        body.secondView = e.work[e.calibrated ? Engine::RectSecondView : Engine::SecondView];
        if (!anyAngle) body.offset = {e.auxOffsetX, e.auxOffsetY};
        if (angle % 180 != 0) std::swap(body.offset.x, body.offset.y);
        body.valid = valid;
        body.wantCandidates = searching;
        uint32_t status = dispPipelineBody(body);
        if (status) return status;
        disparityOffset = body.disparityOffset, disparityRange = body.disparityRange;
        disparity = body.disparity, confidence = body.confidence;
        candidate = body.candidate, support = body.support;
        if (!e.calibrated) return QVX_OK;

        // Where nobody asks for the other two maps, the disparity stands in for them.
        if (!anyAngle)
            return caliSplatBackA(&e, &disparity, &confidence, searching ? &candidate : &disparity,
                                  searching ? &support : &disparity, angle);
        const cv::Size size = e.work[Engine::GuideLuma].size();
        const cv::Mat from[] = {disparity, confidence, searching ? candidate : disparity,
                                searching ? support : disparity};
        disparity = cv::Mat(size, CV_8UC1);
        confidence = cv::Mat(size, CV_32SC1);
        candidate = searching ? cv::Mat(size, CV_8UC1) : disparity;
        support = searching ? cv::Mat(size, CV_8UC1) : disparity;
        return caliSplatBackB(&e, &from[0], &from[1], &from[2], &from[3], &disparity, &confidence, &candidate, &support,
                              angle);
    }

    uint32_t cleanUp() {
        CleanupImages images;
        images.pool = e.poolWide.get();
        images.luma = e.work[Engine::GuideLuma], images.chroma = e.work[Engine::GuideChroma];
        images.support = support, images.candidate = candidate;
        images.disparity = disparity, images.confidence = confidence;
        if (searching) {
            searching = false;
            images.mask = noMask();
            const bool found = finder->finish(&images.mask);
            if (found)
                dispBoostMaskNearBoxes(images.chroma, &images.mask, faces, extra);
            else
                images.mask = cv::Mat();
            solver.start(&e, images.luma, images.chroma, found ? images.mask : noMask());
        }
        uint32_t status = QVX_OK;
        if (e.optionalCleanup) status = dispPostOptional(images, 250);
        if (!status && !images.mask.empty()) status = dispPostFaces(images, faces, detected, disparityRange);
        if (!status && extra.count > 0) status = dispPostBoxes(images, faces, extra);
        if (!status && e.finishing && !anyAngle) dispPostFinish(e, &confidence);
        dispZeroToOne(&confidence);
        return status;
    }

    // Refines the map and hands it to the engine in the capture's own orientation.
    uint32_t finish() {
        ParallelEngine* pool = e.poolWide.get();
        uint32_t status = solver.collect(&e.solver);
        if (!status) status = dispRefine(pool, e.solver.get(), confidence, &disparity);
        if (status) return status;
        double lowest = 255, highest = 0;
        cv::minMaxLoc(disparity, &lowest, &highest);
        e.disparityMin = static_cast<int32_t>(lowest);
        e.disparityMax = static_cast<int32_t>(highest);
        e.disparityOffset = disparityOffset;
        e.disparityRange = disparityRange;
        dispRotateFacesBack(e.faceRects, e.faceValues, e.faceCount, disparity.cols, disparity.rows, angle);
        status = dispRotateResultBack(pool, &disparity, angle);
        if (!status) e.disparity = disparity;
        return status;
    }

    Engine& e;
    const ImageDesc &main, &aux;
    const DisparityRequest& request;
    const bool anyAngle;
    SubjectMaskFinder* const finder;
    bool searching = false;  // the finder has begun and was not asked for its mask yet

    int32_t angle = 0;  // the clockwise turn into working orientation
    BoxList faces = {}, extra = {}, detected = {};
    cv::Mat valid;                                      // pipeline B: where the rectified main view is
    cv::Mat disparity, confidence, candidate, support;  // of the guide's size
    int32_t disparityOffset = 0, disparityRange = 0;
    SolverInTheMaking solver;
};

bool isPhotograph(const ImageDesc* image) {
    return image && isSemiPlanar420(image->format) && image->width > 1 && image->height > 1 && image->plane[0] &&
           image->plane[1];
}

bool fits(const ImageDesc* main, const ImageDesc* aux, const DisparityRequest* request) {
    return isPhotograph(main) && isPhotograph(aux) && aux->format == main->format && request && request->viewAngle > 0;
}

// What a failed call leaves: a flat map, with which a render gives the picture back as it was.
void leaveFlatMap(Engine* e) {
    if (e->workWidth < 1 || e->workHeight < 1) return;
    const uint32_t status = guarded([&]() -> uint32_t {
        e->disparity.create(e->workHeight, e->workWidth, CV_8UC1);
        e->disparity.setTo(0);
        return QVX_OK;
    });
    if (status != QVX_OK) e->disparity.release();
    e->disparityReady = status == QVX_OK;
}

}  // namespace

uint32_t dispRunPipeline(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                         const DisparityRequest* request, bool anyAngle, SubjectMaskFinder* finder) {
    if (!engine) return QVX_BAD_ARGUMENT;
    if (engine->mode != QVX_FULL) return QVX_FAILED;
    const int32_t orientation = request ? request->orientation : 0;
    if (!anyAngle && orientation != 0 && orientation != 90 && orientation != 180 && orientation != 270)
        return QVX_BAD_ARGUMENT;
    engine->mainImage = main;
    engine->auxImage = aux;
    const uint32_t status = guarded([&]() -> uint32_t {
        if (!fits(main, aux, request)) return QVX_BAD_ARGUMENT;
        return DepthRun(engine, *main, *aux, *request, anyAngle, finder).run();
    });
    engine->mainImage = engine->auxImage = nullptr;
    if (status == QVX_OK)
        engine->disparityReady = true;
    else
        leaveFlatMap(engine);
    return status;
}

uint32_t dispRunPipelineA(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                          const DisparityRequest* request) {
    return dispRunPipeline(engine, main, aux, request, false, nullptr);
}

uint32_t dispRunPipelineB(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                          const DisparityRequest* request) {
    return dispRunPipeline(engine, main, aux, request, true, nullptr);
}
