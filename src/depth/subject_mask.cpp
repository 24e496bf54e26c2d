#include "depth/subject_mask.h"

#include <algorithm>
#include <new>

#include "depth/boxes.h"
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

namespace {

// Takes the mask's gray zone back, and lets sure pixels reach 255.
constexpr uint8_t kToneCurve[256] = {
    0,   0,   0,   1,   1,   1,   1,   2,   2,   2,   2,   2,   2,   2,   3,   3,   3,   4,   4,   4,   5,   5,
    6,   6,   7,   7,   8,   8,   8,   9,   9,   10,  11,  11,  12,  13,  13,  14,  15,  16,  17,  18,  19,  20,
    21,  22,  23,  24,  25,  26,  27,  28,  29,  30,  32,  33,  35,  36,  37,  38,  39,  40,  41,  42,  43,  44,
    46,  47,  48,  49,  50,  51,  53,  54,  55,  56,  57,  59,  60,  62,  63,  64,  65,  67,  68,  69,  70,  71,
    73,  74,  75,  76,  78,  79,  80,  81,  83,  84,  86,  87,  89,  90,  92,  93,  95,  96,  98,  99,  100, 102,
    103, 104, 105, 107, 108, 109, 110, 112, 113, 114, 116, 117, 118, 120, 121, 122, 123, 125, 126, 127, 129, 130,
    132, 133, 134, 136, 137, 139, 140, 141, 143, 144, 146, 147, 148, 150, 151, 152, 154, 155, 156, 158, 159, 160,
    162, 163, 165, 166, 167, 169, 170, 171, 173, 174, 176, 177, 179, 180, 182, 183, 185, 186, 188, 189, 191, 192,
    194, 195, 197, 198, 199, 201, 202, 204, 205, 207, 208, 210, 211, 212, 214, 215, 216, 217, 218, 219, 221, 222,
    223, 224, 225, 227, 228, 230, 231, 232, 233, 235, 236, 237, 238, 239, 240, 241, 242, 243, 244, 245, 246, 246,
    247, 248, 248, 249, 250, 250, 251, 251, 252, 252, 253, 253, 253, 254, 254, 254, 254, 254, 254, 254, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
};

// Small regions are enlarged.
cv::Mat toSquare(const cv::Mat& region, int32_t side) {
    cv::Mat square(side, side, region.type());
    if (std::min(region.cols, region.rows) >= side) {
        areaMean(nullptr, region, square);
        return square;
    }
    ResizeTables tables;
    if (imgBuildResizeTables(region.cols, region.rows, uint32_t(region.channels()), side, side, &tables) != QVX_OK)
        throw std::bad_alloc();
    imgResizeBilinearBands(nullptr, 1, &region, &square, &tables);
    return square;
}

// The picture's region as the network wants it: BGR, upright, a square of that side.
cv::Mat makeInput(const MaskNetTask& task, int32_t side) {
    const ImageDesc& main = *task.main;
    const cv::Rect& r = task.region;
    cv::Mat halfLuma(r.size(), CV_8UC1);
    imgDownscaleNV21Bands(nullptr, 1, main.plane[0] + size_t(2) * r.y * main.pitch[0] + 2 * r.x, 2 * r.width,
                          2 * r.height, main.pitch[0], halfLuma.data, r.width, r.height, int32_t(halfLuma.step[0]));
    const cv::Mat luma = toSquare(halfLuma, side);
    const cv::Mat chroma(main.height / 2, main.width / 2, CV_8UC2, main.plane[1], size_t(main.pitch[1]));
    cv::Mat pairs = toSquare(chroma(r), side);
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
    task->faceAngle = dispUprightAngle(capture.faceValues[0]);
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
    const GuidedFilterParam param = {5, 6.5025f, 2};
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
    for (int y = 0; y < height; ++y)
        std::transform(smooth.ptr(y), smooth.ptr(y) + width, mask->ptr(y), [](uint8_t v) { return kToneCurve[v]; });
    return QVX_OK;
}
