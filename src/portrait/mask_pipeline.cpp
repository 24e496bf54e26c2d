// The context of a mask, and its stages in order.
#include "portrait/mask_pipeline.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <vector>

#include "platform/flood_fill.h"
#include "platform/numeric.h"
#include "portrait/area_reduce.h"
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
// that its working size is exactly half. Those far smaller than others only count when the app names them. The whole
// picture when that is nobody, or nearly all of it.
cv::Rect peopleIn(const ImageDesc& netMask, cv::Size size, const PortraitFaceInfo& faces) {
    cv::Mat seen = lumaOf(netMask) > 127;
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
    const auto wholeSteps = [](int side) { return side < 8 ? side : side & ~7; };
    const cv::Rect whole(0, 0, wholeSteps(size.width), wholeSteps(size.height));
    if (people.empty()) return whole;
    const int left = scaled(people.x, size.width, seen.cols), right = scaled(people.br().x, size.width, seen.cols);
    const int top = scaled(people.y, size.height, seen.rows), bottom = scaled(people.br().y, size.height, seen.rows);
    const int room = std::max(right - left, bottom - top) / 7;
    const cv::Point from(std::max(left - room, 0) & ~7, std::max(top - room, 0) & ~7);
    const cv::Point to(std::min(right + room, size.width) & ~7, std::min(bottom + room, size.height) & ~7);
    const cv::Rect part(from, to);
    return part.empty() || double(part.area()) > 0.9 * double(size.area()) ? whole : part;
}

ImageDesc partOf(const ImageDesc& picture, const cv::Rect& part) {
    ImageDesc view = picture;
    view.width = part.width;
    view.height = part.height;
    const FormatGeometry& format = *formatGeometry(picture.format);
    for (int p = 0; p < format.planes; ++p) {
        const PlaneGeometry& g = format.plane[p];
        view.plane[p] += int64_t(part.y >> g.shiftY) * picture.pitch[p] + (part.x >> g.shiftX) * g.bytes;
    }
    return view;
}

// The steps of a run. They throw what fails.

// Shows the network a picture and keeps the answer. seen becomes the picture as the network saw it, upright.
void lookAt(PortraitMaskContext& context, const ImageDesc& picture, uint32_t orientationCode, ImageDesc& seen) {
    context.netRan = false;
    if (picture.format != PIXFMT_NV21 && picture.format != PIXFMT_BGR24) check(QVX_BAD_ARGUMENT);
    const int32_t side = context.runner->width;
    check(pmaskAllocImage(context.memory, side, side, PIXFMT_BGR24, &seen));
    check(pmaskAllocImage(context.memory, side, side, PIXFMT_GRAY, &context.netMask));
    check(fillNetInput(context, picture, seen));
    check(runUpright(context.runner, seen, orientationCode, context.netMask));
}

// What the network misses in a picture, it often sees in the mirror image: takes the mean of both masks.
void lookInTheMirror(PortraitMaskContext& context, uint32_t orientationCode, ImageDesc& seen) {
    const auto mirror = [](ImageDesc& image, int type) {
        cv::Mat pixels(image.height, image.width, type, image.plane[0], size_t(image.pitch[0]));
        cv::flip(pixels, pixels, 1);
    };
    ImageDesc& mask = context.netMask;
    ScratchMask mirrored(context.memory, mask.width, mask.height);
    mirror(seen, CV_8UC3);
    check(runUpright(context.runner, seen, 1, mirrored.desc));
    mirror(mirrored.desc, CV_8UC1);
    check(pmaskRotateImageDesc(nullptr, &mirrored.desc, &mirrored.desc, orientationCode, 1));
    check(combineMasks(nullptr, &mask, &mirrored.desc, &mask,
                       [](uint8_t a, uint8_t b, uint8_t) { return uint8_t((a + b + 1) / 2); }));
}

// Says which picture the next working mask and guide belong to.
void setSizes(PortraitMaskContext& context, const ImageDesc& picture) {
    context.inputWidth = picture.width;
    context.inputHeight = picture.height;
    context.workWidth = picture.width >> context.scaleShift & ~3;
    context.workHeight = picture.height >> context.scaleShift & ~3;
}

// Brings what the network saw to the working size.
void makeWorkMask(PortraitMaskContext& context) {
    ParallelEngine* pool = context.pool.get();
    check(pmaskAllocImage(context.memory, context.workWidth, context.workHeight, PIXFMT_GRAY, &context.workMask));
    check(pmaskResizeImage(context.memory, pool, &context.netMask, &context.workMask));
    // Cleared in the dark and the bright, and inverted. The refinement multiplies two masks of the person, both made of
    // this one: only of its root does that leave the edge where the network saw it.
    uint8_t inverted[256];
    for (int v = 0; v < 256; ++v) inverted[v] = uint8_t(255 - std::lround(std::sqrt(255.0 * pmaskSCurveTable[v])));
    check(pmaskApplyLutParallel(pool, &context.workMask, inverted, nullptr));
    context.netRan = true;
}

// Around the part whose mask is there, all is background. But people may stand in the last columns and rows, fewer than
// 8, that no part reaches: those are like the ones before them.
void completeMask(const ImageDesc& mask, const cv::Rect& part) {
    cv::Mat all = lumaOf(mask);
    const int right = part.br().x, bottom = part.br().y;
    all.rowRange(0, part.y) = 0;
    all.rowRange(bottom, all.rows) = 0;
    for (int y = part.y; y < bottom; ++y) {
        uint8_t* row = all.ptr(y);
        std::memset(row, 0, size_t(part.x));
        std::memset(row + right, right + 8 > all.cols ? row[right - 1] : 0, size_t(all.cols - right));
    }
    for (int y = bottom; y < all.rows && bottom + 8 > all.rows; ++y) all.row(bottom - 1).copyTo(all.row(y));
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
        if (!context->pool) check(QVX_NO_MEMORY);  // or no threads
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
    return steps([&] {
        context.inputFormat = photo.format;
        context.orientationCode = orientationCode;
        setSizes(context, photo);
        LocalImage seen(context.memory);
        lookAt(context, photo, orientationCode, seen.desc);
        makeWorkMask(context);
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
    const uint32_t status = steps([&] {
        if (!context) {
            const PortraitNetParam net = {kPhotoPersonNet, loadPhotoPersonNet};
            PortraitMaskContext* made = nullptr;
            check(pmaskCreate(nullptr, &made));
            context.reset(made);
            check(pmaskCreateNet(made, &net, nullptr));
        }
        LocalImage seen(context->memory);
        lookAt(*context, photo, orientationCode, seen.desc);
        // People who are small in a photograph are smaller still in what the network sees. So it sees the part where it
        // found them once more, as large as it can take it, and only that part is refined.
        const cv::Rect part = peopleIn(context->netMask, {photo.width, photo.height}, faces);
        const ImageDesc view = partOf(photo, part);
        ImageDesc viewMask = partOf(*mask, part);
        if (view.width < photo.width || view.height < photo.height) lookAt(*context, view, orientationCode, seen.desc);
        lookInTheMirror(*context, orientationCode, seen.desc);
        setSizes(*context, view);
        makeWorkMask(*context);
        check(pmaskSetGuideImage(context.get(), &view));
        check(refineMask(*context, &viewMask));
        completeMask(*mask, part);
    });
    if (status != QVX_OK) context.reset();
    return status;
}
