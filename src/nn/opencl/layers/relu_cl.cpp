// The ReLU family on the GPU, where the layer before doesn't apply it.
#include "nn/opencl/fuse.h"

namespace {

constexpr ClKernel kReluImg = {"mcReluImg", "relu", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kReluVec = {"mcReluVec", "relu", 4, 1, 1, {8, 1, 1}};

struct ReluCl final : ReluRecord {
    void addSteps(McnnClNet& net) override {
        const ReluArgs relu = reluArgs(net, *this);
        const ClKernel& kernel = input().iImgDims == 1 ? kReluVec : kReluImg;
        addLaunch(net, kernel, output(), {input(), relu.slopes, relu.most, output()});
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newRelu_cl() { return std::make_unique<ReluCl>(); }
