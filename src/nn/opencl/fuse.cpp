#include "nn/opencl/fuse.h"

#include <algorithm>
#include <limits>

bool feedsOnlyNext(const McnnLayers& layers, size_t place) {
    const McnnTensorSlot& out = layers[place]->output();
    const auto readsIt = [&](const McnnTensorSlot& in) { return tensorNumber(in.iImgId) == tensorNumber(out.iImgId); };
    ptrdiff_t readers = 0;
    for (const auto& layer : layers)
        readers += std::count_if(layer->pstInpTens.begin(), layer->pstInpTens.end(), readsIt);
    if (readers != 1 || place + 1 == layers.size() || imageClass(out.iImgId) == MCNN_NET_OUTPUT) return false;
    const std::vector<McnnTensorSlot>& next = layers[place + 1]->pstInpTens;
    const auto in = std::find_if(next.begin(), next.end(), readsIt);
    return in != next.end() && in->sameSize(out);
}

std::unique_ptr<ReluRecord> takeRelu(McnnLayers& layers, size_t place) {
    if (!feedsOnlyNext(layers, place)) return nullptr;
    const auto next = layers.begin() + ptrdiff_t(place) + 1;
    auto* relu = dynamic_cast<ReluRecord*>(next->get());
    if (!relu || !relu->output().sameSize(relu->input())) return nullptr;
    next->release();
    std::unique_ptr<ReluRecord> taken(relu);
    layers.erase(next);
    layers[place]->pstOutTens = taken->pstOutTens;
    return taken;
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
