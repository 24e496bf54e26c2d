// The stages of a depth job, from the two views to the finished map.
#include "kestrix/depth_map_estimator/depth_worker.h"

#include <algorithm>
#include <cstring>
#include <vector>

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
constexpr size_t kBlocksPerThing = 200;  // one block in so many makes a thing
constexpr uint8_t kOutsideValue = 180;   // of pixels that the calibration maps don't reach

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

// Whether the second view reaches as far as to show a block that is at infinity. Beyond its end most matches are wrong.
// Not known in mode 1, where the frame's thread makes new tables while the job runs.
bool isShared(const KxDepthContext& ctx, int blockX, int blockY) {
    if (ctx.job.mode != 0 || ctx.auxJobX.empty()) return true;
    const size_t pixel = size_t(blockY * ctx.blockHeight) * ctx.jobWidth + blockX * ctx.blockWidth;
    const float x = ctx.auxJobX[pixel], y = ctx.auxJobY[pixel];
    return x > 0 && y > 0 && x < float(ctx.auxWidth - 1) && y < float(ctx.auxHeight - 1);
}

// Decides where the views don't. What has nothing to match, a bare wall or the sky, lies behind what does: disparities
// cost a little more the nearer they are. Not so in the dark, where a black coat has nothing to match either and nobody
// sees whether the ground is soft. What the second view doesn't show is free and takes the depth beside it.
void addPreferences(const KxDepthContext& ctx, const Grid& grid, const uint8_t* gray, uint8_t* costs) {
    constexpr int kDark = 32;  // levels
    constexpr int kMost = 5;   // less than texture makes, and all that the paths have room for
    const int sign = kxNearSign(ctx.job.quarterTurns);
    const int farthest = sign > 0 ? ctx.job.disparityMin : -ctx.job.disparityMax;
    const int infinity = std::max(farthest + kxRegionRim(grid.D), 0);
    uint8_t more[kKxMostDisparities];
    for (int k = 0; k < grid.D; ++k) {
        const int nearer = sign * (ctx.job.disparityMax - k) - infinity;
        more[k] = uint8_t(nearer < 0 ? 1 : std::min(nearer, kMost));
    }
    for (int y = 0; y < grid.height; ++y)
        for (int x = 0; x < grid.width; ++x, ++gray, costs += grid.D)
            if (!isShared(ctx, x, y))
                std::memset(costs, 0, grid.D);
            else if (*gray >= kDark)
                for (int k = 0; k < grid.D; ++k) costs[k] = uint8_t(costs[k] + more[k]);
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
                    ctx.job.newMapShare);
    keep();
}

// d - dmin of each block.
void matchViews(const KxDepthContext& ctx, const Grid& grid, const uint8_t* colour, uint8_t* map) {
    const MHandle memory = kxWorkMemory(ctx);
    const Buffer<uint8_t> gray(grid.blocks, memory), confidence(grid.blocks, memory);
    DownScale_Area(memory, ctx.mainJobPlane.data(), gray.data(), ctx.jobWidth, ctx.jobHeight, ctx.blockWidth, 1);
    {
        const Buffer<uint8_t> costs(grid.blocks * grid.D, memory);
        findCosts(ctx, grid, costs.data());
        kxCrossAggregate(&ctx, costs.data(), colour, kArmBasis);
        addPreferences(ctx, grid, gray.data(), costs.data());
        if (kxSgmMatch(memory, costs.data(), grid.width, grid.height, grid.D, gray.data(), map, confidence.data()) ==
            kKxSgmNoMemory)
            throw std::bad_alloc();
    }
    kxMedianFilterInPlace(memory, map, 3, grid.width, grid.height);
    kxRegionFilter(memory, gray.data(), map, confidence.data(), grid.width, grid.height, grid.D);
}

Buffer<uint8_t> blockColours(const KxDepthContext& ctx, const Grid& grid) {
    const MHandle memory = kxWorkMemory(ctx);
    Buffer<uint8_t> colour(grid.blocks * 3, memory);
    ImageDesc image = {0, grid.width, grid.height, {colour.data()}, {}};
    kxConvertWorkImage(memory, &ctx.mainWorkColour, &image, ctx.blockWidth);
    return colour;
}

// The map of blocks with near things dark, and calm from job to job.
void findDepth(KxDepthContext& ctx, const Grid& grid, uint8_t* map) {
    const Buffer<uint8_t> colour = blockColours(ctx, grid);
    matchViews(ctx, grid, colour.data(), map);
    const int scale = 256 / grid.D;
    const bool invert = kxNearSign(ctx.job.quarterTurns) > 0;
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
    if (personFound) {
        ctx.previousBlocksSeeded = false;  // the matched ones are from before, when people stood elsewhere
    } else {
        ctx.job.faceCount = 0;
        findDepth(ctx, grid, blocks.data());
    }
    kxEnlargeBlocks(blocks.data(), grid.width, grid.height, ctx.blockWidth, ctx.blockHeight, map.data(), ctx.jobWidth,
                    ctx.jobHeight);
    if (personFound) kxSlopeGround(ctx, map.data());
    smooth(ctx, map.data());
    std::memcpy(ctx.jobMap.data(), map.data(), pixels);
}

}  // namespace

int32_t kxFindNearest(KxDepthContext* ctx) {
    const Grid grid(*ctx);
    keepScratch(*ctx, grid);
    const Buffer<uint8_t> map(grid.blocks, kxWorkMemory(*ctx));
    matchViews(*ctx, grid, blockColours(*ctx, grid).data(), map.data());
    std::vector<int32_t> nearness;
    for (int y = 0, block = 0; y < grid.height; ++y)
        for (int x = 0; x < grid.width; ++x, ++block)
            if (isShared(*ctx, x, y))
                nearness.push_back(kxNearSign(ctx->job.quarterTurns) * (ctx->job.disparityMin + map[block]));
    if (nearness.empty()) return 0;
    const auto nearest = nearness.end() - 1 - ptrdiff_t(nearness.size() / kBlocksPerThing);
    std::nth_element(nearness.begin(), nearest, nearness.end());
    return *nearest;
}

void kxDepthWorker(KxDepthContext* ctx) {
    const uint32_t status = guarded([&] {
        runJob(*ctx);
        return QVX_OK;
    });
    ctx->jobLackedMemory = status == QVX_NO_MEMORY;
    ctx->jobFinished.store(1, std::memory_order_release);
}
