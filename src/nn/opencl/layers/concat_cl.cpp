// Concat on the GPU. Channels and rows are copied to their place; along rows, tensors are joined pair by pair, because
// they meet within a texel.
#include "nn/layers/concat.h"

#include <algorithm>

#include "nn/layers/axis_runs.h"
#include "nn/layers/reshape.h"
#include "nn/layers/shuffle_channel.h"
#include "nn/opencl/layers/product_tensor.h"
#include "nn/opencl/net.h"

namespace {

constexpr ClKernel kPlace = {"mcPlace", "copy", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kJoinRows = {"mcJoinRows", "copy", 4, 1, 1, {8, 8, 8}};

struct ConcatCl : ConcatRecord {
    void checkOutput() override;
    void addSteps(McnnClNet& net) override;

    bool alongRows() const { return iAxis == AXIS_VECTOR || iAxis == AXIS_MATRIX_COLUMNS || iAxis == AXIS_WIDTH; }
};

void ConcatCl::checkOutput() {
    const McnnTensorSlot& out = output();
    size_t length = 0;
    bool fits = out.iImgDims == uint32_t(iAxis) >> 8;
    for (const McnnTensorSlot& in : pstInpTens) {
        fits &= fitsBeside(in, out, iAxis);
        length += AxisRuns(in, iAxis).length;
    }
    if (!fits || !length || length != AxisRuns(out, iAxis).length)
        refuse(MCNN_BAD_DESCRIPTION, "Concat: the output is not as large as its inputs together\n");
    if (alongRows() && pstInpTens.size() > 2)
        scratch.assign(std::min<size_t>(pstInpTens.size() - 2, 2), scratchMap(out.iImgChnl, out.iImgHgt, out.iImgWth));
}

void ConcatCl::addSteps(McnnClNet& net) {
    if (!alongRows() || pstInpTens.size() == 1) {
        int32_t row = 0, channel = 0;
        for (const McnnTensorSlot& in : pstInpTens) {
            addLaunch(net, kPlace, in, {in, output(), row, channel, 1});
            (iAxis == AXIS_CHANNELS ? channel : row) += iAxis == AXIS_CHANNELS ? in.iImgChnl : in.iImgHgt;
        }
        return;
    }
    const McnnTensorSlot* soFar = &input(0);
    int32_t width = input(0).iImgWth;
    for (size_t i = 1; i < pstInpTens.size(); ++i) {
        const McnnTensorSlot& out = i + 1 == pstInpTens.size() ? output() : scratch[(i - 1) % 2];
        addLaunch(net, kJoinRows, out, {*soFar, input(i), out, width});
        width += input(i).iImgWth;
        soFar = &out;
    }
}

// Stack: the same along the channels. A transpose and a reshape behind it deal them out, the first of each input first;
// the stack does that itself where nothing else reads what lies between the three.
struct StackCl final : ConcatCl {
    void read(DescriptionReader& words) override {
        words.real();
        pstInpTens = words.tensors(1);
        pstOutTens = {readProductTensor(words)};
        iAxis = AXIS_CHANNELS;
    }
    void join(std::vector<std::unique_ptr<McnnLayerUnit>>& layers, size_t place) override;
    void addSteps(McnnClNet& net) override;

private:
    bool isDealt_ = false;
};

// Whether the next layer reads this one, in its full size, and no other does.
bool feedsOnlyNext(const std::vector<std::unique_ptr<McnnLayerUnit>>& layers, size_t place) {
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

void StackCl::join(std::vector<std::unique_ptr<McnnLayerUnit>>& layers, size_t place) {
    if (!feedsOnlyNext(layers, place) || !feedsOnlyNext(layers, place + 1)) return;
    const auto* transpose = dynamic_cast<const ShuffleChannelRecord*>(layers[place + 1].get());
    const auto* reshape = dynamic_cast<const ReshapeRecord*>(layers[place + 2].get());
    if (!transpose || !reshape || transpose->iGroupNum != int32_t(pstInpTens.size()) ||
        !transpose->output().sameSize(output()) || !reshape->output().sameSize(output()))
        return;
    for (const McnnTensorSlot& in : pstInpTens)
        if (in.iImgChnl != input().iImgChnl) return;
    pstOutTens = reshape->pstOutTens;
    const auto next = layers.begin() + ptrdiff_t(place) + 1;
    layers.erase(next, next + 2);
    isDealt_ = true;
}

void StackCl::addSteps(McnnClNet& net) {
    if (!isDealt_) return ConcatCl::addSteps(net);
    const int32_t count = int32_t(pstInpTens.size());
    for (int32_t i = 0; i < count; ++i) addLaunch(net, kPlace, input(i), {input(i), output(), 0, i, count});
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newConcat_cl() { return std::make_unique<ConcatCl>(); }
std::unique_ptr<McnnLayerUnit> newStack_cl() { return std::make_unique<StackCl>(); }
