// One frame pair: rectify it, take the newest finished map, move it to where the scene is now, start the next job.
#include "kestrix/frame_process.h"

#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>

#include "kestrix/depth_map_estimator/depth_worker.h"
#include "kestrix/depth_map_estimator/network_depth.h"
#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/epipolar_rectify/self_rectify.h"
#include "kestrix/estimator.h"
#include "kestrix/frame_shift.h"
#include "kestrix/map_warp.h"
#include "kestrix/remap_frame.h"
#include "kestrix/remap_tables.h"

void kxDepthWaitForJob(KxDepthContext* ctx) {
    if (ctx->taskId >= 0) parallelEngineWaitTask(ctx->pool.get(), static_cast<uint32_t>(ctx->taskId));
    ctx->taskId = -1;
}

void kxDepthPrepareStrides(KxDepthContext* ctx) {
    const uint32_t format = ctx->mainInput->format;
    const bool kept = isRgb24(format) || format == PIXFMT_GRAY;
    ImageDesc& image = ctx->mainWorkColour;
    image.format = kept ? format : uint32_t(PIXFMT_YUV24);
    image.pitch[0] = (format == PIXFMT_GRAY ? 1 : 3) * image.width;
}

namespace {

constexpr int kFewestDisparities = 16;

// The ends of a search, in disparities that rise with nearness. Regions at its rims count as mistaken, and the lower
// rim is wider by one: where disparities fall, and near things lie there, the search begins one lower.
struct Depths {
    int far, near;
};

// of: the context or its job.
template <class Search>
Depths searched(const Search& of) {
    return kxNearSign(of.quarterTurns) > 0 ? Depths{of.disparityMin, of.disparityMax}
                                           : Depths{-of.disparityMax - 1, -of.disparityMin - 1};
}
template <class Search>
void setSearched(Search* of, Depths depths) {
    const bool rises = kxNearSign(of->quarterTurns) > 0;
    of->disparityMin = rises ? depths.far : -depths.near - 1;
    of->disparityMax = rises ? depths.near : -depths.far - 1;
}

// The smallest search that the matcher takes, that reaches from these depths to infinity, where bare walls end up, and
// whose rims hold nothing: regions there count as mistaken. If that is too wide, the far end is given up.
Depths roundUp(Depths depths) {
    int count = 0, far;
    do {
        count += kFewestDisparities;
        far = std::min(depths.far, -1 - kxRegionRim(count));
    } while (count < kKxMostDisparities && far + count <= depths.near);
    far = std::max(far, depths.near - count + 1);
    return {far, far + count - 1};
}

// The range that the matches gave, with some room. False when they gave none.
bool setSearchRange(KxDepthContext* ctx) {
    int &low = ctx->disparityMin, &high = ctx->disparityMax;
    if (ctx->mode == 1) {
        const int count = std::min((high - low + 16) / 16 * 16, kKxMostDisparities);
        high = low + count - 1;
        return count >= kFewestDisparities;
    }
    low += kKxRangeRoom;
    high -= kKxRangeRoom;
    const int extra = (high - low) / 3 + 5;
    low -= extra;
    high += extra;
    if (high < low) return false;
    setSearched(ctx, roundUp(searched(*ctx)));
    return true;
}

// Gives the second view the first one's brightness and contrast. Each camera exposes for itself, and features are
// compared as they are. Small differences do no harm; what is nearly black or flat stays so and matches nothing.
void matchTones(const std::vector<uint8_t>& mainView, std::vector<uint8_t>& auxView) {
    cv::Scalar mainMean, mainDeviation, auxMean, auxDeviation;
    cv::meanStdDev(mainView, mainMean, mainDeviation);
    cv::meanStdDev(auxView, auxMean, auxDeviation);
    const double gain = mainDeviation[0] / std::max(auxDeviation[0], 1.0);
    if (gain < 0.25 || (gain > 0.75 && gain < 1.33) || gain > 4) return;
    cv::Mat view(auxView);
    view.convertTo(view, -1, gain, mainMean[0] - gain * auxMean[0]);
}

// Measures the rectification and builds the job's remap tables from it. False when the views can't be rectified.
bool rectify(KxDepthContext* ctx) {
    const int width = ctx->rectifiedWidth, height = ctx->rectifiedHeight;
    std::vector<uint8_t> mainView(size_t(width) * height), auxView(mainView.size());
    kxRemapPlane(ctx->mainInput, mainView.data(), width, height, ctx->mainBaseX.data(), ctx->mainBaseY.data());
    kxRemapPlane(ctx->auxInput, auxView.data(), width, height, ctx->auxBaseX.data(), ctx->auxBaseY.data());
    matchTones(mainView, auxView);
    ctx->disparityMin = ctx->disparityMax = 0;  // scattered matches give no limits, and an earlier frame's don't count
    if (!kxComputeRectification(ctx, mainView.data(), auxView.data())) return false;
    if (ctx->mode == 1) ctx->disparityMax = std::max(ctx->disparityMax, ctx->disparityMin + 35);

    using Table = std::vector<float>;
    auto build = [&](const Table& baseX, const Table& baseY, Table& jobX, Table& jobY, KxMatrix3* H, float scale) {
        kxBuildRectifyMaps(baseX.data(), baseY.data(), jobX.data(), jobY.data(), width, height, ctx->jobWidth,
                           ctx->jobHeight, H, ctx->quarterTurns, 1, 1, scale, scale);
    };
    build(ctx->mainBaseX, ctx->mainBaseY, ctx->mainJobX, ctx->mainJobY, &ctx->mainHomography, 1);
    build(ctx->auxBaseX, ctx->auxBaseY, ctx->auxJobX, ctx->auxJobY, &ctx->auxHomography, 1 / ctx->auxScale);
    if (setSearchRange(ctx) || ctx->mode != 0) return true;
    ctx->rectifyFlag = 1;
    return false;
}

// Copies for the next job all that it reads.
void prepareJob(KxDepthContext* ctx) {
    kxDepthPrepareStrides(ctx);
    kxRemapImage(ctx->mainInput, &ctx->mainWorkColour, ctx->mainJobX.data(), ctx->mainJobY.data());
    kxRemapPlane(ctx->auxInput, ctx->auxJobPlane.data(), ctx->jobWidth, ctx->jobHeight, ctx->auxJobX.data(),
                 ctx->auxJobY.data());
    ctx->mainJobPlane = ctx->launchLuma = ctx->luma;

    KxJobInput& job = ctx->job;
    job.disparityMin = ctx->disparityMin;
    job.disparityMax = ctx->disparityMax;
    job.quarterTurns = ctx->quarterTurns;
    job.mode = ctx->mode;
    job.shiftX = ctx->launchPosition.x - ctx->mapFramePosition.x;
    job.shiftY = ctx->launchPosition.y - ctx->mapFramePosition.y;
    job.newMapShare = ctx->newMapShare;
    job.restart = ctx->firstFrame != 0;
    kxPrepareJobFaces(ctx);
}

// The map of an earlier frame, moved by (dx, dy). Pixels that come from outside repeat the border.
void moveMap(const uint8_t* from, uint8_t* to, int width, int height, float dx, float dy) {
    auto source = [](int at, float shift, int size) {
        return std::clamp(static_cast<int>(at - double(shift) + 0.5), 0, size - 1);
    };
    std::vector<int> columns(width);
    for (int x = 0; x < width; ++x) columns[x] = source(x, dx, width);
    for (int y = 0; y < height; ++y, to += width) {
        const uint8_t* row = from + int64_t(source(y, dy, height)) * width;
        for (int x = 0; x < width; ++x) to[x] = row[columns[x]];
    }
}

// Features lie in the middle of the picture. What is nearer beside them shows in a map of the widest search.
void searchNearThings(KxDepthContext* ctx) {
    constexpr int kRim = kxRegionRim(kKxMostDisparities);
    Depths depths = searched(*ctx);
    const int nearest = std::max(depths.near + kRim, kKxMostDisparities - 2);
    setSearched(&ctx->job, {nearest - kKxMostDisparities + 1, nearest});
    depths.near = std::max(depths.near, kxFindNearest(ctx) + kRim - 1);
    setSearched(ctx, roundUp(depths));
    setSearched(&ctx->job, searched(*ctx));
}

KxDepthStatus firstMap(KxDepthContext* ctx) {
    ctx->framePosition = ctx->mapFramePosition = ctx->launchPosition = {};
    prepareJob(ctx);
    if (ctx->mode == 0) searchNearThings(ctx);
    kxDepthWorker(ctx);
    if (ctx->jobLackedMemory) return kKxNoMemory;
    ctx->carriedMap = ctx->jobMap;
    ctx->firstFrame = 0;
    return kKxOk;
}

KxDepthStatus followingMap(KxDepthContext* ctx) {
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    // Read once: a job that ends from now on is the next frame's.
    const bool finished = ctx->jobFinished.load(std::memory_order_acquire) == 1;
    if (finished) kxDepthWaitForJob(ctx);
    const KxDepthStatus status = finished && ctx->jobLackedMemory ? kKxNoMemory : kKxOk;
    if (finished && status == kKxOk) {
        ctx->mapFrameMap = ctx->jobMap;
        ctx->mapFrameLuma = ctx->launchLuma;
        ctx->mapFramePosition = ctx->launchPosition;
        ctx->mapFrameFace = ctx->job.faceCount > 0 ? ctx->job.faces[0] : FaceRect{};
    }
    float dx = ctx->framePosition.x - ctx->mapFramePosition.x, dy = ctx->framePosition.y - ctx->mapFramePosition.y;
    kxEstimateFrameShift(ctx->mapFrameLuma.data(), ctx->luma.data(), ctx->validMask.data(), ctx->mapFrameMap.data(),
                         width, height, &dx, &dy, 1);
    ctx->framePosition = {dx + ctx->mapFramePosition.x, dy + ctx->mapFramePosition.y};

    const float most = std::max(std::abs(dx), std::abs(dy));
    // The more the picture moves, the less the last map is worth.
    ctx->newMapShare = std::clamp(static_cast<float>(most * 0.08), 0.2f, 0.9f);
    if (kxFaceHasGone(*ctx, &dx, &dy) || (most < 50 && most > 0.5f))
        moveMap(ctx->mapFrameMap.data(), ctx->carriedMap.data(), width, height, dx, dy);
    else
        ctx->carriedMap = ctx->mapFrameMap;

    if (!finished) return status;
    ctx->launchPosition = ctx->framePosition;
    prepareJob(ctx);
    ctx->jobFinished.store(0, std::memory_order_relaxed);
    ctx->taskId = parallelEnginePostTask(
        ctx->pool.get(), [](void* c) { kxDepthWorker(static_cast<KxDepthContext*>(c)); }, ctx);
    if (ctx->taskId < 0) ctx->jobFinished.store(1, std::memory_order_relaxed);  // not taken: the next frame tries again
    return status;
}

KxDepthStatus process(KxDepthContext* ctx, uint32_t flags) {
    // After a reset a job of the old scene may still run.
    if (ctx->firstFrame) kxDepthWaitForJob(ctx);
    std::fill(ctx->disparityPixels.begin(), ctx->disparityPixels.end(), kKxNoDepth);
    // kxFocusBehindHysteresis keeps its state in a map's first pixels: here is none.
    std::fill_n(ctx->disparityPixels.begin(), 2, uint8_t(0));
    std::fill(ctx->carriedMap.begin(), ctx->carriedMap.end(), kKxNoDepth);
    if ((flags == 0 || flags == 0x10) && ctx->rectifyFlag == 1 && !rectify(ctx)) return kKxNoMatch;

    kxRemapPlane(ctx->mainInput, ctx->luma.data(), ctx->jobWidth, ctx->jobHeight, ctx->mainJobX.data(),
                 ctx->mainJobY.data());
    const KxDepthStatus status = ctx->firstFrame ? firstMap(ctx) : followingMap(ctx);
    if (!(flags & 1)) kxWarpMapToFrame(ctx);
    return status;
}

}  // namespace

KxDepthStatus kxDepthProcess(KxDepthContext* ctx, ImageDesc* main, ImageDesc* aux, uint32_t flags, float) {
    if (!ctx || !main || !aux || main->format != aux->format || !kxCanRemap(main->format)) return kKxUnusable;
    if (ctx->jobWidth == 0) return kKxUnusable;  // no calibration yet
    ctx->mainInput = main;
    ctx->auxInput = aux;
    KxDepthStatus status = kKxNoMemory;
    try {
        status = process(ctx, flags);
    } catch (const std::bad_alloc&) {
    }
    ctx->mainInput = ctx->auxInput = nullptr;
    return status;
}
