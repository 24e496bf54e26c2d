// Permute: reorders the axes of a map.
#include "nn/layers/optional/permute.h"

#include "nn/parallel.h"

namespace {

// Walks the output in its own order and fetches each value from the input with one stride for each
// output axis, so a single loop serves all six orders.
constexpr uint32_t kUnknownOrder = 772;

struct PermuteLayer final : PermuteRecord {
    uint32_t forward(int threads) override;
};

uint32_t mcPermuteLayer(const McnnTensorSlot& input, int32_t enPermuteOrder, const McnnTensorSlot& output,
                        int threads) {
    // Must come before the table lookup, which has six rows.
    if (enPermuteOrder < 0 || enPermuteOrder > 5) {
        mcnnLog("premute op not supported \n");
        return kUnknownOrder;
    }
    const int* axes = kPermuteOrders[enPermuteOrder];
    // Distances in floats between neighbours along channels, height and width. For a 2 x 3 x 4
    // input with pitch 12 they are 12, 4 and 1; order 3 then reads output (1, 2, 1) from 1 * 4 + 2
    // * 1 + 1 * 12 = 18, which is input (1, 1, 2).
    const size_t strides[3] = {size_t(input.iImgPitch), size_t(input.iImgWth), 1};
    const size_t rowStep = strides[axes[1]], columnStep = strides[axes[2]];
    forChannels(threads, output, 2, [&](int32_t c, int) {
        float* to = output.plane(c);
        for (int32_t y = 0; y < output.iImgHgt; ++y) {
            const float* from = input.pfImgData + c * strides[axes[0]] + y * rowStep;
            for (int32_t x = 0; x < output.iImgWth; ++x) *to++ = from[x * columnStep];
        }
    });
    return MCNN_OK;
}

uint32_t PermuteLayer::forward(int threads) { return mcPermuteLayer(input(), enPermuteOrder, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newPermute() { return std::make_unique<PermuteLayer>(); }
