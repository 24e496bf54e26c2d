// The context of a mask, and its stages in order.
#include "portrait/mask_pipeline.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "platform/flood_fill.h"
#include "platform/numeric.h"
#include "portrait/mask_filters.h"
#include "portrait/mask_refine.h"
#include "portrait/mask_resize.h"
#include "portrait/stage.h"
#include "portrait/tone_tables.h"
#include "tv/memory.h"
#include "tv/parallel.h"

namespace {

constexpr uint32_t kWorkers = 4;
constexpr int32_t kMostFaces = 10;

// An image for the time of a call.
struct LocalImage {
    explicit LocalImage(MHandle memory) : memory(memory) {}
    LocalImage(const LocalImage&) = delete;
    ~LocalImage() { pmaskFreeImage(memory, &desc); }
    MHandle memory;
    ImageDesc desc = {};
};

// The photograph at the network's size. A smaller one can't be reduced, so it is converted and then enlarged.
uint32_t fillNetInput(PortraitMaskContext& context, const ImageDesc& input, ImageDesc& out) {
    if (input.width >= out.width && input.height >= out.height) return reduceToBgr(context.pool.get(), &input, &out);
    LocalImage bgr(context.memory);
    uint32_t status = pmaskAllocImage(context.memory, input.width, input.height, PIXFMT_BGR24, &bgr.desc);
    if (status == QVX_OK) status = reduceToBgr(context.pool.get(), &input, &bgr.desc);
    return status != QVX_OK ? status : pmaskResizeImage(context.memory, context.pool.get(), &bgr.desc, &out);
}

// The part of a picture of that size where the network saw people, with some room around them; in steps of 8 pixels, so
// that its working size is exactly half. Those far smaller than others only count when the app names them. Empty when
// that is nobody, or nearly the whole picture.
cv::Rect peopleIn(const ImageDesc& netMask, cv::Size size, const PortraitFaceInfo& faces) {
    const cv::Mat mask(netMask.height, netMask.width, CV_8UC1, netMask.plane[0], size_t(netMask.pitch[0]));
    cv::Mat seen = mask > 127;
    const auto scaled = [](int64_t v, int to, int from) { return int(v * to / from); };
    std::vector<FloodFillRegion> pieces;
    // OpenCV finds pieces, too, but starts threads for it that stay in the app.
    const auto addPieceAt = [&](int x, int y) {
        if (x < 0 || y < 0 || x >= seen.cols || y >= seen.rows || seen.at<uint8_t>(y, x) != 255) return;
        FloodFillRegion piece = {};
        if (imgFloodFill(seen.data, seen.cols, seen.rows, int32_t(seen.step[0]), x, y, 1, &piece, 8) != QVX_OK)
            throw std::bad_alloc();
        pieces.push_back(piece);
    };
    for (int32_t i = 0; i < faces.faceCount; ++i) {
        const FaceRect& face = faces.faces[i];
        addPieceAt(scaled((int64_t(face.left) + face.right) / 2, seen.cols, size.width),
                   scaled((int64_t(face.top) + face.bottom) / 2, seen.rows, size.height));
    }
    const size_t named = pieces.size();
    for (int y = 0; y < seen.rows; ++y)
        for (int x = 0; x < seen.cols; ++x) addPieceAt(x, y);

    uint32_t largest = 0;
    for (const FloodFillRegion& p : pieces) largest = std::max(largest, p.area);
    cv::Rect people;
    for (size_t i = 0; i < pieces.size(); ++i) {
        const FloodFillRegion& p = pieces[i];
        if (i < named || p.area >= largest / 10)
            people |= cv::Rect({p.minX, p.minY}, cv::Point(p.maxX + 1, p.maxY + 1));
    }
    if (people.empty()) return {};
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
uint32_t lookCloser(PortraitMaskContext* context, const ImageDesc& photo, uint32_t orientationCode,
                    const PortraitFaceInfo& faces) {
    if (photo.format != PIXFMT_NV21) return QVX_OK;
    const cv::Rect part = peopleIn(context->netMask, {photo.width, photo.height}, faces);
    if (part.empty()) return QVX_OK;
    ImageDesc view = photo;
    view.width = part.width;
    view.height = part.height;
    view.plane[0] += int64_t(part.y) * photo.pitch[0] + part.x;
    view.plane[1] += int64_t(part.y / 2) * photo.pitch[1] + part.x;
    const int32_t width = context->workWidth, height = context->workHeight;
    uint32_t status = runPersonNet(*context, view, orientationCode);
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
    const uint32_t status = steps([&] {
        if (!context->pool) check(QVX_BAD_ARGUMENT);
        tv::setMemoryManager(nullptr, nullptr, nullptr);
    });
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

uint32_t runPersonNet(PortraitMaskContext& context, const ImageDesc& photo, uint32_t orientationCode) {
    if (photo.format != PIXFMT_NV21 && photo.format != PIXFMT_BGR24) return QVX_BAD_ARGUMENT;
    return steps([&] {
        const MHandle memory = context.memory;
        ParallelEngine* pool = context.pool.get();
        context.netRan = false;
        context.inputWidth = photo.width;
        context.inputHeight = photo.height;
        context.inputFormat = photo.format;
        context.orientationCode = orientationCode;
        context.workWidth = photo.width >> context.scaleShift & ~3;
        context.workHeight = photo.height >> context.scaleShift & ~3;
        check(pmaskAllocImage(memory, context.workWidth, context.workHeight, PIXFMT_GRAY, &context.workMask));

        const int32_t side = context.runner->width;
        LocalImage seen(memory);
        check(pmaskAllocImage(memory, side, side, PIXFMT_BGR24, &seen.desc));
        check(pmaskAllocImage(memory, side, side, PIXFMT_GRAY, &context.netMask));
        check(fillNetInput(context, photo, seen.desc));
        check(runUpright(context.runner, seen.desc, orientationCode, context.netMask));

        // At the working size: cleared in the dark and the bright, and inverted.
        check(pmaskResizeImage(memory, pool, &context.netMask, &context.workMask));
        uint8_t inverted[256];
        for (int v = 0; v < 256; ++v) inverted[v] = uint8_t(255 - pmaskSCurveTable[v]);
        check(pmaskApplyLutParallel(pool, &context.workMask, inverted, nullptr));
        context.netRan = true;
    });
}

uint32_t runUpright(NetRunner* runner, ImageDesc& picture, uint32_t orientationCode, ImageDesc& mask) {
    if (orientationCode > 4) return QVX_BAD_ARGUMENT;
    return steps([&] {
        check(pmaskRotateImageDesc(nullptr, &picture, &picture, orientationCode, 0));
        check(uint32_t(netRunnerRun(runner, picture.plane[0], picture.pitch[0], mask.plane[0], mask.pitch[0])));
        check(pmaskRotateImageDesc(nullptr, &mask, &mask, orientationCode, 1));
    });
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

uint32_t refineMask(PortraitMaskContext& context, ImageDesc* mask) {
    if (mask->width != context.inputWidth || mask->height != context.inputHeight) return QVX_BAD_ARGUMENT;
    return steps([&] {
        const tv::PoolForLoops loops(context.pool.get());
        ScratchMask work(context.memory, context.workWidth, context.workHeight);
        check(pmaskRefineCoarse(context.memory, context.pool.get(), &context.guide, &context.workMask, &work.desc));
        check(finishMask(context.memory, context.pool.get(), &work.desc, mask));
    });
}

uint32_t findPerson(PortraitMask& context, const ImageDesc& photo, uint32_t orientationCode,
                    const PortraitFaceInfo& faces, ImageDesc* mask) {
    if (faces.faceCount > kMostFaces) return QVX_BAD_ARGUMENT;
    const PortraitNetParam net = {kPhotoPersonNet, loadPhotoPersonNet};
    uint32_t status = QVX_OK;
    if (!context) {
        PortraitMaskContext* made = nullptr;
        status = pmaskCreate(nullptr, &made);
        context.reset(made);
        if (status == QVX_OK) status = pmaskCreateNet(made, &net, nullptr);
    }
    if (status == QVX_OK) status = runPersonNet(*context, photo, orientationCode);
    if (status == QVX_OK) status = lookCloser(context.get(), photo, orientationCode, faces);
    if (status == QVX_OK) status = pmaskSetGuideImage(context.get(), &photo);
    if (status == QVX_OK) status = refineMask(*context, mask);
    if (status != QVX_OK) context.reset();
    return status;
}
