// The stages of a depth job, from the two views to the finished map.
#include "kestrix/depth_map_estimator/depth_worker.h"

#include <algorithm>
#include <cstring>

#include "kestrix/depth_map_estimator/candidates.h"
#include "kestrix/depth_map_estimator/census.h"
#include "kestrix/depth_map_estimator/cross_aggregation.h"
#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/depth_map_estimator/edge_filters.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "kestrix/depth_map_estimator/median.h"
#include "kestrix/depth_map_estimator/network_depth.h"
#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/depth_map_estimator/semi_global.h"
#include "kestrix/depth_map_estimator/temporal_blend.h"
#include "kestrix/depth_map_estimator/worker_scratch.h"
#include "platform/status.h"

namespace {

constexpr int32_t kArmBasis = 256;
constexpr uint8_t kOutsideValue = 180;  // of pixels that the calibration maps don't reach

// The grid of blocks that the views are matched on.
struct Grid {
    int width, height, D;
    size_t blocks;
    explicit Grid(const KxDepthContext& ctx)
        : width(ctx.jobWidth / ctx.blockWidth), height(ctx.jobHeight / ctx.blockHeight),
          D(ctx.job.disparityMax - ctx.job.disparityMin + 1), blocks(size_t(width) * height) {}
};

void keepScratch(KxDepthContext& ctx, const Grid& grid) {
    // Costs, their four paths and what the smaller stages need.
    const size_t size = grid.blocks * grid.D * 5 + size_t(ctx.jobWidth) * ctx.jobHeight * 16 + (size_t(1) << 20);
    if (!ctx.workerScratch || ctx.workerScratch->block.size() < size) {
        ctx.workerScratch.reset();
        ctx.workerScratch = std::make_shared<KxWorkerScratch>(size);
    }
}

// Costs of all blocks. The first and the last row are free.
void findCosts(const KxDepthContext& ctx, const Grid& grid, uint8_t* costs) {
    const MHandle memory = kxWorkMemory(ctx);
    const int width = ctx.jobWidth, height = ctx.jobHeight;
    const Buffer<uint32_t> main(size_t(width) * height, memory), aux(size_t(width) * height, memory);
    kxCensusTransform(memory, ctx.mainJobPlane.data(), width, height, 5, 5, ctx.mainOffsets, main.data());
    kxCensusTransform(memory, ctx.auxJobPlane.data(), width, height, 5, 5, ctx.auxOffsets, aux.data());
    const KxCostJob job = {&ctx, main.data(), aux.data(), costs, 1, grid.height - 1, 0};
    kxCensusMatchingCost(&job);
    const size_t row = size_t(grid.width) * grid.D;
    std::memset(costs, 0, row);
    std::memset(costs + row * (grid.height - 1), 0, row);
}

// Mixes the map with that of the job before, and keeps it for the next one.
void blendWithPrevious(KxDepthContext& ctx, const Grid& grid, uint8_t* map, const uint8_t* colour) {
    auto keep = [&] {
        ctx.previousBlockMap.assign(map, map + grid.blocks);
        ctx.previousBlockColour.assign(colour, colour + grid.blocks * 3);
        ctx.previousBlocksSeeded = true;
    };
    if (!ctx.previousBlocksSeeded || ctx.previousBlockMap.size() != grid.blocks) keep();
    kxTemporalBlend(map, colour, ctx.previousBlockMap.data(), ctx.previousBlockColour.data(), grid.width, grid.height,
                    ctx.job.shiftX / float(ctx.blockWidth), ctx.job.shiftY / float(ctx.blockHeight),
                    ctx.job.motionConfidence);
    keep();
}

void matchViews(KxDepthContext& ctx, const Grid& grid, uint8_t* map) {
    const MHandle memory = kxWorkMemory(ctx);
    const Buffer<uint8_t> gray(grid.blocks, memory), confidence(grid.blocks, memory), colour(grid.blocks * 3, memory);
    DownScale_Area(memory, ctx.mainJobPlane.data(), gray.data(), ctx.jobWidth, ctx.jobHeight, ctx.blockWidth, 1);
    ImageDesc colourImage = {0, grid.width, grid.height, {colour.data()}, {}};
    kxConvertWorkImage(memory, &ctx.mainWorkColour, &colourImage, ctx.blockWidth);
    {
        const Buffer<uint8_t> costs(grid.blocks * grid.D, memory);
        findCosts(ctx, grid, costs.data());
        kxCrossAggregate(&ctx, costs.data(), colour.data(), kArmBasis);
        if (kxSgmMatch(memory, costs.data(), grid.width, grid.height, grid.D, gray.data(), map, confidence.data()) ==
            kKxSgmNoMemory)
            throw std::bad_alloc();
    }
    kxMedianFilterInPlace(memory, map, 3, grid.width, grid.height);
    kxRegionFilter(memory, gray.data(), map, confidence.data(), grid.width, grid.height, grid.D);

    const int scale = 256 / grid.D;
    const bool invert = ctx.job.quarterTurns % 3 == 0;
    for (size_t i = 0; i < grid.blocks; ++i) map[i] = uint8_t(invert ? 255 - map[i] * scale : map[i] * scale);
    if (ctx.job.mode == 0) blendWithPrevious(ctx, grid, map, colour.data());
}

void smooth(const KxDepthContext& ctx, uint8_t* map) {
    const MHandle memory = kxWorkMemory(ctx);
    const size_t pixels = size_t(ctx.jobWidth) * ctx.jobHeight;
    const uint8_t* valid = ctx.validMask.data();
    for (size_t i = 0; i < pixels; ++i) map[i] = valid[i] == 255 ? map[i] : kOutsideValue;
    kxMedianFilterInPlace(memory, map, 3, ctx.jobWidth, ctx.jobHeight);
    kxSmoothAlongEdges(memory, &ctx.mainWorkColour, map);
    kxDomainTransformFilter(memory, map, ctx.jobWidth, ctx.jobHeight, 2, nullptr, 60.f, ctx.job.mode == 0 ? 5.f : 30.f);
}

void runJob(KxDepthContext& ctx) {
    if (ctx.job.restart) ctx.previousBlocksSeeded = false;
    if (ctx.blockWidth < 1 || ctx.blockHeight < 1) return;
    const Grid grid(ctx);
    if (!candidates::fits(grid.D) || grid.width < 1 || grid.height < 1) return;
    keepScratch(ctx, grid);
    const size_t pixels = size_t(ctx.jobWidth) * ctx.jobHeight;
    const Buffer<uint8_t> blocks(grid.blocks, kxWorkMemory(ctx)), map(pixels, kxWorkMemory(ctx));
    const bool personFound = kxFindPerson(ctx, blocks.data(), grid.width, grid.height);
    if (!personFound) matchViews(ctx, grid, blocks.data());
    kxEnlargeBlocks(blocks.data(), grid.width, grid.height, ctx.blockWidth, ctx.blockHeight, map.data(), ctx.jobWidth,
                    ctx.jobHeight);
    if (personFound) kxSlopeGround(ctx, map.data());
    smooth(ctx, map.data());
    std::memcpy(ctx.jobMap.data(), map.data(), pixels);
}

}  // namespace

void kxDepthWorker(KxDepthContext* ctx) {
    guarded([&] {
        runJob(*ctx);
        return QVX_OK;
    });
    ctx->jobFinished.store(1, std::memory_order_release);
}
