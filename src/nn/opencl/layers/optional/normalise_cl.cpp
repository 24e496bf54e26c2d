// GPU layers that set values in proportion to others: softmax, local response and instance normalisation.
#include "nn/layers/optional/lrn.h"
#include "nn/layers/optional/softmax.h"
#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kSoftmax = {"mcSoftmax", "softmax", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kLrn = {"mcLrn", "lrn", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kStatistics = {"mcStatistics", "instance_norm", 4, 1, 1, {1, 1, 8}};
constexpr ClKernel kInstanceNorm = {"mcInstanceNorm", "instance_norm", 4, 1, 1, {4, 8, 8}};

// Axes are counted from the outermost here, unlike on the CPU.
struct SoftmaxCl final : SoftmaxRecord {
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot& in = input();
        const int32_t dims = enSoftmaxAxis >> 8, inner = dims - 1 - (enSoftmaxAxis & 0xFF);
        if (dims != int32_t(in.iImgDims) || inner < 0 || inner > 2)
            refuse(0x1100164, "Softmax axis %x\n", enSoftmaxAxis);
        const int32_t count = inner == 0 ? in.iImgWth : inner == 1 ? in.iImgHgt : in.iImgChnl;
        addLaunch(net, kSoftmax, output(),
                  {in, output(), count, int32_t(inner == 0), int32_t(inner == 1), int32_t(inner == 2)});
    }
};

struct LrnCl final : LrnRecord {
    void addSteps(McnnClNet& net) override {
        if (iLocalSize < 1) refuse(0x1100144, "LRN of %d\n", iLocalSize);
        const bool across = enLrnRegion == kAcrossChannels;
        const float n = float(iLocalSize), alpha = fLrnAlpha / (across ? n : n * n);
        addLaunch(net, kLrn, output(), {input(), output(), iLocalSize, alpha, fLrnBeta, int32_t(across)});
    }
};

struct InstanceNormCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override { readInOut(words); }
    void checkOutput() override {
        checkSameSize("InstanceNorm Feature-Map Size Err!\n");
        scratch = {scratchMap(input().iImgChnl, 1, 4)};
    }
    void readWeights(WeightReader& reader) override {
        for (McnnVector* values : {&shifts_, &scales_}) {
            *values = reader.vector();
            if (values->iVectLenth != 0 && values->iVectLenth != input().iImgChnl)
                refuse(MCNN_NO_MEMORY, "InstanceNorm: %d values\n", values->iVectLenth);
        }
    }
    void addSteps(McnnClNet& net) override {
        constexpr float kEps = 1e-5f;
        const McnnTensorSlot &in = input(), &out = output();
        const size_t count = size_t(in.iImgChnl);
        const std::vector<float> ones(count, 1.f);
        addLaunch(net, kStatistics, scratch[0], {in, scratch[0], in.iImgWth, in.iImgHgt, kEps});
        addLaunch(net, kInstanceNorm, out,
                  {in, scratch[0], out,
                   mcCreateBufferWithData_cl(net, scales_.iVectLenth ? scales_.pfVectData : ones.data(), count),
                   mcCreateBufferWithData_cl(net, shifts_.iVectLenth ? shifts_.pfVectData : nullptr, count)});
    }

private:
    McnnVector shifts_, scales_;  // empty: none
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newSoftmax_cl() { return std::make_unique<SoftmaxCl>(); }
std::unique_ptr<McnnLayerUnit> newLrn_cl() { return std::make_unique<LrnCl>(); }
std::unique_ptr<McnnLayerUnit> newInstanceNorm_cl() { return std::make_unique<InstanceNormCl>(); }
