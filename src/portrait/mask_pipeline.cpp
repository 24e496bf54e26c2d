// The context of a mask, and its stages in order.
#include "portrait/mask_pipeline.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <opencv2/imgproc.hpp>

#include "platform/numeric.h"
#include "portrait/mask_filters.h"
#include "portrait/mask_refine.h"
#include "portrait/mask_resize.h"
#include "portrait/optional/profile.h"
#include "portrait/optional/refine_modes.h"
#include "portrait/stage.h"
#include "portrait/tone_tables.h"
#include "tv/memory.h"
#include "tv/parallel.h"

namespace {

constexpr uint32_t kWorkers = 4;
constexpr int32_t kNetThreads = 1;  // it takes 5 ms; more threads wait for each other at every layer

// An image for the time of a call.
struct LocalImage {
    explicit LocalImage(MHandle memory) : memory(memory) {}
    LocalImage(const LocalImage&) = delete;
    ~LocalImage() { pmaskFreeImage(memory, &desc); }
    MHandle memory;
    ImageDesc desc = {};
};

// The box as it lies in the turned picture, whose side is `size`.
FaceRect turned(const FaceRect& r, uint32_t orientationCode, int32_t size) {
    const auto [l, t, right, b] = r;
    switch (orientationCode) {
        case 2: return {std::min(t, b), std::min(l, right), std::max(t, b), std::max(l, right)};
        case 3:
            return {std::min(t, b), std::min(size - l, size - right), std::max(t, b), std::max(size - l, size - right)};
        default:
            return {std::min(l, right), std::min(size - b, size - t), std::max(l, right), std::max(size - b, size - t)};
    }
}

// The photograph at the network's size. A smaller one can't be reduced, so it is converted and then enlarged.
uint32_t fillNetInput(PortraitMaskContext& context, const ImageDesc& input, ImageDesc& out) {
    if (input.width >= out.width && input.height >= out.height) return reduceToBgr(context.pool.get(), &input, &out);
    LocalImage bgr(context.memory);
    uint32_t status = pmaskAllocImage(context.memory, input.width, input.height, PIXFMT_BGR24, &bgr.desc);
    if (status == QVX_OK) status = reduceToBgr(context.pool.get(), &input, &bgr.desc);
    return status != QVX_OK ? status : pmaskResizeImage(context.memory, context.pool.get(), &bgr.desc, &out);
}

// What the network answered, at the working size: cleared in the dark and the bright, and inverted.
uint32_t fillWorkMask(PortraitMaskContext& context, const ImageDesc& netOutput) {
    const uint32_t status = pmaskResizeImage(context.memory, context.pool.get(), &netOutput, &context.workMask);
    if (status != QVX_OK) return status;
    uint8_t inverted[256];
    for (int v = 0; v < 256; ++v) inverted[v] = uint8_t(255 - pmaskSCurveTable[v]);
    return pmaskApplyLutParallel(context.pool.get(), &context.workMask, inverted, nullptr);
}

uint32_t runNet(PortraitMaskContext& context, const ImageDesc& input, const PortraitNetParam& param,
                uint32_t orientationCode, const PortraitFaceInfo& faces, const ImageDesc* premask) {
    const MHandle memory = context.memory;
    context.inputWidth = input.width;
    context.inputHeight = input.height;
    context.inputFormat = input.format;
    context.orientationCode = orientationCode;
    context.workWidth = input.width >> context.scaleShift & ~3;
    context.workHeight = input.height >> context.scaleShift & ~3;
    uint32_t status = pmaskAllocImage(memory, context.workWidth, context.workHeight, PIXFMT_GRAY, &context.workMask);
    if (status != QVX_OK) return status;

    int32_t size = 0, height = 0;
    status = netRunnerGetInputSize(int32_t(param.netId), &size, &height);
    if (status != QVX_OK) return status;
    LocalImage netInput(memory), netOutput(memory), hint(memory);
    if ((status = pmaskAllocImage(memory, size, size, PIXFMT_BGR24, &netInput.desc))) return status;
    if ((status = pmaskAllocImage(memory, size, size, PIXFMT_GRAY, &netOutput.desc))) return status;
    if (premask) {
        if ((status = pmaskAllocImage(memory, size, size, PIXFMT_GRAY, &hint.desc))) return status;
        if ((status = pmaskResizeImage(memory, context.pool.get(), premask, &hint.desc))) return status;
    }

    Buffer<FaceRect> boxes(size_t(std::max(faces.faceCount, 0)), memory);
    const float across = float(size) / float(input.width), down = float(size) / float(input.height);
    for (size_t i = 0; i < boxes.size(); ++i) {
        // Far outside the picture is all the same, and turning the boxes can't overflow.
        const auto scaled = [size](int32_t v, float scale) {
            return std::clamp(saturateToInt<int32_t>(float(v) * scale), -8 * size, 8 * size);
        };
        const FaceRect& face = faces.faces[i];
        boxes[i] = {scaled(face.left, across), scaled(face.top, down), scaled(face.right, across),
                    scaled(face.bottom, down)};
    }
    if ((status = fillNetInput(context, input, netInput.desc))) return status;
    RegionList regions = {std::max(faces.faceCount, 0), boxes.data()};
    status = pmaskRotateAndRunNet(memory, context.runner, &netInput.desc, orientationCode,
                                  premask ? &hint.desc : nullptr, &regions, &netOutput.desc, nullptr);
    if (status != QVX_OK) return status;

    if ((status = pmaskAllocImageLike(memory, &netOutput.desc, &context.netMask))) return status;
    if ((status = pmaskCopyImage(&netOutput.desc, &context.netMask))) return status;
    if ((status = fillWorkMask(context, netOutput.desc))) return status;

    if (faces.points && faces.pointCount > 0) {
        Buffer<int32_t> points(size_t(faces.pointCount) * 2, memory);
        const float scale[2] = {float(context.workWidth) / float(input.width),
                                float(context.workHeight) / float(input.height)};
        for (size_t i = 0; i < points.size(); ++i)
            points[i] = saturateToInt<int32_t>(float(faces.points[i]) * scale[i % 2]);
        context.points = std::move(points);
    }
    context.netRan = 1;
    if (!premask) return QVX_OK;
    status = pmaskAllocImageLike(memory, premask, &context.premask);
    return status != QVX_OK ? status : pmaskCopyImage(premask, &context.premask);
}

// The part of a picture of that size where the network saw people, with some room around them; in steps of 8 pixels, so
// that its working size is exactly half. Empty when that is nobody, or nearly the whole picture.
cv::Rect peopleIn(const ImageDesc& netMask, cv::Size size) {
    const cv::Mat seen(netMask.height, netMask.width, CV_8UC1, netMask.plane[0], size_t(netMask.pitch[0]));
    cv::Mat pieces, stats, centres;
    const int count = cv::connectedComponentsWithStats(seen > 127, pieces, stats, centres);
    int largest = 0;
    for (int i = 1; i < count; ++i) largest = std::max(largest, stats.at<int>(i, cv::CC_STAT_AREA));
    cv::Rect people;
    for (int i = 1; i < count; ++i) {
        const int* piece = stats.ptr<int>(i);
        if (piece[cv::CC_STAT_AREA] >= largest / 10) people |= cv::Rect(piece[0], piece[1], piece[2], piece[3]);
    }
    if (people.empty()) return {};
    const auto scaled = [](int v, int to, int from) { return int(int64_t(v) * to / from); };
    const int left = scaled(people.x, size.width, seen.cols), right = scaled(people.br().x, size.width, seen.cols);
    const int top = scaled(people.y, size.height, seen.rows), bottom = scaled(people.br().y, size.height, seen.rows);
    const int room = std::max(right - left, bottom - top) / 7;
    const cv::Point from(std::max(left - room, 0) & ~7, std::max(top - room, 0) & ~7);
    const cv::Point to(std::min(right + room, size.width) & ~7, std::min(bottom + room, size.height) & ~7);
    const cv::Rect part(from, to);
    return double(part.area()) > 0.9 * double(size.area()) ? cv::Rect() : part;
}

// People who are small in a photograph are smaller still in what the network sees. Shows it the part where it found
// them once more, as large as it can take it. The rest is background.
uint32_t lookCloser(PortraitMaskContext* context, const ImageDesc& photo, const PortraitNetParam& net,
                    uint32_t orientationCode, const PortraitFaceInfo& faces) {
    const cv::Rect part = peopleIn(context->netMask, {photo.width, photo.height});
    if (part.empty()) return QVX_OK;
    ImageDesc view = photo;
    view.width = part.width;
    view.height = part.height;
    view.plane[0] += int64_t(part.y) * photo.pitch[0] + part.x;
    view.plane[1] += int64_t(part.y / 2) * photo.pitch[1] + part.x;
    const int32_t width = context->workWidth, height = context->workHeight;
    uint32_t status = pmaskRunNet(context, &view, &net, orientationCode, &faces, nullptr);
    if (status != QVX_OK) return status;

    LocalImage close(context->memory);
    std::swap(close.desc, context->workMask);
    if ((status = pmaskAllocImage(context->memory, width, height, PIXFMT_GRAY, &context->workMask))) return status;
    const ImageDesc &from = close.desc, &to = context->workMask;
    std::memset(to.plane[0], 255, size_t(to.pitch[0]) * size_t(height));
    const int32_t x = std::min(part.x / 2, width - from.width), y = std::min(part.y / 2, height - from.height);
    status = pmaskCopyPlane(from.plane[0], uint32_t(from.width), from.height, from.pitch[0], 1,
                            to.plane[0] + int64_t(y) * to.pitch[0] + x, to.pitch[0]);
    context->inputWidth = photo.width;
    context->inputHeight = photo.height;
    context->workWidth = width;
    context->workHeight = height;
    return status;
}

}  // namespace

