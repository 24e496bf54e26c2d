#include "kestrix/depth_map_estimator/median.h"

#include <algorithm>
#include <cstring>

#include "platform/median.h"
#include "platform/status.h"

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
    guarded([&] {
        const Buffer<uint8_t> copy(size_t(width) * height, memory);
        std::memcpy(copy.data(), plane, copy.size());
        const KxMedianJob job = {memory, plane, copy.data(), window, width, window / 2, height - window / 2};
        kxMedianFilter(&job);
        return QVX_OK;
    });
}
