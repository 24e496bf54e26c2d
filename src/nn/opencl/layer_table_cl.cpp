// Every layer kind that the GPU runs. A new one is a file in layers/, its kernel in kernels/, and a row here.
#include "nn/opencl/net.h"

static const struct {
    uint32_t code;
    std::unique_ptr<McnnLayerUnit> (*create)();
} kLayerKinds[] = {
    {0x5500, MADE_BY(newBatchNorm_cl)},
    {0x5501, MADE_BY(newConvolution_cl)},
    {0x5502, MADE_BY(newDropOut_cl)},
    {0x5503, MADE_BY(newEltwise_cl)},
    {0x5504, MADE_BY(newFullyConnected_cl)},
    {0x5505, MADE_BY(newLrn_cl)},
    {0x5506, MADE_BY(newPooling_cl)},
    {0x5507, MADE_BY(newRelu_cl)},
    {0x5508, MADE_BY(newSoftmax_cl)},
    {0x5509, MADE_BY(newDeconvolution_cl)},
    {0x550A, MADE_BY(newInputImage_cl)},
    {0x550B, MADE_BY(newConcat_cl)},
    {0x550C, MADE_BY(newScale_cl)},
    {0x550E, MADE_BY(newSigmoid_cl)},
    {0x5510, MADE_BY(newUpSample_cl)},
    {0x5511, MADE_BY(newSlice_cl)},
    {0x5513, MADE_BY(newFlatten_cl)},
    {0x5514, MADE_BY(newDetectionOutput_cl)},
    {0x5515, MADE_BY(newReshape_cl)},
    {0x5516, MADE_BY(newIntegral_cl)},
    {0x5517, MADE_BY(newPriorBox_cl)},
    {0x5518, MADE_BY(newShuffleChannel_cl)},
    {0x5519, MADE_BY(newUnpooling_cl)},
    {0x551A, MADE_BY(newPermute_cl)},
    {0x551B, MADE_BY(newResizeBilinear_cl)},
    {0x551D, MADE_BY(newStack_cl)},
    {0x551E, MADE_BY(newTranspose_cl)},
    {0x5520, MADE_BY(newInstanceNorm_cl)},
    {0x5521, MADE_BY(newDepthSpace_cl)},
    {0x5522, MADE_BY(newTanH_cl)},
};

bool isLayerKind_cl(uint32_t code) {
    for (const auto& kind : kLayerKinds)
        if (kind.code == code) return true;
    return false;
}

std::unique_ptr<McnnLayerUnit> newLayer_cl(uint32_t code) {
    for (const auto& kind : kLayerKinds)
        if (kind.code == code) return kind.create();
    return nullptr;
}
