#include "kestrix/optional/domain_transform_colour.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

template <class In, class Out>
void averageRows(const In* src, Out* dst, const int32_t* coords, int width, int height, int channels, int radius,
                 int firstRow, int endRow) {
    std::vector<int32_t> sum(channels);
    for (int y = firstRow; y < endRow; ++y) {
        const In* row = src + ptrdiff_t(y) * width * channels;
        const int32_t* at = coords + ptrdiff_t(y) * width;
        std::fill(sum.begin(), sum.end(), 0);
        for (int x = 0, first = 0, end = 0; x < width; ++x) {
            for (; at[first] < at[x] - radius; ++first)
                for (int c = 0; c < channels; ++c) sum[c] -= row[first * channels + c];
            for (; end < width && at[end] < at[x] + radius; ++end)
                for (int c = 0; c < channels; ++c) sum[c] += row[end * channels + c];
            const uint32_t scale = end > first ? 32768 / uint32_t(end - first) : 0;
            for (int c = 0; c < channels; ++c)
                dst[(ptrdiff_t(x) * height + y) * channels + c] = Out(uint32_t(sum[c]) * scale >> 15);
        }
    }
}

}  // namespace

void kxDomainTransformRows(const KxDomainTransformRowsArgs* a) {
    averageRows(a->src, a->dst, a->coords, int(a->width), int(a->height), 1, int(a->radius), int(a->firstRow),
                int(a->endRow));
}

void kxDomainTransformWhole(const int16_t* src, uint16_t* dst, const int32_t* coords, uint32_t width, uint32_t height,
                            uint32_t radius) {
    const KxDomainTransformRowsArgs args = {src, dst, coords, width, height, radius, 0, height};
    kxDomainTransformRows(&args);
}

void kxDomainTransformRowsAlt(const uint8_t* src, uint8_t* dst, const int32_t* coords, int32_t width, int32_t height,
                              int32_t channels, int32_t radius) {
    averageRows(src, dst, coords, width, height, channels, radius, 0, height);
}

int32_t kxDomainTransformFilterAlt(MHandle memory, const uint8_t* guide, uint8_t* data, int32_t width, int32_t height,
                                   int32_t guidePitch, int32_t channels, int32_t iterations, float sigmaS,
                                   float sigmaR) {
    guarded([&] {
        const int32_t perLevel = saturateToInt<int32_t>(sigmaS / sigmaR);
        const size_t size = size_t(width) * height;
        std::vector<int32_t> across(size), down(size);  // coordinates; down: column by column
        auto step = [&](const uint8_t* p, const uint8_t* q) {
            return 1 + perLevel * std::max({std::abs(p[0] - q[0]), std::abs(p[1] - q[1]), std::abs(p[2] - q[2])});
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const uint8_t* pixel = guide + ptrdiff_t(y) * guidePitch + 3 * x;
                int32_t* a = &across[size_t(y) * width + x];
                int32_t* d = &down[size_t(x) * height + y];
                *a = x ? a[-1] + step(pixel, pixel - 3) : 1;
                *d = y ? d[-1] + step(pixel, pixel - guidePitch) : 1;
            }
        std::vector<uint8_t> turned(size * channels);
        for (int32_t k = iterations - 1; k >= 0; --k) {
            const int32_t radius = kxDomainTransformRadius(k, iterations, sigmaS);
            kxDomainTransformRowsAlt(data, turned.data(), across.data(), width, height, channels, radius);
            kxDomainTransformRowsAlt(turned.data(), data, down.data(), height, width, channels, radius);
        }
        return QVX_OK;
    });
    return 0;
}
