// GPU layers that turn each value into another by itself: batch norm, scale, dropout, sigmoid, tanh.

#include "nn/layers/optional/batch_norm.h"
#include "nn/layers/optional/dropout.h"
#include "nn/layers/optional/scale.h"
#include "nn/layers/optional/sigmoid.h"
#include "nn/opencl/layers/optional/line.h"

namespace {

constexpr ClKernel kLine = {"mcLine", "values", 4, 1, 1, {4, 8, 8}};
constexpr ClKernel kSigmoid = {"mcSigmoid", "values", 4, 1, 1, {4, 8, 8}};
constexpr ClKernel kTanH = {"mcTanH", "values", 4, 1, 1, {4, 8, 8}};

int32_t parts(const McnnTensorSlot& slot) { return slot.iImgDims == 1 ? slot.iImgWth : slot.iImgChnl; }

struct BatchNormCl final : BatchNormRecord {
    void addSteps(McnnClNet& net) override {
        addLine(net, input(), output(), stBParam.pfVectData, stAParam.pfVectData);
    }
};

struct ScaleCl final : ScaleRecord {
    void addSteps(McnnClNet& net) override {
        addLine(net, input(), output(), pstScaleData.pfVectData, pstBiasData.pfVectData);
    }
};

struct DropOutCl final : DropOutRecord {
    void addSteps(McnnClNet& net) override {
        const std::vector<float> factors(size_t(parts(input())), fScale);
        addLine(net, input(), output(), factors.data(), nullptr);
    }
};

struct SigmoidCl final : SigmoidRecord {
    void addSteps(McnnClNet& net) override { addLaunch(net, kSigmoid, output(), {input(), output()}); }
};

struct TanHCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override { readInOut(words); }
    void checkOutput() override { checkSameSize("TanH Feature-Map Size Err!\n"); }
    void addSteps(McnnClNet& net) override { addLaunch(net, kTanH, output(), {input(), output()}); }
};

}  // namespace

void addLine(McnnClNet& net, const McnnTensorSlot& in, const McnnTensorSlot& out, const float* factors,
             const float* terms, float least, float most) {
    const size_t count = size_t(parts(in));
    const std::vector<float> ones(count, 1.f);
    addLaunch(net, kLine, out,
              {in, out, mcCreateBufferWithData_cl(net, factors ? factors : ones.data(), count),
               mcCreateBufferWithData_cl(net, terms, count), least, most, int32_t(in.iImgDims == 1)});
}

std::unique_ptr<McnnLayerUnit> newBatchNorm_cl() { return std::make_unique<BatchNormCl>(); }
std::unique_ptr<McnnLayerUnit> newScale_cl() { return std::make_unique<ScaleCl>(); }
std::unique_ptr<McnnLayerUnit> newDropOut_cl() { return std::make_unique<DropOutCl>(); }
std::unique_ptr<McnnLayerUnit> newSigmoid_cl() { return std::make_unique<SigmoidCl>(); }
std::unique_ptr<McnnLayerUnit> newTanH_cl() { return std::make_unique<TanHCl>(); }
