// Every layer kind that the CPU runs. A new one is a file in layers/ and a row here, which needs no messages.
#include "nn/layer.h"

struct LayerKind {
    uint32_t code;
    std::unique_ptr<McnnLayerUnit> (*create)();
    LayerMessages messages = {};
};

static const LayerKind kLayerKinds[] = {
    {0x5500,
     MADE_BY(newBatchNorm),
     {"BN Layer Init Err: %x \n", "BN Param Set Err: %x \n", "mcSetBNOutImg Err: %x \n"}},
    {0x5501,
     MADE_BY(newConvolution),
     {"Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n", "mcSetConvOutImg Err: %x \n"}},
    {0x5502,
     MADE_BY(newDropOut),
     {"DropOut Layer Init Err: %x \n", "Dropout Param Set Err: %x \n", "mcSetDropOutOutImg Err: %x \n"}},
    {0x5503,
     MADE_BY(newEltwise),
     {"Eltwise Layer Init Err: %x \n", "Eltwise Param Set Err: %x \n", "mcSetEltOutImg Err: %x \n"}},
    {0x5504,
     MADE_BY(newFullyConnected),
     {"FC Layer Init Err: %x \n", "FC Param Set Err: %d \n", "mcSetFCOutImg Err: %x \n"}},
    {0x5505, MADE_BY(newLrn), {"Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n", "mcSetLrnOutImg Err: %x \n"}},
    {0x5506,
     MADE_BY(newPooling),
     {"Pooling Layer Init Err: %x \n", "Pool Param Set Err: %x \n", "mcSetPoolOutImg Err: %x \n"}},
    {0x5507,
     MADE_BY(newRelu),
     {"Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n", "mcSetReluOutImg Err: %x \n"}},
    {0x5508,
     MADE_BY(newSoftmax),
     {"Softmax Layer Init Err: %x \n", "Softmax Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x5509,
     MADE_BY(newDeconvolution),
     {"Deconv Layer Init Err: %d \n", "Deconv Param Set Err: %x \n", "mcSetDeConvOutImg Err: %x \n"}},
    {0x550A,
     MADE_BY(newInputImage),
     {"InpImg Layer Init Err: %d \n", "InpImg Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x550B,
     MADE_BY(newConcat),
     {"Concat Layer Init Err: %x \n", "Concat Param Set Err: %d \n", "mcSetConcOutImg Err: %x \n"}},
    {0x550C,
     MADE_BY(newScale),
     {"Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", "mcSetScaleOutImg Err: %x \n"}},
    {0x550D,
     MADE_BY(newRoiPool),
     {"RoiPool Layer Init Err: %x \n", "RoiPool Param Set Err: %d \n", "mcSetRoiPoolOutImg Err: %x \n"}},
    {0x550E,
     MADE_BY(newSigmoid),
     {"Sigmoid Layer Init Err: %x \n", "Sigmoid Param Set Err: %d \n", "mcSetSigmoidOutImg Err: %x \n"}},
    {0x5510,
     MADE_BY(newUpSample),
     {"UpSample Layer Init Err: %x \n", "UpSampling Param Set Err: %d \n", "mcSetUpSampleOutImg Err: %x \n"}},
    {0x5511,
     MADE_BY(newSlice),
     {"Slice Layer Init Err: %x \n", "Slice Param Set Err: %d \n", "mcSetSliceOutImg Err: %x \n"}},
    {0x5512,
     MADE_BY(newNormalize),
     {"Normalize Layer Init Err: %x \n", "Normalize Param Set Err: %x \n", "mcSetNormalizeOutImg Err: %x \n"}},
    {0x5513,
     MADE_BY(newFlatten),
     {"Flatten Layer Init Err: %x \n", "Flatten Param Set Err: %x \n", "mcSetFlattenOutImg Err: %x \n"}},
    {0x5514,
     MADE_BY(newDetectionOutput),
     {"DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n",
      "mcSetDetectionOutputOutImg Err: %x \n"}},
    {0x5515,
     MADE_BY(newReshape),
     {"Reshape Layer Init Err: %x \n", "Reshape Param Set Err: %x \n", "mcSetReshapeOutImg Err: %x \n"}},
    {0x5517,
     MADE_BY(newPriorBox),
     {"PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n", "mcSetPriorBoxOutImg Err: %x \n"}},
    {0x5518,
     MADE_BY(newShuffleChannel),
     {"ShuffleChannel Layer Init Err: %x \n", "ShuffleChannel Param Set Err: %d \n",
      "mcSetShuffleChannelOutImg Err: %x \n"}},
    {0x551A,
     MADE_BY(newPermute),
     {"Permute Layer Init Err: %x \n", "Permute Param Set Err: %x \n", "mcSetPermuteOutImg Err: %x \n"}},
    {0x551B,
     MADE_BY(newResizeBilinear),
     {"ResizeBilinear Layer Init Err: %x \n", "Resize Bilinear Param Set Err: %d \n",
      "mcSetUpSampleOutImg Err: %x \n"}},
    {0x551C,
     MADE_BY(newProposal),
     {"Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n", "mcSetProposalOutImg Err: %x \n"}},
};

static const LayerKind* findLayerKind(uint32_t code) {
    for (const LayerKind& kind : kLayerKinds)
        if (kind.code == code) return &kind;
    return nullptr;
}

const LayerMessages& layerMessages(uint32_t code) {
    static const LayerMessages others;
    const LayerKind* kind = findLayerKind(code);
    return kind ? kind->messages : others;
}

bool isLayerKind(uint32_t code) { return findLayerKind(code); }

std::unique_ptr<McnnLayerUnit> newLayer(uint32_t code) {
    const LayerKind* kind = findLayerKind(code);
    return kind ? kind->create() : nullptr;
}
