// A ReLU behind a layer that can apply it to its own result saves a launch and a feature map.
#include "nn/opencl/fuse.h"

#include <limits>

static int readersOf(const McnnModel& model, McnnImageId id) {
    int readers = 0;
    for (const auto& layer : model.pstLayerUnitHead)
        for (const McnnTensorSlot& in : layer->pstInpTens) readers += tensorNumber(in.iImgId) == tensorNumber(id);
    return readers;
}

void fuseRelus(McnnClNet& net) {
    auto& layers = net.pstLayerUnitHead;
    for (size_t i = 0; i + 1 < layers.size(); ++i) {
        auto* first = dynamic_cast<TakesRelu*>(layers[i].get());
        auto* relu = dynamic_cast<ReluRecord*>(layers[i + 1].get());
        if (!first || !relu || !first->canTakeRelu()) continue;
        const McnnTensorSlot& between = layers[i]->output();
        if (tensorNumber(relu->input().iImgId) != tensorNumber(between.iImgId) ||
            imageClass(between.iImgId) == MCNN_NET_OUTPUT || readersOf(net, between.iImgId) != 1 ||
            !relu->output().sameSize(between) || !relu->input().sameSize(between))
            continue;
        layers[i]->pstOutTens[0] = relu->output();
        layers[i + 1].release();
        first->relu.reset(relu);
        layers.erase(layers.begin() + ptrdiff_t(i) + 1);
    }
}

ReluArgs reluArgs(McnnClNet& net, const ReluRecord& relu) {
    const McnnTensorSlot& in = relu.input();
    const int32_t count = in.iImgDims == 1 ? in.iImgWth : in.iImgChnl;
    std::vector<float> slopes(size_t(count), 0.f);
    const bool hasSlope = relu.enReluType == kSlope || relu.enReluType == kSlopeToo;
    if (relu.iSlopeNum != 1 && relu.iSlopeNum != count) refuse(0x1100044, "ReLU: %d slopes\n", relu.iSlopeNum);
    for (int32_t i = 0; hasSlope && i < count; ++i) slopes[size_t(i)] = relu.pfSlopeBuf[relu.iSlopeNum == 1 ? 0 : i];
    const bool isCapped = relu.enReluType != kPlain && !hasSlope;
    return {mcCreateBufferWithData_cl(net, slopes.data(), slopes.size()),
            isCapped ? 6.f : std::numeric_limits<float>::max()};
}
