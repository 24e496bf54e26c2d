#include "kestrix/depth_map_estimator/optional/worker_without_network.h"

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
#include "kestrix/depth_map_estimator/optional/census_variants.h"
#include "kestrix/depth_map_estimator/optional/grid_solver.h"
#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/depth_map_estimator/semi_global.h"
#include "kestrix/depth_map_estimator/temporal_blend.h"
#include "kestrix/remap_frame.h"
#include "platform/status.h"

int32_t kxDepthWorkerNoNet(KxDepthContext* ctx) {
    if (!ctx->mainInput || !ctx->auxInput) return QVX_BAD_ARGUMENT;
    constexpr int32_t kArmBasis = 501;
    using Plane = std::vector<uint8_t>;
    const int width = ctx->jobWidth, height = ctx->jobHeight, bx = ctx->blockWidth, by = ctx->blockHeight;
    const int gridWidth = width / bx, gridHeight = height / by;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    if (!candidates::fits(D)) return QVX_NOT_READY;
    const MHandle memory = ctx->memory;
    return int32_t(guarded([&] {
        const size_t pixels = size_t(width) * height, blocks = size_t(gridWidth) * gridHeight;
        Plane main(pixels), aux(pixels), gray(blocks), colour(blocks * 3), map(blocks), confidence(blocks);
        auto remap = [&](const ImageDesc* frame, const std::vector<float>& x, const std::vector<float>& y, Plane& out) {
            kxRemapPlane(frame, out.data(), width, height, x.data(), y.data(), 1, nullptr);
        };
        remap(ctx->mainInput, ctx->mainJobX, ctx->mainJobY, main);
        remap(ctx->auxInput, ctx->auxJobX, ctx->auxJobY, aux);
        DownScale_Area(memory, main.data(), gray.data(), width, height, bx, 1);
        ImageDesc colourImage = {0, gridWidth, gridHeight, {colour.data()}, {}};
        kxConvertWorkImage(nullptr, &ctx->mainWorkColour, &colourImage, bx);

        std::vector<uint32_t> mainCodes(pixels), auxCodes(pixels);
        Plane costs(blocks * D);
        kxCensusTransform(memory, main.data(), width, height, 5, 5, ctx->mainOffsets, mainCodes.data());
        kxCensusTransform(memory, aux.data(), width, height, 5, 5, ctx->auxOffsets, auxCodes.data());
        kxCensusCostVolume(ctx, mainCodes.data(), auxCodes.data(), costs.data(), 0);
        kxCrossAggregate(ctx, costs.data(), colour.data(), kArmBasis);
        kxSgmMatch(memory, costs.data(), gridWidth, gridHeight, D, gray.data(), map.data(), confidence.data());
        kxMedianFilterInPlace(memory, map.data(), 3, gridWidth, gridHeight);
        kxRegionFilter(memory, gray.data(), map.data(), confidence.data(), gridWidth, gridHeight, D);
        for (uint8_t& v : map) v = uint8_t(v * (256 / D));

        if (ctx->mode == 0) {
            if (!ctx->previousBlocksSeeded) ctx->previousBlockMap = map, ctx->previousBlockColour = colour;
            kxTemporalBlend(map.data(), colour.data(), ctx->previousBlockMap.data(), ctx->previousBlockColour.data(),
                            gridWidth, gridHeight, 0, 0, ctx->motionConfidence);
            ctx->previousBlockMap = map;
            ctx->previousBlockColour = colour;
            ctx->previousBlocksSeeded = true;
            if (!ctx->rectifyFlag) ++ctx->frameCounter;
        }

        // Pixels beyond the last whole block know nothing of their own.
        std::vector<float> weights(pixels);
        Plane& result = ctx->jobMap;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const size_t at = size_t(y) * width + x;
                const int column = std::min(x / bx, gridWidth - 1), row = std::min(y / by, gridHeight - 1);
                const size_t block = size_t(row) * gridWidth + column;
                const bool isWhole = y / by < gridHeight && x / bx < gridWidth;
                result[at] = uint8_t(255 - map[block]);
                weights[at] = std::min(float((isWhole ? confidence[block] : 0) + 16) * 0.00390625f, 0.95f);
            }
        kxSegmentRefine(memory, ctx->mainWorkColour.plane[0], result.data(), weights.data(), width, height, nullptr);
        kxMedianFilterInPlace(memory, result.data(), 3, width, height);
        if (ctx->job.orientationCode == 1 || ctx->job.orientationCode == 2)
            for (uint8_t& v : result) v = uint8_t(255 - v);
        kxRecursiveEdgeFilterCtx(ctx);
        kxDomainTransformFilter(memory, result.data(), width, height, 2, nullptr, 60, ctx->mode == 0 ? 5.f : 30.f);
        return QVX_OK;
    }));
}
