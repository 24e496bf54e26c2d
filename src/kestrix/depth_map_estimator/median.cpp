// Medians, minima and box means.
#include "kestrix/depth_map_estimator/median.h"

#include <algorithm>
#include <cstring>

#include "kestrix/depth_map_estimator/worker_scratch.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

inline uint8_t low(uint8_t a, uint8_t b) { return a < b ? a : b; }
inline uint8_t high(uint8_t a, uint8_t b) { return a < b ? b : a; }
inline uint8_t middle(uint8_t a, uint8_t b, uint8_t c) { return high(low(a, b), low(high(a, b), c)); }

void medianOfNine(const uint8_t* above, const uint8_t* row, const uint8_t* below, uint8_t* __restrict out, int width) {
    constexpr int kStrip = 512;
    uint8_t least[kStrip + 2], mid[kStrip + 2], most[kStrip + 2];  // of each column
    for (int x0 = 0; x0 < width - 2; x0 += kStrip) {
        const int count = std::min(kStrip, width - 2 - x0);
        const uint8_t *a = above + x0, *b = row + x0, *c = below + x0;
        for (int x = 0; x < count + 2; ++x) {
            least[x] = low(low(a[x], b[x]), c[x]);
            mid[x] = middle(a[x], b[x], c[x]);
            most[x] = high(high(a[x], b[x]), c[x]);
        }
        uint8_t* __restrict to = out + x0 + 1;
        for (int x = 0; x < count; ++x)
            to[x] = middle(high(high(least[x], least[x + 1]), least[x + 2]), middle(mid[x], mid[x + 1], mid[x + 2]),
                           low(low(most[x], most[x + 1]), most[x + 2]));
    }
}

// Calls visit(copy of the plane, radius).
template <class Visit>
void filterInPlace(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height, const Visit& visit) {
    guarded([&] {
        const size_t size = size_t(width) * height;
        const Buffer<uint8_t> copy(size, memory);
        std::memcpy(copy.data(), plane, size);
        visit(copy.data(), window / 2);
        return QVX_OK;
    });
}

}  // namespace

void kxQuickSelect(uint8_t* values, int32_t n) {
    if (n > 0) std::nth_element(values, values + n / 2, values + n);
}

void kxMedianFilter(const KxMedianJob* job) {
    const int width = job->width, radius = job->window / 2;
    if (job->firstRow >= job->endRow) return;
    guarded([&] {
        const Buffer<uint8_t> pixels(size_t(job->window) * job->window);
        for (int y = job->firstRow; y < job->endRow; ++y) {
            const uint8_t* row = job->src + ptrdiff_t(y) * width;
            uint8_t* out = job->dst + ptrdiff_t(y) * width;
            if (job->window == 3) {
                medianOfNine(row - width, row, row + width, out, width);
                continue;
            }
            for (int x = radius; x < width - radius; ++x) {
                const uint8_t* corner = row + x - radius - ptrdiff_t(radius) * width;
                for (int i = 0; i < job->window; ++i)
                    std::memcpy(&pixels[i * job->window], corner + ptrdiff_t(i) * width, job->window);
                kxQuickSelect(pixels.data(), int32_t(pixels.size()));
                out[x] = pixels[pixels.size() / 2];
            }
        }
        return QVX_OK;
    });
}

void kxMedianFilterInPlace(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height) {
    filterInPlace(memory, plane, window, width, height, [&](const uint8_t* copy, int radius) {
        const KxMedianJob job = {memory, plane, copy, window, width, radius, height - radius};
        kxMedianFilter(&job);
    });
}

void kxMinFilter(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height) {
    filterInPlace(memory, plane, window, width, height, [&](const uint8_t* copy, int radius) {
        for (int y = radius; y < height - radius; ++y)
            for (int x = radius; x < width - radius; ++x) {
                uint8_t least = 255;
                for (int dy = -radius; dy <= radius; ++dy) {
                    const uint8_t* row = copy + ptrdiff_t(y + dy) * width + x;
                    least = std::min(least, *std::min_element(row - radius, row + radius + 1));
                }
                plane[ptrdiff_t(y) * width + x] = least;
            }
    });
}

void kxBoxAggregateCost(const KxDepthContext* ctx, uint8_t* costs, int32_t window) {
    const int width = ctx->jobWidth / ctx->blockWidth, height = ctx->jobHeight / ctx->blockHeight;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1, radius = ctx->blockWidth == 1 ? window / 2 : 1;
    const uint32_t side = 2 * radius + 1, scale = 2 * (65536 / (side * side));
    guarded([&] {
        const Buffer<uint32_t> across(size_t(width) * height * D, kxWorkMemory(*ctx));
        // Of the cells within the radius along one axis, the outermost ones repeated.
        auto sum = [&](auto at, int i, int size) {
            uint32_t total = 0;
            for (int j = i - radius; j <= i + radius; ++j) total += at(std::clamp(j, 0, size - 1));
            return total;
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int k = 0; k < D; ++k)
                    across[(size_t(y) * width + x) * D + k] =
                        sum([&](int i) { return costs[(size_t(y) * width + i) * D + k]; }, x, width);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int k = 0; k < D; ++k) {
                    const uint32_t total =
                        sum([&](int i) { return across[(size_t(i) * width + x) * D + k]; }, y, height);
                    costs[(size_t(y) * width + x) * D + k] = clampToByte(int(uint64_t(total) * scale >> 16));
                }
        return QVX_OK;
    });
}
