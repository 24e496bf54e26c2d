/*
 * Turns two camera frames into a depth map. Both are remapped to job size and encoded by census;
 * the codes give a cost volume with D candidates for each block, which is aggregated, matched and
 * filtered on the block grid. The block map is then enlarged to pixels and refined along the
 * picture's edges, in place in ctx->jobMap. In mode 0 the context also carries the block map and
 * its colours from one call to the next.
 */
#include "kestrix/optional/worker_without_network.h"

#include <algorithm>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/candidates.h"
#include "kestrix/depth_map_estimator/census.h"
#include "kestrix/depth_map_estimator/cross_aggregation.h"
#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/depth_map_estimator/edge_filters.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "kestrix/depth_map_estimator/median.h"
#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/depth_map_estimator/semi_global.h"
#include "kestrix/depth_map_estimator/temporal_blend.h"
#include "kestrix/optional/census_variants.h"
#include "kestrix/optional/grid_solver.h"
#include "kestrix/remap_frame.h"
#include "platform/status.h"

int32_t kxDepthWorkerNoNet(KxDepthContext* ctx) {
    if (!ctx->mainInput || !ctx->auxInput) return QVX_BAD_ARGUMENT;
    constexpr int32_t kArmBasis = 501;
    using Plane = std::vector<uint8_t>;
    const int width = ctx->jobWidth, height = ctx->jobHeight, bx = ctx->blockWidth, by = ctx->blockHeight;
    // Rounds down: a width of 322 with blocks of 4 gives 80 columns, and the last 2 pixels belong
    // to no block.
    const int gridWidth = width / bx, gridHeight = height / by;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    // Checked before anything is allocated or written.
    if (!candidates::fits(D)) return QVX_NOT_READY;
    return int32_t(guarded([&] {
        const size_t pixels = size_t(width) * height, blocks = size_t(gridWidth) * gridHeight;
        Plane main(pixels), aux(pixels), gray(blocks), colour(blocks * 3), map(blocks), confidence(blocks);
        auto remap = [&](const ImageDesc* frame, const std::vector<float>& x, const std::vector<float>& y, Plane& out) {
            kxRemapPlane(frame, out.data(), width, height, x.data(), y.data());
        };
        remap(ctx->mainInput, ctx->mainJobX, ctx->mainJobY, main);
        remap(ctx->auxInput, ctx->auxJobX, ctx->auxJobY, aux);
        DownScale_Area(nullptr, main.data(), gray.data(), width, height, bx, 1);
        ImageDesc colourImage = {0, gridWidth, gridHeight, {colour.data()}, {}};
        kxConvertWorkImage(nullptr, &ctx->mainWorkColour, &colourImage, bx);

        std::vector<uint32_t> mainCodes(pixels), auxCodes(pixels);
        // D bytes for each block: a grid of 80 x 45 with 64 candidates takes 230400.
        Plane costs(blocks * D);
        kxCensusTransform(nullptr, main.data(), width, height, 5, 5, ctx->mainOffsets, mainCodes.data());
        kxCensusTransform(nullptr, aux.data(), width, height, 5, 5, ctx->auxOffsets, auxCodes.data());
        kxCensusCostVolume(ctx, mainCodes.data(), auxCodes.data(), costs.data(), 0);
        // Works on costs in place, so it has to run between the filling of the volume and the
        // matching.
        kxCrossAggregate(ctx, costs.data(), colour.data(), kArmBasis);
        kxSgmMatch(nullptr, costs.data(), gridWidth, gridHeight, D, gray.data(), map.data(), confidence.data());
        kxMedianFilterInPlace(nullptr, map.data(), 3, gridWidth, gridHeight);
        kxRegionFilter(nullptr, gray.data(), map.data(), confidence.data(), gridWidth, gridHeight, D);
        // Spreads the disparities over a byte: with D = 64 the factor is 4 and 63 becomes 252,
        // with D = 100 it is 2 and 99 becomes 198.
        for (uint8_t& v : map) v = uint8_t(v * (256 / D));

        if (ctx->mode == 0) {
            // The first map has no predecessor and is blended with itself.
            if (!ctx->previousBlocksSeeded) ctx->previousBlockMap = map, ctx->previousBlockColour = colour;
            kxTemporalBlend(map.data(), colour.data(), ctx->previousBlockMap.data(), ctx->previousBlockColour.data(),
                            gridWidth, gridHeight, 0, 0, ctx->newMapShare);
            // Keeps the blended map, so older ones live on in it, and keeps it before the
            // inversion below, so that the next call compares like with like.
            ctx->previousBlockMap = map;
            ctx->previousBlockColour = colour;
            ctx->previousBlocksSeeded = true;
        }

        for (uint8_t& v : map) v = uint8_t(255 - v);
        // A reference: the steps from here on write into the context, whose map must already have
        // width x height entries.
        Plane& result = ctx->jobMap;
        kxEnlargeBlocks(map.data(), gridWidth, gridHeight, bx, by, result.data(), width, height);
        // Pixels beyond the last whole block know nothing of their own.
        std::vector<float> weights(pixels, 0.0625f);
        // Confidence 0 gives 16 / 256 = 0.0625, the same as the pixels without a block; from 228
        // upwards the cap of 0.95 holds.
        for (int y = 0; y < gridHeight * by; ++y)
            for (int x = 0; x < gridWidth * bx; ++x)
                weights[size_t(y) * width + x] =
                    std::min(float(confidence[size_t(y / by) * gridWidth + x / bx] + 16) * 0.00390625f, 0.95f);
        kxSegmentRefine(nullptr, ctx->mainWorkColour.plane[0], result.data(), weights.data(), width, height, nullptr);
        kxMedianFilterInPlace(nullptr, result.data(), 3, width, height);
        // Undoes the inversion above for these two turns, ahead of the last two filters.
        if (ctx->job.quarterTurns == 1 || ctx->job.quarterTurns == 2)
            for (uint8_t& v : result) v = uint8_t(255 - v);
        kxSmoothAlongEdges(nullptr, &ctx->mainWorkColour, result.data());
        kxDomainTransformFilter(nullptr, result.data(), width, height, 2, nullptr, 60, ctx->mode == 0 ? 5.f : 30.f);
        return QVX_OK;
    }));
}