uint32_t pmaskCreate(MHandle memory, PortraitMaskContext** out) {
    if (!out) return QVX_BAD_ARGUMENT;
    void* block = MMemAlloc(memory, sizeof(PortraitMaskContext));
    if (!block) return QVX_NO_MEMORY;
    auto* context = new (block) PortraitMaskContext;
    context->memory = memory;
    context->pool.reset(parallelEngineCreate(memory, kWorkers));
    const uint32_t status = context->pool ? maskStage([]() -> uint32_t {
        tv::setMemoryManager(nullptr, nullptr, nullptr);
        return QVX_OK;
    })
                                          : uint32_t(QVX_BAD_ARGUMENT);
    if (status != QVX_OK) {
        context->~PortraitMaskContext();
        MMemFree(memory, context);
        return status;
    }
    *out = context;
    return QVX_OK;
}

void pmaskDestroy(PortraitMaskContext** inout) {
    if (!inout || !*inout) return;
    PortraitMaskContext* context = *inout;
    const MHandle memory = context->memory;
    netRunnerDestroy(&context->runner);
    for (ImageDesc* image : {&context->guide, &context->netMask, &context->workMask, &context->premask})
        pmaskFreeImage(memory, image);
    context->~PortraitMaskContext();
    MMemFree(memory, context);
    tv::releaseMemoryManager();
    *inout = nullptr;
}

