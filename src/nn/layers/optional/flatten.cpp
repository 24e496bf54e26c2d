// Flatten: the values of all planes, one after the other without gaps.
#include "nn/layers/optional/flatten.h"

#include <algorithm>

namespace {

struct FlattenLayer final : FlattenRecord {
    uint32_t forward(int threads) override;
};

uint32_t mcFlattenLayer(const McnnTensorSlot& input, int32_t iAxis, int32_t iEndAxis, const McnnTensorSlot& output) {
    if (iAxis < 0 || iAxis >= iEndAxis || iEndAxis > 2) {
        mcnnLog("iAxis: %d, iEndAxis: %d\n", iAxis, iEndAxis);
        return 804;
    }
    float* to = output.pfImgData;
    for (int32_t c = 0; c < input.iImgChnl; ++c) to = std::copy_n(input.plane(c), input.planeSize(), to);
    return MCNN_OK;
}

uint32_t FlattenLayer::forward(int) { return mcFlattenLayer(input(), iAxis, iEndAxis, output()); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newFlatten() { return std::make_unique<FlattenLayer>(); }
