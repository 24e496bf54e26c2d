// Every layer kind. A new one is a header with its parameters and a source for the CPU in layers/, for the GPU a source
// in opencl/layers/ with its kernel in opencl/kernels/, a code in layer_codes.h, and a row here, which needs no
// messages. Kinds that no carried network has lie in the folders' optional/. For a network that the library carries,
// nets/net_writer.h writes the layer.
#include "nn/layer.h"

// The function that makes a layer stands in the kind's own file.
#define MADE_BY(create)                                 \
    [] {                                                \
        extern std::unique_ptr<McnnLayerUnit> create(); \
        return create();                                \
    }

static const struct LayerKind {
    McnnLayerCode code;
    LayerMaker onCpu, onGpu;  // null: it doesn't run there
    LayerMessages messages = {};
} kLayerKinds[] = {
    // clang-format off
    {LAYER_BATCH_NORM, MADE_BY(newBatchNorm), MADE_BY(newBatchNorm_cl),
     {"BN Layer Init Err: %x \n", "BN Param Set Err: %x \n", "mcSetBNOutImg Err: %x \n"}},
    {LAYER_CONVOLUTION, MADE_BY(newConvolution), MADE_BY(newConvolution_cl),
     {"Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n", "mcSetConvOutImg Err: %x \n"}},
    {LAYER_DROPOUT, MADE_BY(newDropOut), MADE_BY(newDropOut_cl),
     {"DropOut Layer Init Err: %x \n", "Dropout Param Set Err: %x \n", "mcSetDropOutOutImg Err: %x \n"}},
    {LAYER_ELTWISE, MADE_BY(newEltwise), MADE_BY(newEltwise_cl),
     {"Eltwise Layer Init Err: %x \n", "Eltwise Param Set Err: %x \n", "mcSetEltOutImg Err: %x \n"}},
    {LAYER_FULLY_CONNECTED, MADE_BY(newFullyConnected), MADE_BY(newFullyConnected_cl),
     {"FC Layer Init Err: %x \n", "FC Param Set Err: %d \n", "mcSetFCOutImg Err: %x \n"}},
    {LAYER_LRN, MADE_BY(newLrn), MADE_BY(newLrn_cl),
     {"Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n", "mcSetLrnOutImg Err: %x \n"}},
    {LAYER_POOLING, MADE_BY(newPooling), MADE_BY(newPooling_cl),
     {"Pooling Layer Init Err: %x \n", "Pool Param Set Err: %x \n", "mcSetPoolOutImg Err: %x \n"}},
    {LAYER_RELU, MADE_BY(newRelu), MADE_BY(newRelu_cl),
     {"Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n", "mcSetReluOutImg Err: %x \n"}},
    {LAYER_SOFTMAX, MADE_BY(newSoftmax), MADE_BY(newSoftmax_cl),
     {"Softmax Layer Init Err: %x \n", "Softmax Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {LAYER_DECONVOLUTION, MADE_BY(newDeconvolution), MADE_BY(newDeconvolution_cl),
     {"Deconv Layer Init Err: %d \n", "Deconv Param Set Err: %x \n", "mcSetDeConvOutImg Err: %x \n"}},
    {LAYER_INPUT_IMAGE, MADE_BY(newInputImage), MADE_BY(newInputImage_cl),
     {"InpImg Layer Init Err: %d \n", "InpImg Param Set Err: %x \n", "mcSetSoftOutImg Err: %x \n"}},
    {LAYER_CONCAT, MADE_BY(newConcat), MADE_BY(newConcat_cl),
     {"Concat Layer Init Err: %x \n", "Concat Param Set Err: %d \n", "mcSetConcOutImg Err: %x \n"}},
    {LAYER_SCALE, MADE_BY(newScale), MADE_BY(newScale_cl),
     {"Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", "mcSetScaleOutImg Err: %x \n"}},
    {LAYER_ROI_POOL, MADE_BY(newRoiPool), nullptr,
     {"RoiPool Layer Init Err: %x \n", "RoiPool Param Set Err: %d \n", "mcSetRoiPoolOutImg Err: %x \n"}},
    {LAYER_SIGMOID, MADE_BY(newSigmoid), MADE_BY(newSigmoid_cl),
     {"Sigmoid Layer Init Err: %x \n", "Sigmoid Param Set Err: %d \n", "mcSetSigmoidOutImg Err: %x \n"}},
    {LAYER_UPSAMPLE, MADE_BY(newUpSample), MADE_BY(newUpSample_cl),
     {"UpSample Layer Init Err: %x \n", "UpSampling Param Set Err: %d \n", "mcSetUpSampleOutImg Err: %x \n"}},
    {LAYER_SLICE, MADE_BY(newSlice), MADE_BY(newSlice_cl),
     {"Slice Layer Init Err: %x \n", "Slice Param Set Err: %d \n", "mcSetSliceOutImg Err: %x \n"}},
    {LAYER_NORMALIZE, MADE_BY(newNormalize), nullptr,
     {"Normalize Layer Init Err: %x \n", "Normalize Param Set Err: %x \n", "mcSetNormalizeOutImg Err: %x \n"}},
    {LAYER_FLATTEN, MADE_BY(newFlatten), MADE_BY(newFlatten_cl),
     {"Flatten Layer Init Err: %x \n", "Flatten Param Set Err: %x \n", "mcSetFlattenOutImg Err: %x \n"}},
    {LAYER_DETECTION_OUTPUT, MADE_BY(newDetectionOutput), MADE_BY(newDetectionOutput_cl),
     {"DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n",
      "mcSetDetectionOutputOutImg Err: %x \n"}},
    {LAYER_RESHAPE, MADE_BY(newReshape), MADE_BY(newReshape_cl),
     {"Reshape Layer Init Err: %x \n", "Reshape Param Set Err: %x \n", "mcSetReshapeOutImg Err: %x \n"}},
    {LAYER_INTEGRAL, nullptr, MADE_BY(newIntegral_cl)},
    {LAYER_PRIOR_BOX, MADE_BY(newPriorBox), MADE_BY(newPriorBox_cl),
     {"PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n", "mcSetPriorBoxOutImg Err: %x \n"}},
    {LAYER_SHUFFLE_CHANNEL, MADE_BY(newShuffleChannel), MADE_BY(newShuffleChannel_cl),
     {"ShuffleChannel Layer Init Err: %x \n", "ShuffleChannel Param Set Err: %d \n",
      "mcSetShuffleChannelOutImg Err: %x \n"}},
    {LAYER_UNPOOLING, nullptr, MADE_BY(newUnpooling_cl)},
    {LAYER_PERMUTE, MADE_BY(newPermute), MADE_BY(newPermute_cl),
     {"Permute Layer Init Err: %x \n", "Permute Param Set Err: %x \n", "mcSetPermuteOutImg Err: %x \n"}},
    {LAYER_RESIZE_BILINEAR, MADE_BY(newResizeBilinear), MADE_BY(newResizeBilinear_cl),
     {"ResizeBilinear Layer Init Err: %x \n", "Resize Bilinear Param Set Err: %d \n",
      "mcSetUpSampleOutImg Err: %x \n"}},
    {LAYER_PROPOSAL, MADE_BY(newProposal), nullptr,
     {"Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n", "mcSetProposalOutImg Err: %x \n"}},
    {LAYER_STACK, nullptr, MADE_BY(newStack_cl)},
    {LAYER_TRANSPOSE, nullptr, MADE_BY(newTranspose_cl)},
    {LAYER_INSTANCE_NORM, nullptr, MADE_BY(newInstanceNorm_cl)},
    {LAYER_DEPTH_SPACE, nullptr, MADE_BY(newDepthSpace_cl)},
    {LAYER_TANH, nullptr, MADE_BY(newTanH_cl)},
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
