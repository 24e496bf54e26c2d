// Bilinear resize to the size of the output, with the corners of both maps on each other or with plain
// scaling from the top left.
#include "nn/layers/resize_bilinear.h"

#include <algorithm>
#include <utility>

#include "nn/padding.h"
#include "nn/parallel.h"

namespace {

// Resizes each channel by blending four neighbouring input values for every output value. The
// column positions are computed once and shared by all workers, while each worker keeps two
// horizontally spread input rows in its own part of the scratch memory. Going down the output, a
// row is spread again only when it is not already held.
struct ResizeBilinearLayer final : ResizeBilinearRecord {
    uint32_t forward(int threads) override;
};

// The two values that an output value lies between, and the weight of the second.
struct Between {
    int32_t first, second;
    float weight;

    Between(float scale, int32_t at, int32_t size) {
        const float position = scale * float(at);
        // Limits the index to the last value, where the position may lie beyond it. At size 4,
        // scale 0.5 and output index 7 the position is 3.5; first and second are both 3, so the
        // weight of 0.5 has no effect.
        first = std::min(size - 1, int32_t(position));
        second = std::min(first + 1, size - 1);
        weight = position - float(first);
    }
};

uint32_t mcResizeBilinearLayer(const McnnTensorSlot& input, uint32_t iAlignCorners, const McnnTensorSlot& output,
                               int threads) {
    const int32_t height = output.iImgHgt, width = output.iImgWth;
    // With aligned corners the scale is divided by width - 1 and height - 1, so a size of 1 would
    // divide by zero.
    if (width < 2 || height < 2 || input.iImgChnl != output.iImgChnl) {
        mcnnLog("Output Image Size Err: %d %d \n", height, width);
        return 900;
    }
    const int32_t a = iAlignCorners == 1 ? 1 : 0;
    // From 4 to 8 columns the scale is 3 / 7 with aligned corners, so that column 7 meets column
    // 3, and 4 / 8 = 0.5 otherwise.
    const float sx = float(input.iImgWth - a) / float(width - a), sy = float(input.iImgHgt - a) / float(height - a);
    std::vector<Between> columns;
    std::vector<float> weights;
    for (int32_t x = 0; x < width; ++x) {
        columns.emplace_back(sx, x, input.iImgWth);
        weights.push_back(columns.back().weight);
    }
    // Each worker gets four widths: left and right values for the row above and for the row below.
    const Scratch<float> scratch(size_t(threads) * 4 * width);
    if (!scratch) return MCNN_NO_MEMORY;

    forChannels(threads, output, 4, [&](int32_t c, int worker) {
        // Two input rows, each as the values left and right of every output column.
        float* above = scratch.data() + size_t(worker) * 4 * width;
        float* below = above + 2 * width;
        // No row is held yet. This starts afresh for each channel, because the buffers may still
        // contain rows of another one.
        int32_t aboveRow = -1, belowRow = -1;
        const auto spread = [&](int32_t y, float* to) {
            const float* row = input.plane(c) + size_t(y) * input.iImgWth;
            for (int32_t x = 0; x < width; ++x) {
                to[x] = row[columns[x].first];
                to[width + x] = row[columns[x].second];
            }
            return y;
        };
        float* out = output.plane(c);
        for (int32_t y = 0; y < height; ++y, out += width) {
            const Between row(sy, y, input.iImgHgt);
            // The lower row often becomes the upper one, and swapping saves spreading it again. At
            // a vertical scale of 0.5, output rows 0 and 1 use input rows 0 and 1; row 2 needs 1
            // and 2, so only row 2 is spread.
            if (belowRow == row.first) {
                std::swap(above, below);
                std::swap(aboveRow, belowRow);
            }
            if (aboveRow != row.first) aboveRow = spread(row.first, above);
            if (belowRow != row.second) belowRow = spread(row.second, below);
            const float wy = row.weight, vy = 1.f - wy;
#pragma omp simd
            for (int32_t x = 0; x < width; ++x) {
                const float wx = weights[x], vx = 1.f - wx;
                out[x] =
                    vy * vx * above[x] + vy * wx * above[width + x] + wy * vx * below[x] + wy * wx * below[width + x];
            }
        }
    });
    return MCNN_OK;
}

uint32_t ResizeBilinearLayer::forward(int threads) {
    return mcResizeBilinearLayer(input(), iAlignCorners, output(), threads);
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newResizeBilinear() { return std::make_unique<ResizeBilinearLayer>(); }
