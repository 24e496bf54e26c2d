// Reshape: the same values in the same order under another shape.
#include "nn/layers/optional/reshape.h"

#include <algorithm>

namespace {

constexpr uint32_t kRefused = 852;

struct ReshapeLayer final : ReshapeRecord {
    uint32_t forward(int threads) override;
};

// Vectors and matrices are one plane.
bool sizesFitDimensions(const McnnTensorSlot& slot) {
    return (slot.iImgDims != 1 && slot.iImgDims != 2) ||
           (slot.iImgChnl == 1 && (slot.iImgDims == 2 || slot.iImgHgt == 1));
}

uint32_t mcReshapeLayer(const McnnTensorSlot& input, const McnnTensorSlot& output) {
    if (int64_t(input.iImgChnl) * input.planeSize() != int64_t(output.iImgChnl) * output.planeSize()) {
        mcnnLog("Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
        return kRefused;
    }
    if (!sizesFitDimensions(input) || !sizesFitDimensions(output)) {
        mcnnLog("Error: The dimension and channel of the reshape layer.\n");
        return kRefused;
    }
    // Planes begin at multiples of four floats on both sides, so they break at different values.
    int32_t plane = 0, at = 0;
    for (int32_t c = 0; c < output.iImgChnl; ++c)
        for (int32_t filled = 0; filled < output.planeSize();) {
            const int32_t count = std::min(output.planeSize() - filled, input.planeSize() - at);
            std::copy_n(input.plane(plane) + at, count, output.plane(c) + filled);
            filled += count;
            at += count;
            if (at == input.planeSize()) {
                ++plane;
                at = 0;
            }
        }
    return MCNN_OK;
}

uint32_t ReshapeLayer::forward(int) { return mcReshapeLayer(input(), output()); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newReshape() { return std::make_unique<ReshapeLayer>(); }
