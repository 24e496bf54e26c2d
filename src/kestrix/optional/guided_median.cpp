/*
 * Smooths disparities with a median whose weights come from a local linear model of the colours.
 * medianRows does the work for a range of rows from ready planes. kxGuidedWeightedMedian makes
 * those planes from the work picture and runs it once, while the parallel functions take them from
 * the caller and split the rows into four bands for a pool. An engine is made, used and given back
 * in that order.
 */
#include "kestrix/optional/guided_median.h"

#include <algorithm>
#include <cstdio>
#include <opencv2/core.hpp>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/optional/guided_filter.h"
#include "platform/status.h"

namespace {

struct MedianRule {
    float eps;       // added to the variances
    float flatness;  // windows of less variance are left alone
};

// Reads a whole window around each pixel without checking rows, so firstRow must be at least the
// radius and endRow at most the height less the radius. Planes are taken as packed, width elements
// a row.
void medianRows(const KxGuidedBand& band, const MedianRule& rule) {
    const int r = band.radius, width = band.width, side = 2 * r + 1;
    const KxGuidedPlanes& p = band.planes;
    // Offsets from the mean add up to 0 over a window, so only the 3 in each weight remains and
    // the weights sum to 1. With radius 5 a neighbour of mean colour gets 3 / 363, one part in
    // 121.
    const auto scale = float(1.0 / (3 * side * side));
    for (int y = band.firstRow; y < band.endRow; ++y)
        for (int x = r; x < width - r; ++x) {
            const ptrdiff_t at = ptrdiff_t(y) * width + x;
            const float v11 = p.var11->data[at], v22 = p.var22->data[at], v33 = p.var33->data[at];
            if (v11 + v22 + v33 < rule.flatness) continue;
            const float v12 = p.var12->data[at], v13 = p.var13->data[at], v23 = p.var23->data[at];
            KxMatrix3f sigma, inverse;
            sigma << v11 + rule.eps, v12, v13, v12, v22 + rule.eps, v23, v13, v23, v33 + rule.eps;
            kxMatrix3fInverse(&sigma, &inverse);
            const KxVector3f mean(p.mean1->data[at], p.mean2->data[at], p.mean3->data[at]);
            auto colour = [&](ptrdiff_t i) { return KxVector3f(p.I1->data[i], p.I2->data[i], p.I3->data[i]); };
            // The centre's half of each weight is the same for the whole window; a neighbour then
            // costs one dot product.
            const KxVector3f own = inverse * (colour(at) - mean);

            float weights[128] = {};  // of pairs of disparities; together 1
            for (int dy = -r; dy <= r; ++dy)
                for (int dx = -r; dx <= r; ++dx) {
                    const ptrdiff_t i = at + ptrdiff_t(dy) * width + dx;
                    weights[p.disparityIn[i] >> 1] += (own.dot(colour(i) - mean) + 3) * scale;
                }
            // Adds up from the highest pair until half the weight is reached. Disparities 100 and
            // 101 share pair 50, which gives 101. The test for 0 ends the loop if rounding keeps
            // the sum below a half.
            int pair = 127;
            for (float sum = weights[pair]; sum < 0.5f && pair > 0;) sum += weights[--pair];
            p.disparityOut[at] = uint8_t(2 * pair + 1);
        }
}

}  // namespace

