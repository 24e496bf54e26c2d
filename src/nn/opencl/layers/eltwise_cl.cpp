// Eltwise on the GPU: inputs are combined pair by pair.
#include "nn/layers/eltwise.h"

#include <algorithm>

#include "nn/opencl/fuse.h"
#include "nn/opencl/layers/optional/line.h"

namespace {

constexpr uint32_t kRefused = 0x1100104;
constexpr ClKernel kCombine = {"combine", "eltwise", 4, 1, 1, {4, 8, 8}};

struct EltwiseCl final : EltwiseRecord {
    void join(McnnLayers& layers, size_t place) override {
        if (output().iImgDims != 1 && isPairwise()) relu = takeRelu(layers, place);
    }
    void checkOutput() override;
    void readWeights(WeightReader& reader) override {
        EltwiseRecord::readWeights(reader);
        if (relu) relu->readWeights(reader);
    }
    void addSteps(McnnClNet& net) override;

    bool isPairwise() const { return enEltOp == kSum || enEltOp == kProduct || enEltOp == kMaximum; }

    std::unique_ptr<ReluRecord> relu;  // null: the result stays as it is
};

bool isPoint(const McnnTensorSlot& slot) { return slot.planeSize() == 1; }

void EltwiseCl::checkOutput() {
    // A product's inputs of one value a channel come last: only the second of a pair spreads.
    std::stable_partition(pstInpTens.begin(), pstInpTens.end(), [](const McnnTensorSlot& in) { return !isPoint(in); });
    for (const McnnTensorSlot& in : pstInpTens) {
        const bool spreads = enEltOp == kProduct && &in != &input() && isPoint(in) && in.iImgChnl == output().iImgChnl;
        if (!in.sameSize(output()) && !spreads) refuse(MCNN_BAD_DESCRIPTION, "ELT Feature-Map Size Err!\n");
    }
    // Results on the way take turns in two maps.
    const McnnTensorSlot& out = output();
    scratch.assign(std::clamp<size_t>(pstInpTens.size(), 2, 4) - 2, scratchMap(out.iImgChnl, out.iImgHgt, out.iImgWth));
}

void mcEltwise_cl(McnnClNet& net, const EltwiseCl& layer) {
    const size_t inputs = layer.pstInpTens.size();
    const McnnVector &first = layer.stInpCoef, &second = layer.stInpCoef2;
    if (layer.enEltOp == kClamp && first.iVectLenth >= 2)
        return addLine(net, layer.input(), layer.output(), nullptr, nullptr, first.pfVectData[0], first.pfVectData[1]);
    if (layer.enEltOp == kScaleMultiplyAdd && first.iVectLenth == layer.output().iImgChnl &&
        second.iVectLenth == first.iVectLenth)
        return addLine(net, layer.input(), layer.output(), first.pfVectData, second.pfVectData);
    if (!layer.isPairwise() || inputs < 2) refuse(kRefused, "Eltwise %d of %d\n", layer.enEltOp, int(inputs));
    std::string options = layer.enEltOp == kSum ? "-DSUM" : layer.enEltOp == kProduct ? "-DPRODUCT" : "-DMAXIMUM";
    const float* factors = layer.enEltOp == kSum ? layer.stInpCoef.pfVectData : nullptr;
    const McnnTensorSlot* soFar = &layer.input(0);
    for (size_t i = 1; i < inputs; ++i) {
        const bool last = i + 1 == inputs;
        const McnnTensorSlot& out = last ? layer.output() : layer.scratch[(i - 1) % 2];
        const McnnTensorSlot& in = layer.input(i);
        std::vector<ClArg> args = {
            *soFar, in, out, factors && i == 1 ? factors[0] : 1.f, factors ? factors[i] : 1.f, int32_t(isPoint(in))};
        if (last && layer.relu) {
            const ReluArgs relu = reluArgs(net, *layer.relu);
            args.insert(args.end(), {relu.slopes, relu.most});
            options += " -DRELU";
        }
        addLaunch(net, kCombine, out, args, options);
        soFar = &out;
    }
}

void EltwiseCl::addSteps(McnnClNet& net) { mcEltwise_cl(net, *this); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newEltwise_cl() { return std::make_unique<EltwiseCl>(); }
