// Medians, minima and box means.
#include "kestrix/depth_map_estimator/median.h"

#include <algorithm>
#include <cstring>

#include "kestrix/depth_map_estimator/worker_scratch.h"
#include "platform/median.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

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
                imgMedianOfNine(row - width, row, row + width, out, width);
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
