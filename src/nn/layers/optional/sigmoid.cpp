// Sigmoid: 1 / (1 + exp(-x)).
#include "nn/layers/optional/sigmoid.h"

#include <cmath>

#include "nn/layers/values.h"
#include "nn/layers/vector_math.h"
#include "nn/parallel.h"

namespace {

// Applies the logistic function to each value of a tensor. checkOutput accepts two frameworks and
// asks for in-place buffers from one of them. forward then treats a tensor of rank 1 as a single
// run of iImgWth values and hands other ranks to forChannels plane by plane; both paths end in
// sigmoid.
struct SigmoidLayer final : SigmoidRecord {
    void checkOutput() override {
        SigmoidRecord::checkOutput();
        // TensorFlow networks leave before checkInPlace, so their output may lie in another
        // buffer.
        if (enFramework == MCNN_TENSORFLOW) return;
        if (enFramework != MCNN_CAFFE) refuse(MCNN_BAD_DESCRIPTION, "Sigmoid framwork not support yet Err!\n");
        checkInPlace("Scale Do Not Support Feature-Map OutPlace Err!\n");
    }
    uint32_t forward(int threads) override;
};

void sigmoid(const float* in, float* out, int32_t count) {
    const int32_t fours = inFours(count);
    mapValues(in, out, fours, [](float x) { return 1.f / (1.f + mcVecExp(-x)); });
    // The one to three values left over go through std::exp in double, so their last bits may
    // differ from mcVecExp's.
    for (int32_t i = fours; i < count; ++i) out[i] = float(1.0 / (std::exp(-double(in[i])) + 1.0));
}

uint32_t mcSigmoidLayer(const McnnTensorSlot& input, const McnnTensorSlot& output, int threads) {
    forChannels(threads, input, 16,
                [&](int32_t c, int) { sigmoid(input.plane(c), output.plane(c), input.planeSize()); });
    return MCNN_OK;
}

uint32_t SigmoidLayer::forward(int threads) {
    if (input().iImgDims != 1) return mcSigmoidLayer(input(), output(), threads);
    sigmoid(input().pfImgData, output().pfImgData, input().iImgWth);
    return MCNN_OK;
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newSigmoid() { return std::make_unique<SigmoidLayer>(); }