uint32_t pmaskCreateNet(PortraitMaskContext* context, const PortraitNetParam* param, NetRunner** runner) {
    if (!context || !param || !param->loader) return QVX_BAD_ARGUMENT;
    const uint32_t status = netRunnerCreate(context->memory, int32_t(param->netId), param->loader, &context->runner);
    if (status == QVX_OK && runner) *runner = context->runner;
    return status;
}

uint32_t pmaskRunNet(PortraitMaskContext* context, const ImageDesc* input, const PortraitNetParam* param,
                     uint32_t orientationCode, const PortraitFaceInfo* faces, const ImageDesc* premask) {
    if (!context || !input || !param || !param->loader || !faces || (faces->faceCount >= 1 && !faces->faces) ||
        (input->format != PIXFMT_NV21 && input->format != PIXFMT_BGR24))
        return QVX_BAD_ARGUMENT;
    return maskStage([&] { return runNet(*context, *input, *param, orientationCode, *faces, premask); });
}

uint32_t pmaskRotateAndRunNet(MHandle memory, NetRunner* runner, ImageDesc* netInput, uint32_t orientationCode,
                              const ImageDesc* premask, RegionList* regions, ImageDesc* netOutput, ImageDesc* rawCopy) {
    if (!netInput || !netOutput || !netInput->plane[0] || !netOutput->plane[0] || netInput->width != netOutput->width ||
        netInput->height != netOutput->height)
        return QVX_BAD_ARGUMENT;
    LocalImage turnedInput(memory), turnedOutput(memory), turnedPremask(memory);
    ImageDesc *in = netInput, *out = netOutput;
    uint32_t status;
    if (orientationCode >= 2) {
        if (orientationCode > 4 || !regions || !regions->rects) return QVX_BAD_ARGUMENT;
        const auto turn = [&](const ImageDesc* from, LocalImage& to) -> uint32_t {
            const uint32_t allocated = pmaskAllocImageLike(memory, from, &to.desc);
            return allocated != QVX_OK ? allocated : pmaskRotateImageDesc(memory, from, &to.desc, orientationCode, 0);
        };
        if ((status = turn(netInput, turnedInput))) return status;
        if ((status = pmaskAllocImageLike(memory, netOutput, &turnedOutput.desc))) return status;
        if (premask && (status = turn(premask, turnedPremask))) return status;
        in = &turnedInput.desc;
        out = &turnedOutput.desc;
        if (premask) premask = &turnedPremask.desc;
        for (int32_t i = 0; i < regions->count; ++i)
            regions->rects[i] = turned(regions->rects[i], orientationCode, netInput->height);
    }
    netRunnerSetThreadNum(runner, kNetThreads);
    if ((status = netRunnerSetRegions(runner, regions))) return status;
    if (premask && (status = netRunnerPrepareWorkImage(runner, premask->plane[0], premask->pitch[0]))) return status;
    status = uint32_t(netRunnerRun(runner, in->plane[0], in->pitch[0], out->plane[0], out->pitch[0]));
    if (status != QVX_OK) return status;
    if (rawCopy && (status = pmaskCopyImage(out, rawCopy))) return status;
    return orientationCode >= 2 ? pmaskRotateImageDesc(memory, out, netOutput, orientationCode, 1) : uint32_t(QVX_OK);
}

