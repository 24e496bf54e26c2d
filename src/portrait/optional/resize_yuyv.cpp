// Bilinear resizing of YUYV images.
#include "portrait/optional/resize_yuyv.h"

#include <algorithm>
#include <vector>

namespace {

struct Position {
    int32_t index, weight;  // of the next sample, in 128ths
};

std::vector<Position> positions(int32_t size, int32_t outputs) {
    std::vector<Position> result(static_cast<size_t>(outputs));
    const float scale = float(size) / float(outputs);
    for (int32_t i = 0; i < outputs; ++i) {
        // Lines up pixel centres. From 4 samples to 8 outputs, output 1 lies at 0.25: index 0,
        // weight 32. Output 0 would lie at -0.25 and is held at 0.
        const float at = std::max(float((i + 0.5) * double(scale) - 0.5), 0.0f);
        // The last sample gets weight 0, so nobody reads the one after it: output 7 of that
        // example lies at 3.25 and takes sample 3 alone.
        const int32_t index = std::min(int32_t(at), size - 1);
        result[size_t(i)] = {index, index < size - 1 ? int32_t((at - float(index)) * 128 + 0.5f) : 0};
    }
    return result;
}

}  // namespace

uint32_t pmaskResizeYuyv(MHandle, const uint8_t* src, int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                         uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    return guarded([&]() -> uint32_t {
        std::vector<Position> across = positions(srcWidth, dstWidth);
        const std::vector<Position> down = positions(srcHeight, dstHeight);
        // A pair that reaches the last column isn't blended at all.
        for (size_t x = 0; x + 1 < across.size(); x += 2)
            if (across[x + 1].index >= srcWidth - 1) across[x].weight = across[x + 1].weight = 0;
        for (int32_t y = 0; y < dstHeight; ++y) {
            const Position v = down[size_t(y)];
            const uint8_t* upper = src + int64_t(v.index) * srcPitch;
            // On the last row, or without a vertical weight, both rows are the same one, which
            // keeps reads inside the image.
            const uint8_t* lower = v.index < srcHeight - 1 && v.weight ? upper + srcPitch : upper;
            const auto luma = [&](const Position& h) {
                const int32_t at = 2 * h.index, next = h.weight ? at + 2 : at;
                // a and b are in 128ths and the vertical blend multiplies by 128 again, hence the
                // shift by 14 with half of it added. Upper samples 100 and 200 at weight 32, lower
                // ones of 100 and a vertical weight of 64 give 113.
                const int32_t a = (upper[next] - upper[at]) * h.weight + upper[at] * 128;
                const int32_t b = (lower[next] - lower[at]) * h.weight + lower[at] * 128;
                return uint8_t(((b - a) * v.weight + a * 128 + 8192) >> 14);
            };
            uint8_t* out = dst + int64_t(y) * dstPitch;
            for (int32_t x = 0; x + 1 < dstWidth; x += 2, out += 4) {
                const Position &left = across[size_t(x)], &right = across[size_t(x) + 1];
                const auto chroma = [&](int32_t byte) {
                    // Two pixels share four bytes, so index 5 belongs to pair 2 and its first
                    // chroma byte is at 9. The weights are not used here.
                    const int32_t i = 4 * (left.index / 2) + byte, j = 4 * (right.index / 2) + byte;
                    return uint8_t((upper[i] + upper[j] + lower[i] + lower[j] + 2) >> 2);
                };
                out[0] = luma(left);
                out[1] = chroma(1);
                out[2] = luma(right);
                out[3] = chroma(3);
            }
        }
        return QVX_OK;
    });
}
