#include "kestrix/depth_map_estimator/domain_transform_filter.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/domain_transform.h"
#include "platform/numeric.h"
#include "platform/status.h"

int32_t kxDomainTransformRadius(int32_t k, int32_t iterations, float sigmaS) {
    constexpr double kSqrt3 = 1.7320508075688772;
    constexpr int32_t kWidest = 100;
    const auto sigma = float(sigmaS * kSqrt3 * std::ldexp(1.0, k) / std::sqrt(std::ldexp(1.0, 2 * iterations) - 1));
    return std::min(saturateToInt<int32_t>(sigma * kSqrt3 + 0.5), kWidest);
}

int32_t kxDomainTransformFilter(MHandle memory, uint8_t* map, int32_t width, int32_t height, int32_t iterations,
                                ParallelEngine* pool, float sigmaS, float sigmaR) {
    guarded([&] {
        std::vector<DtfPass> passes;
        for (int32_t k = iterations - 1; k >= 0; --k)
            passes.push_back({kxDomainTransformRadius(k, iterations, sigmaS), DtfMean::TruncatedWide});
        cv::Mat image(height, width, CV_8UC1, map);
        dtfRunPasses(nullptr, &image, saturateToInt<int32_t>(sigmaS / sigmaR), passes.data(), int32_t(passes.size()));
        return QVX_OK;
    });
    return 0;
}
