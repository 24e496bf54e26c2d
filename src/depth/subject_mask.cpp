#include "depth/subject_mask.h"

#include <algorithm>

#include "core/boxes.h"
#include "depth/guided_filter.h"
#include "depth/views.h"
#include "nets/net_runner.h"
#include "platform/area_mean.h"
#include "platform/color_bands.h"
#include "platform/median.h"
#include "platform/min_max.h"
#include "platform/resize.h"
#include "platform/rotate.h"
#include "platform/scale.h"
#include "platform/status.h"
#include "portrait/mask_image.h"
#include "portrait/tone_tables.h"

namespace {

cv::Mat toSquare(const cv::Mat& region, int32_t side) {
    cv::Mat square(side, side, region.type());
    areaMean(nullptr, region, square);
    return square;
}

// The picture's region as the network wants it: BGR, upright, a square of that side.
cv::Mat makeInput(const MaskNetTask& task, int32_t side) {
    const ImageDesc& main = *task.main;
    const cv::Rect& r = task.region;
    cv::Mat halfLuma(r.size(), CV_8UC1);
    imgHalve(nullptr, lumaOf(main)(cv::Rect(2 * r.tl(), r.size() * 2)), halfLuma);
    const cv::Mat luma = toSquare(halfLuma, side);
    cv::Mat pairs = toSquare(chromaOf(main)(r), side);
    if (main.format == PIXFMT_NV12) imgSwapChromaBands(nullptr, 1, &pairs);

    cv::Mat colour(side, side, CV_8UC3);
    imgNV21ToBGR24Q14Bands(nullptr, 1, luma.data, side, pairs.data, 2 * side, side, side, colour.data, 3 * side);
    return dispRotateView(nullptr, colour, task.uprightAngle);
}

}  // namespace

cv::Rect dispSubjectRect(const FaceRect* boxes, int32_t count, cv::Size boxSize, cv::Size size) {
    if (count < 1) return {{0, 0}, size};
    const float sx = float(size.width) / float(boxSize.width), sy = float(size.height) / float(boxSize.height);
    int left = size.width, top = size.height, right = 0, bottom = 0;
    for (int32_t i = 0; i < count; ++i) {
        const int l = int(sx * float(boxes[i].left)), r = int(sx * float(boxes[i].right));
        const int t = int(sy * float(boxes[i].top)), b = int(sy * float(boxes[i].bottom));
        const int margin = int(float(std::max(b - t, r - l)) * 0.1f);
        left = std::min(left, std::max(l - margin, 0));
        top = std::min(top, std::max(t - margin, 0));
        right = std::max(right, std::min(r + margin, size.width));
        bottom = std::max(bottom, std::min(b + margin, size.height));
    }
    return {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

void dispStartMaskNet(RefocusEngine* engine, const ImageDesc* main, MaskNetTask* task, int32_t orientation) {
    const CaptureResult& capture = engine->capture;
    const cv::Size half(main->width / 2, main->height / 2);
    task->main = main;
    task->netId = engine->netId;
    task->netLoader = engine->netLoader;
    task->region =
        dispSubjectRect(capture.detectorRects, capture.detectorCount, {engine->workWidth, engine->workHeight}, half);
    task->wholePicture = task->region.empty();
    if (task->wholePicture) task->region = {{0, 0}, half};
    // Codes that don't exist stand for upright as the picture came; they were not turned with it.
    const uint32_t code = capture.faceValues[0];
    task->faceAngle = isFaceCode(code) ? uprightAngle(code) : (360 - orientation) % 360;
    task->uprightAngle = (task->faceAngle + orientation) % 360;
    task->pool = engine->poolSingle.get();
    task->taskId = parallelEnginePostTask(
        task->pool, [](void* t) { dispMaskNetTask(static_cast<MaskNetTask*>(t)); }, task);
    if (task->taskId < 0) dispMaskNetTask(task);
}

void dispMaskNetTask(MaskNetTask* task) {
    NetRunner* runner = nullptr;
    task->status = guarded([&]() -> uint32_t {
        const uint32_t status = netRunnerCreate(nullptr, task->netId, task->netLoader, &runner);
        if (status != QVX_OK) return status;
        const cv::Mat input = makeInput(*task, runner->width);
        task->output.create(input.size(), CV_8UC1);
        return uint32_t(
            netRunnerRun(runner, input.data, int32_t(input.step[0]), task->output.data, int32_t(task->output.step[0])));
    });
    netRunnerDestroy(&runner);
}

uint32_t dispFinishMaskNet(ParallelEngine* pool, MaskNetTask* task, const cv::Rect& rect, cv::Mat* mask) {
    if (task->taskId >= 0) parallelEngineWaitTask(task->pool, uint32_t(task->taskId));
    task->taskId = -1;
    if (task->status != QVX_OK || !mask) return task->status;
    const cv::Rect to = task->wholePicture ? cv::Rect({0, 0}, mask->size()) : rect;
    if (to.empty()) return QVX_BAD_ARGUMENT;
    dispRotateResultBack(nullptr, &task->output, task->faceAngle);
    ResizeTables tables;
    const uint32_t status = imgBuildResizeTables(task->output.cols, task->output.rows, 1, to.width, to.height, &tables);
    if (status != QVX_OK) return status;
    mask->setTo(0);
    cv::Mat part = (*mask)(to);
    return imgResizeBilinearBands(pool, 8, &task->output, &part, &tables);
}

uint32_t dispRefineMask(ParallelEngine* pool, const cv::Mat& guide, cv::Mat* mask) {
    cv::Mat filtered(mask->size(), CV_8UC1), smooth(mask->size(), CV_8UC1);
    const int32_t width = mask->cols, height = mask->rows;
    maxFilter(pool, *mask, filtered, Window::Square3);

    ImageDesc guideImage = {}, filteredImage = {};
    imgDescBGR24FromMat(&guideImage, &guide);
    imgDescGrayFromMat(&filteredImage, &filtered);
    GuidedFilterCtx* filter = nullptr;
    GuidedFilterParam param;
    param.radius = 5, param.subsample = 2;
    param.eps = 6.5025f;  // a hundredth of the full range, squared
    uint32_t status = gfCreate(&filter, GF_FAST);
    if (!status) status = gfSetGuide(pool, filter, &guideImage, &param, 1);
    if (!status) status = gfFilter(pool, filter, &filteredImage, &filteredImage);
    gfDestroy(&filter);
    if (status) return status;

    // The filter may widen the subject only where the network saw some of it.
    runBands(pool, freeBands(pool, height), height, 1, [&](int, int first, int end) {
        const int cols = width;  // a copy, or the loop is not vectorised: a written byte might change it
        for (int y = first; y < end; ++y) {
            const uint8_t* before = mask->ptr(y);
            uint8_t* after = filtered.ptr(y);
            for (int x = 0; x < cols; ++x)
                after[x] = uint8_t((std::max(after[x], before[x]) * std::min<int>(before[x], 128) + 64) >> 7);
        }
    });
    status = imgMedianFilter(pool, 8, filtered.data, width, smooth.data, width, width, height, 5);
    if (status) return status;
    for (int y = 0; y < height; ++y) applyTable(pmaskSCurveTable, smooth.ptr(y), width, mask->ptr(y));
    return QVX_OK;
}
