#include "kestrix/optional/edge_filter_variants.h"

#include <array>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/edge_sweeps.h"

using namespace edge_sweeps;

const uint16_t* kxGetEdgeReciprocalTable() {
    static const std::array<uint16_t, 8193> table = [] {
        std::array<uint16_t, 8193> t = {};
        for (uint32_t i = 1; i < t.size(); ++i) t[i] = uint16_t((1u << 24) / (256 + i));
        return t;
    }();
    return table.data();
}

void kxRecursiveEdgeFilterColorI32(MHandle memory, const ImageDesc* guide, int32_t* map) {
    sweepAll(memory, guide, 3, map, [](int64_t m, int64_t a, int64_t na, int64_t b, int64_t nb) {
        return int32_t((kSelf * m + a * na + b * nb) / (kSelf + a + b));
    });
}

void kxRecursiveEdgeFilterI32(MHandle memory, const ImageDesc* guide, int32_t* map) {
    const uint16_t* reciprocal = kxGetEdgeReciprocalTable();
    sweepAll(memory, guide, pixelStep(guide), map, [=](int32_t m, uint64_t a, int32_t na, uint64_t b, int32_t nb) {
        if (a + b == 0) return m;
        const uint64_t sum = 256 * uint64_t(m) + a * uint64_t(na) + b * uint64_t(nb);
        return int32_t((sum >> 4) * reciprocal[a + b] >> 20);
    });
}

int32_t kxRecursiveEdgeFilterCtx(KxDepthContext* ctx) {
    kxSmoothAlongEdges(nullptr, &ctx->mainWorkColour, ctx->jobMap.data());
    return 0;
}
