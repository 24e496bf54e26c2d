// Integral, which only the GPU has: the sum and the sum of squares of each channel, out of which later layers
// normalise.
#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kIntegral = {"mcIntegral", "integral", 4, 1, 1, {2, 1, 1}};

struct IntegralCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override {
        words.real();  // a parameter that the sums don't need
        readInOut(words);
    }
    void checkOutput() override {
        const McnnTensorSlot& out = output();
        if (out.iImgWth != 2 * int64_t(input().iImgChnl) || out.iImgHgt != 1 || out.iImgChnl != 1)
            refuse(MCNN_BAD_DESCRIPTION, "Integral Feature-Map Size Err!\n");
    }
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot& in = input();
        addLaunch(net, kIntegral, output(), {in, output(), in.iImgWth, in.iImgHgt, in.iImgChnl});
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newIntegral_cl() { return std::make_unique<IntegralCl>(); }
