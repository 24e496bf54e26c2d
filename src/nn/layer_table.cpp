// Every layer kind. A new one is a header with its parameters and a source for the CPU in layers/, for the GPU a source
// in opencl/layers/ with its kernel in opencl/kernels/, and a row here, which needs no messages. Kinds that no carried
// network has lie in the folders' optional/. For a network that the library carries, nets/net_writer.h writes the
// layer.
#include "nn/layer.h"

// The function that makes a layer stands in the kind's own file.
#define MADE_BY(create)                                 \
    [] {                                                \
        extern std::unique_ptr<McnnLayerUnit> create(); \
        return create();                                \
    }

static const struct LayerKind {
    uint32_t code;
    LayerMaker onCpu, onGpu;  // null: it doesn't run there
    LayerMessages messages = {};
} kLayerKinds[] = {
    // clang-format off
    {0x5500, MADE_BY(newBatchNorm), MADE_BY(newBatchNorm_cl),
     {"BN Layer Init Err: %x \n", "BN Param Set Err: %x \n", "mcSetBNOutImg Err: %x \n"}},
    {0x5501, MADE_BY(newConvolution), MADE_BY(newConvolution_cl),
     {"Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n", "mcSetConvOutImg Err: %x \n"}},
    {0x5502, MADE_BY(newDropOut), MADE_BY(newDropOut_cl),
     {"DropOut Layer Init Err: %x \n", "Dropout Param Set Err: %x \n", "mcSetDropOutOutImg Err: %x \n"}},
    {0x5503, MADE_BY(newEltwise), MADE_BY(newEltwise_cl),
     {"Eltwise Layer Init Err: %x \n", "Eltwise Param Set Err: %x \n", "mcSetEltOutImg Err: %x \n"}},
    {0x5504, MADE_BY(newFullyConnected), MADE_BY(newFullyConnected_cl),
     {"FC Layer Init Err: %x \n", "FC Param Set Err: %d \n", "mcSetFCOutImg Err: %x \n"}},
    {0x5505, MADE_BY(newLrn), MADE_BY(newLrn_cl),
     {"Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n", "mcSetLrnOutImg Err: %x \n"}},
    {0x5506, MADE_BY(newPooling), MADE_BY(newPooling_cl),
     {"Pooling Layer Init Err: %x \n", "Pool Param Set Err: %x \n", "mcSetPoolOutImg Err: %x \n"}},
    {0x5507, MADE_BY(newRelu), MADE_BY(newRelu_cl),
     {"Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n", "mcSetReluOutImg Err: %x \n"}},
    {0x5508, MADE_BY(newSoftmax), MADE_BY(newSoftmax_cl),
     {"Softmax Layer Init Err: %x \n", "Softmax Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x5509, MADE_BY(newDeconvolution), MADE_BY(newDeconvolution_cl),
     {"Deconv Layer Init Err: %d \n", "Deconv Param Set Err: %x \n", "mcSetDeConvOutImg Err: %x \n"}},
    {0x550A, MADE_BY(newInputImage), MADE_BY(newInputImage_cl),
     {"InpImg Layer Init Err: %d \n", "InpImg Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {0x550B, MADE_BY(newConcat), MADE_BY(newConcat_cl),
     {"Concat Layer Init Err: %x \n", "Concat Param Set Err: %d \n", "mcSetConcOutImg Err: %x \n"}},
    {0x550C, MADE_BY(newScale), MADE_BY(newScale_cl),
     {"Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", "mcSetScaleOutImg Err: %x \n"}},
    {0x550D, MADE_BY(newRoiPool), nullptr,
     {"RoiPool Layer Init Err: %x \n", "RoiPool Param Set Err: %d \n", "mcSetRoiPoolOutImg Err: %x \n"}},
    {0x550E, MADE_BY(newSigmoid), MADE_BY(newSigmoid_cl),
     {"Sigmoid Layer Init Err: %x \n", "Sigmoid Param Set Err: %d \n", "mcSetSigmoidOutImg Err: %x \n"}},
    {0x5510, MADE_BY(newUpSample), MADE_BY(newUpSample_cl),
     {"UpSample Layer Init Err: %x \n", "UpSampling Param Set Err: %d \n", "mcSetUpSampleOutImg Err: %x \n"}},
    {0x5511, MADE_BY(newSlice), MADE_BY(newSlice_cl),
     {"Slice Layer Init Err: %x \n", "Slice Param Set Err: %d \n", "mcSetSliceOutImg Err: %x \n"}},
    {0x5512, MADE_BY(newNormalize), nullptr,
     {"Normalize Layer Init Err: %x \n", "Normalize Param Set Err: %x \n", "mcSetNormalizeOutImg Err: %x \n"}},
    {0x5513, MADE_BY(newFlatten), MADE_BY(newFlatten_cl),
     {"Flatten Layer Init Err: %x \n", "Flatten Param Set Err: %x \n", "mcSetFlattenOutImg Err: %x \n"}},
    {0x5514, MADE_BY(newDetectionOutput), MADE_BY(newDetectionOutput_cl),
     {"DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n",
      "mcSetDetectionOutputOutImg Err: %x \n"}},
    {0x5515, MADE_BY(newReshape), MADE_BY(newReshape_cl),
     {"Reshape Layer Init Err: %x \n", "Reshape Param Set Err: %x \n", "mcSetReshapeOutImg Err: %x \n"}},
    {0x5516, nullptr, MADE_BY(newIntegral_cl)},
    {0x5517, MADE_BY(newPriorBox), MADE_BY(newPriorBox_cl),
     {"PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n", "mcSetPriorBoxOutImg Err: %x \n"}},
    {0x5518, MADE_BY(newShuffleChannel), MADE_BY(newShuffleChannel_cl),
     {"ShuffleChannel Layer Init Err: %x \n", "ShuffleChannel Param Set Err: %d \n",
      "mcSetShuffleChannelOutImg Err: %x \n"}},
    {0x5519, nullptr, MADE_BY(newUnpooling_cl)},
    {0x551A, MADE_BY(newPermute), MADE_BY(newPermute_cl),
     {"Permute Layer Init Err: %x \n", "Permute Param Set Err: %x \n", "mcSetPermuteOutImg Err: %x \n"}},
    {0x551B, MADE_BY(newResizeBilinear), MADE_BY(newResizeBilinear_cl),
     {"ResizeBilinear Layer Init Err: %x \n", "Resize Bilinear Param Set Err: %d \n",
      "mcSetUpSampleOutImg Err: %x \n"}},
    {0x551C, MADE_BY(newProposal), nullptr,
     {"Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n", "mcSetProposalOutImg Err: %x \n"}},
    {0x551D, nullptr, MADE_BY(newStack_cl)},
    {0x551E, nullptr, MADE_BY(newTranspose_cl)},
    {0x5520, nullptr, MADE_BY(newInstanceNorm_cl)},
    {0x5521, nullptr, MADE_BY(newDepthSpace_cl)},
    {0x5522, nullptr, MADE_BY(newTanH_cl)},
    // clang-format on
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

LayerMaker layerMaker(uint32_t code, bool forGpu) {
    const LayerKind* kind = findLayerKind(code);
    return !kind ? nullptr : forGpu ? kind->onGpu : kind->onCpu;
}
