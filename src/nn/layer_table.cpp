// Every layer kind that the CPU runs. A new one is a file in layers/, its constructor's name in the list and a
// row in the table.
#include "nn/layer.h"

using Unit = std::unique_ptr<McnnLayerUnit>;

Unit newBatchNorm(), newConvolution(), newDropOut(), newEltwise(), newFullyConnected(), newLrn(), newPooling(),
    newRelu(), newSoftmax(), newDeconvolution(), newConcat(), newScale(), newRoiPool(), newSigmoid(), newUpSample(),
    newSlice(), newNormalize(), newFlatten(), newDetectionOutput(), newReshape(), newPriorBox(), newShuffleChannel(),
    newPermute(), newResizeBilinear(), newProposal(), newInputImage();

struct LayerKind {
    uint32_t code;
    Unit (*create)();
    LayerMessages messages;
};

static const LayerKind kLayerKinds[] = {
    {0x5500, newBatchNorm, {"BN Layer Init Err: %x \n", "BN Param Set Err: %x \n", "mcSetBNOutImg Err: %x \n"}},
    {0x5501, newConvolution, {"Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n", "mcSetConvOutImg Err: %x \n"}},
    {0x5502,
     newDropOut,
     {"DropOut Layer Init Err: %x \n", "Dropout Param Set Err: %x \n", "mcSetDropOutOutImg Err: %x \n"}},
    {0x5503,
     newEltwise,
     {"Eltwise Layer Init Err: %x \n", "Eltwise Param Set Err: %x \n", "mcSetEltOutImg Err: %x \n"}},
    {0x5504, newFullyConnected, {"FC Layer Init Err: %x \n", "FC Param Set Err: %d \n", "mcSetFCOutImg Err: %x \n"}},
    {0x5505, newLrn, {"Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n", "mcSetLrnOutImg Err: %x \n"}},
    {0x5506, newPooling, {"Pooling Layer Init Err: %x \n", "Pool Param Set Err: %x \n", "mcSetPoolOutImg Err: %x \n"}},
    {0x5507, newRelu, {"Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n", "mcSetReluOutImg Err: %x \n"}},
    {0x5508,
     newSoftmax,
     {"Softmax Layer Init Err: %x \n", "Softmax Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x5509,
     newDeconvolution,
     {"Deconv Layer Init Err: %d \n", "Deconv Param Set Err: %x \n", "mcSetDeConvOutImg Err: %x \n"}},
    {0x550A,
     newInputImage,
     {"InpImg Layer Init Err: %d \n", "InpImg Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x550B, newConcat, {"Concat Layer Init Err: %x \n", "Concat Param Set Err: %d \n", "mcSetConcOutImg Err: %x \n"}},
    {0x550C, newScale, {"Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", "mcSetScaleOutImg Err: %x \n"}},
    {0x550D,
     newRoiPool,
     {"RoiPool Layer Init Err: %x \n", "RoiPool Param Set Err: %d \n", "mcSetRoiPoolOutImg Err: %x \n"}},
    {0x550E,
     newSigmoid,
     {"Sigmoid Layer Init Err: %x \n", "Sigmoid Param Set Err: %d \n", "mcSetSigmoidOutImg Err: %x \n"}},
    {0x5510,
     newUpSample,
     {"UpSample Layer Init Err: %x \n", "UpSampling Param Set Err: %d \n", "mcSetUpSampleOutImg Err: %x \n"}},
    {0x5511, newSlice, {"Slice Layer Init Err: %x \n", "Slice Param Set Err: %d \n", "mcSetSliceOutImg Err: %x \n"}},
    {0x5512,
     newNormalize,
     {"Normalize Layer Init Err: %x \n", "Normalize Param Set Err: %x \n", "mcSetNormalizeOutImg Err: %x \n"}},
    {0x5513,
     newFlatten,
     {"Flatten Layer Init Err: %x \n", "Flatten Param Set Err: %x \n", "mcSetFlattenOutImg Err: %x \n"}},
    {0x5514,
     newDetectionOutput,
     {"DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n",
      "mcSetDetectionOutputOutImg Err: %x \n"}},
    {0x5515,
     newReshape,
     {"Reshape Layer Init Err: %x \n", "Reshape Param Set Err: %x \n", "mcSetReshapeOutImg Err: %x \n"}},
    {0x5517,
     newPriorBox,
     {"PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n", "mcSetPriorBoxOutImg Err: %x \n"}},
    {0x5518,
     newShuffleChannel,
     {"ShuffleChannel Layer Init Err: %x \n", "ShuffleChannel Param Set Err: %d \n",
      "mcSetShuffleChannelOutImg Err: %x \n"}},
    {0x551A,
     newPermute,
     {"Permute Layer Init Err: %x \n", "Permute Param Set Err: %x \n", "mcSetPermuteOutImg Err: %x \n"}},
    {0x551B,
     newResizeBilinear,
     {"ResizeBilinear Layer Init Err: %x \n", "Resize Bilinear Param Set Err: %d \n",
      "mcSetUpSampleOutImg Err: %x \n"}},
    {0x551C,
     newProposal,
     {"Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n", "mcSetProposalOutImg Err: %x \n"}},
};

static const LayerKind* findLayerKind(uint32_t code) {
    for (const LayerKind& kind : kLayerKinds)
        if (kind.code == code) return &kind;
    return nullptr;
}

const LayerMessages& layerMessages(uint32_t code) {
    static const LayerMessages others = {"Layer Init Err: %x \n", "Param Set Err: %x \n", "Output Img Err: %x \n"};
    const LayerKind* kind = findLayerKind(code);
    return kind ? kind->messages : others;
}

bool isLayerKind(uint32_t code) { return findLayerKind(code); }

Unit newLayer(uint32_t code) {
    const LayerKind* kind = findLayerKind(code);
    return kind ? kind->create() : nullptr;
}