uint32_t pmaskSetGuideImage(PortraitMaskContext* context, const ImageDesc* input) {
    if (!context || !input) return QVX_BAD_ARGUMENT;
    const uint32_t status =
        pmaskAllocImage(context->memory, context->workWidth, context->workHeight, PIXFMT_BGR24, &context->guide);
    if (status != QVX_OK) return status;
    if (input->format == PIXFMT_BGR24 && input->width == context->workWidth && input->height == context->workHeight)
        return pmaskCopyImage(input, &context->guide);
    return reduceToBgr(context->pool.get(), input, &context->guide);
}

uint32_t pmaskRefine(PortraitMaskContext* context, const ImageDesc* input, uint32_t mode, uint32_t flags,
                     ImageDesc* outMask) {
    if (!context || !input || !outMask || input->width != context->inputWidth ||
        input->height != context->inputHeight || outMask->width != input->width || outMask->height != input->height ||
        input->format != context->inputFormat)
        return QVX_BAD_ARGUMENT;
    if (!context->netRan || (mode != 0 && !context->guide.plane[0])) return QVX_NOT_READY;
    if (mode > 7) return QVX_BAD_ARGUMENT;
    return steps([&] {
        const MHandle memory = context->memory;
        ParallelEngine* pool = context->pool.get();
        const tv::PoolForLoops loops(pool);
        const bool byProfile = flags & 1;
        if (mode == 0) {
            check(pmaskResizeImage(memory, pool, &context->netMask, outMask));
        } else {
            ScratchMask mask(memory, context->workWidth, context->workHeight);
            ImageDesc& work = mask.desc;
            if (mode == 3) {
                check(refineBySolver(*context, *input, &work, outMask));
                pmaskInvert(outMask);
            } else {
                check(mode >= 4 ? prepareByLandmarks(*context, flags & 2, &work)
                                : pmaskRefineCoarse(memory, pool, &context->guide, &context->workMask, &work));
                // Even modes stay at the working size until the end.
                const auto finish = byProfile ? pmaskRefineFine : refineFineInverted;
                check(finish(memory, pool, input, &context->guide, &work, context->scaleShift, mode, outMask,
                             mode % 2 == 0));
            }
        }
        if (!byProfile) return;
        if (mode < 5 || !context->premask.plane[0]) check(QVX_BAD_ARGUMENT);
        check(pmaskRefineByProfile(memory, pool, context->orientationCode, &context->netMask, outMask,
                                   &context->premask, outMask));
        pmaskInvert(outMask);
    });
}

uint32_t findPerson(PortraitMask& context, const ImageDesc& photo, uint32_t orientationCode,
                    const PortraitFaceInfo& faces, ImageDesc* mask) {
    const PortraitNetParam net = {kPhotoPersonNet, loadPhotoPersonNet};
    uint32_t status = QVX_OK;
    if (!context) {
        PortraitMaskContext* made = nullptr;
        status = pmaskCreate(nullptr, &made);
        context.reset(made);
        if (status == QVX_OK) status = pmaskCreateNet(made, &net, nullptr);
    }
    if (status == QVX_OK) status = pmaskRunNet(context.get(), &photo, &net, orientationCode, &faces, nullptr);
    if (status == QVX_OK) status = lookCloser(context.get(), photo, net, orientationCode, faces);
    if (status == QVX_OK) status = pmaskSetGuideImage(context.get(), &photo);
    if (status == QVX_OK) status = pmaskRefine(context.get(), &photo, 2, 0, mask);
    if (status != QVX_OK) context.reset();
    return status;
}