int32_t kxGuidedWeightedMedian(KxDepthContext* ctx) {
    constexpr int kRadius = 5;
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    guarded([&] {
        using Plane = cv::Mat_<float>;
        const ImageDesc& image = ctx->mainWorkColour;
        cv::Mat colours;
        cv::Mat(height, width, CV_8UC3, image.plane[0], size_t(image.pitch[0])).convertTo(colours, CV_32F, 1 / 255.0);
        Plane I[3], mean[3];
        cv::split(colours, I);
        auto box = [&](const Plane& plane) {
            Plane result(height, width);
            kxBoxFilterF(plane.ptr<float>(), result.ptr<float>(), width, height, kRadius, nullptr);
            return result;
        };
        for (int k = 0; k < 3; ++k) mean[k] = box(I[k]);
        auto covariance = [&](int k, int l) -> Plane { return box(I[k].mul(I[l])) - mean[k].mul(mean[l]); };
        // clang-format off
        const Plane planes[] = {covariance(0, 0), covariance(0, 1), covariance(0, 2), covariance(1, 1),
                                covariance(1, 2), covariance(2, 2), I[0],             mean[0],
                                I[1],             mean[1],          I[2],             mean[2]};
        // clang-format on
        KxMatf m[12];
        // The records borrow the pixels of planes, in the order of the fields of KxGuidedPlanes,
        // which the call below fills by position.
        for (int i = 0; i < 12; ++i)
            m[i] = {nullptr, uint32_t(height), uint32_t(width), const_cast<float*>(planes[i].ptr<float>())};
        // Apart from jobMap, whose old values the windows of later pixels still need.
        std::vector<uint8_t> result(size_t(width) * height);
        // clang-format off
        medianRows({kRadius, kRadius, height - kRadius, width,
                    {&m[0], &m[1], &m[2], &m[3], &m[4], &m[5], &m[6], &m[7], &m[8], &m[9], &m[10], &m[11],
                     ctx->jobMap.data(), result.data()}},
                   {0.001f, -1.f});
        // clang-format on
        std::copy(result.begin(), result.end(), ctx->jobMap.begin());
        return QVX_OK;
    });
    return 0;
}

// Skips windows whose three variances add up to less than 0.01; the -1 of the whole-map call
// switches that test off.
void kxGuidedWeightedMedianRows(const KxGuidedBand* band) { medianRows(*band, {0.0001f, 0.01f}); }

void kxGuidedFilterTask(void* band) { kxGuidedWeightedMedianRows(static_cast<const KxGuidedBand*>(band)); }

KxParallelEngine* kxParallelEngineInit() {
    ParallelEngine* pool = parallelEngineCreate(nullptr, 4);
    if (!pool) {
        std::puts("[ERROR] Parallel engine init failed!!");
        return nullptr;
    }
    auto* engine = static_cast<KxParallelEngine*>(MMemAlloc(nullptr, sizeof(KxParallelEngine)));
    if (!engine) {
        std::puts("[ERROR] mcvColorCvt init failed!!");
        parallelEngineDestroy(pool);
        return nullptr;
    }
    engine->pool = pool;
    std::fill_n(engine->tasks, 4, kxGuidedFilterTask);
    return engine;
}

int32_t kxGuidedFilterParallel(KxParallelEngine* engine, const KxGuidedParams* params) {
    if (!engine || !params) return 0;
    const int r = params->radius, height = params->height, quarter = height / 4, half = r / 2;
    // The outer bands lose r rows at the picture's edge, so the cuts next to them move inwards by
    // half the radius to even out the work. Height 480 and r 5 give 5, 122, 240, 358 and 475.
    const int cuts[] = {r, quarter + half, height / 2, 3 * quarter - half, height - r};
    KxGuidedBand bands[4];
    int32_t ids[4];
    for (int i = 0; i < 4; ++i) {
        // In low pictures the limits leave some bands empty. The tasks get pointers into this
        // stack frame, so the next loop has to wait for them before the function returns.
        bands[i] = {r, std::max(cuts[i], r), std::min(cuts[i + 1], height - r), params->width, params->planes};
        ids[i] = parallelEnginePostTask(engine->pool, engine->tasks[i], &bands[i]);
    }
    for (int i = 0; i < 4; ++i) {
        // A negative id means that the task wasn't posted; its band then runs on this thread.
        if (ids[i] >= 0)
            parallelEngineWaitTask(engine->pool, uint32_t(ids[i]));
        else
            engine->tasks[i](&bands[i]);
    }
    return 0;
}

int32_t kxParallelEngineUninit(KxParallelEngine* engine) {
    if (!engine) return 0;
    if (parallelEngineDestroy(engine->pool) < 0)
        std::puts("[ERROR] Parallel engine UnInit failed!!");
    else
        MMemFree(nullptr, engine);
    return 0;
}

// Without an engine the next two calls return at once on null, and nothing is filtered.
int32_t kxGuidedWeightedMedianParallel(const KxGuidedParams* params) {
    KxParallelEngine* engine = kxParallelEngineInit();
    kxGuidedFilterParallel(engine, params);
    return kxParallelEngineUninit(engine);
}
