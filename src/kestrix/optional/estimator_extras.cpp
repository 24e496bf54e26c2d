#include "kestrix/optional/estimator_extras.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/map_warp.h"
#include "platform/numeric.h"

KxVersionInfo kxGetVersion() {
    return {1,
            3,
            125233004,
            2312,
            "Quorvex_Kestrix_1.3.125233004.2312",
            "08/05/2019",
            "Quorvex Velantra: depth and background blur for photographs from two cameras"};
}

int32_t kxDepthMemorySize(int32_t width, int32_t height) {
    const int64_t maps = 9 * int64_t(width) * height, rows = 4 * int64_t(width);
    return saturateToInt<int32_t>(double(rows + 84004 < maps ? maps + 672000 : rows + 756004));
}

void kxModeToLevels(int32_t mode, int32_t* a, int32_t* b) { *a = *b = mode == 2 ? 3 : mode == 1 ? 2 : 1; }

void kxRadialShiftImage(ImageDesc* image, float k) {
    const int width = image->width, height = image->height;
    const int64_t pitch = image->pitch[0];
    const std::vector<uint8_t> from(image->plane[0], image->plane[0] + pitch * (height - 1) + 3 * int64_t(width));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const float shift = k * std::hypot(float(x - width / 2), float(y - height / 2));
            const int sx = std::clamp(saturateToInt<int>(float(x) + shift), 0, width - 1);
            const int sy = std::clamp(saturateToInt<int>(float(y) + shift), 0, height - 1);
            std::copy_n(&from[sy * pitch + 3 * sx], 3, image->plane[0] + y * pitch + 3 * x);
        }
}

void kxJointSmoothMap(uint8_t* out, const uint8_t* ref, const uint8_t* values, const uint8_t* guide, int32_t width,
                      int32_t height) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int64_t p = int64_t(y) * width + x;
            float sum = 0, weights = 0;
            for (int v = std::max(y - 3, 0); v <= std::min(y + 3, height - 1); ++v)
                for (int u = std::max(x - 3, 0); u <= std::min(x + 3, width - 1); ++u) {
                    const int64_t q = int64_t(v) * width + u;
                    const float weight = 1.0f / static_cast<float>(std::abs(ref[p] - guide[q]) + 15);
                    sum += static_cast<float>(values[q]) * weight;
                    weights += weight;
                }
            out[p] = static_cast<uint8_t>(0.2 * (sum / weights) + 0.8 * out[p] + 0.5);
        }
}

int32_t kxDepthRefineOnly(KxDepthContext* ctx) {
    kxDomainTransformFilter(nullptr, ctx->jobMap.data(), ctx->jobWidth, ctx->jobHeight, 2, nullptr, 60.0f, 30.0f);
    kxWarpMapToFrame(ctx);
    return 0;
}

KxDepthOutput kxDepthGetOutput(const KxDepthContext* ctx, int32_t kind) {
    KxDepthOutput output = {ctx->workWidth, ctx->workHeight, {}, {}};
    const std::vector<uint8_t>& map = ctx->disparityPixels;
    if (kind == 0) output.map = map;
    if (kind == 1) output.map16.assign(map.begin(), map.end());
    return output;
}
