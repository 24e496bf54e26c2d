// Unpooling, which only the GPU has: every value goes back to its place in a 2 x 2 window, the others become 0.
#include "nn/opencl/cl_net.h"

namespace {

constexpr uint32_t kRefused = 0x1100025;
constexpr ClKernel kUnpooling = {"mcUnpooling", "unpooling", 4, 1, 1, {8, 8, 8}};

struct UnpoolingCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override {
        for (int32_t& word : window_) word = words.integer();
        words.real();
        words.real();
        pstInpTens = {words.tensor()};
        pstInpTens.push_back(words.tensor());  // the places: 0 to 3, row by row
        pstOutTens = {words.tensor()};
    }
    void checkOutput() override {
        for (const int32_t word : window_)
            if (word != 2) refuse(kRefused, "Unpooling: only 2 x 2\n");
        const McnnTensorSlot &in = input(), &out = output();
        if (!in.sameSize(input(1)) || in.iImgChnl != out.iImgChnl || in.iImgHgt != (out.iImgHgt + 1) / 2 ||
            in.iImgWth != (out.iImgWth + 1) / 2)
            refuse(MCNN_BAD_DESCRIPTION, "Unpooling Feature-Map Size Err!\n");
    }
    void addSteps(McnnClNet& net) override { addLaunch(net, kUnpooling, output(), {input(0), input(1), output()}); }

private:
    int32_t window_[4];  // strides and sizes
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newUnpooling_cl() { return std::make_unique<UnpoolingCl>(); }
