// Every layer kind that the GPU runs. A new one is a file in layers/, its constructor's name in the list and a row in
// the table.
#include "nn/opencl/net.h"

using Unit = std::unique_ptr<McnnLayerUnit>;

Unit newBatchNorm_cl(), newConvolution_cl(), newDropOut_cl(), newEltwise_cl(), newFullyConnected_cl(), newLrn_cl(),
    newPooling_cl(), newRelu_cl(), newSoftmax_cl(), newDeconvolution_cl(), newInputImage_cl(), newConcat_cl(),
    newScale_cl(), newSigmoid_cl(), newUpSample_cl(), newSlice_cl(), newFlatten_cl(), newDetectionOutput_cl(),
    newReshape_cl(), newPriorBox_cl(), newShuffleChannel_cl(), newPermute_cl(), newResizeBilinear_cl(), newStack_cl(),
    newTranspose_cl(), newUnpooling_cl(), newInstanceNorm_cl(), newDepthSpace_cl(), newTanH_cl();

static const struct {
    uint32_t code;
    Unit (*create)();
} kLayerKinds[] = {
    // clang-format off
    {0x5500, newBatchNorm_cl},
    {0x5501, newConvolution_cl},
    {0x5502, newDropOut_cl},
    {0x5503, newEltwise_cl},
    {0x5504, newFullyConnected_cl},
    {0x5505, newLrn_cl},
    {0x5506, newPooling_cl},
    {0x5507, newRelu_cl},
    {0x5508, newSoftmax_cl},
    {0x5509, newDeconvolution_cl},
    {0x550A, newInputImage_cl},
    {0x550B, newConcat_cl},
    {0x550C, newScale_cl},
    {0x550E, newSigmoid_cl},
    {0x5510, newUpSample_cl},
    {0x5511, newSlice_cl},
    {0x5513, newFlatten_cl},
    {0x5514, newDetectionOutput_cl},
    {0x5515, newReshape_cl},
    {0x5517, newPriorBox_cl},
    {0x5518, newShuffleChannel_cl},
    {0x5519, newUnpooling_cl},
    {0x551A, newPermute_cl},
    {0x551B, newResizeBilinear_cl},
    {0x551D, newStack_cl},
    {0x551E, newTranspose_cl},
    {0x5520, newInstanceNorm_cl},
    {0x5521, newDepthSpace_cl},
    {0x5522, newTanH_cl},
    // clang-format on
};

bool isLayerKind_cl(uint32_t code) {
    for (const auto& kind : kLayerKinds)
        if (kind.code == code) return true;
    return false;
}

Unit newLayer_cl(uint32_t code) {
    for (const auto& kind : kLayerKinds)
        if (kind.code == code) return kind.create();
    return nullptr;
}
