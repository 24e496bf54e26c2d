// Batch norm as it remains after training: A + B * x, for each channel of a map or each value of a vector.
#include "nn/layers/optional/batch_norm.h"

#include <cmath>

#include "nn/layers/values.h"
#include "nn/parallel.h"

namespace {

struct BatchNormLayer final : BatchNormRecord {
    void checkOutput() override {
        BatchNormRecord::checkOutput();
        if (enFramework == MCNN_TENSORFLOW) return;
        if (enFramework != MCNN_CAFFE) refuse(MCNN_BAD_DESCRIPTION, "BN framework not support yet Err!\n");
        checkInPlace("BN Do Not Support Feature-Map OutPlace Err!\n");
    }
    uint32_t forward(int threads) override;
};

uint32_t mcBNLayer(const McnnTensorSlot& input, const McnnVector& stAParam, const McnnVector& stBParam,
                   const McnnTensorSlot& output, int threads) {
    const float *A = stAParam.pfVectData, *B = stBParam.pfVectData;
    if (input.iImgDims == 3) {
        forChannels(threads, input, 1, [&](int32_t c, int) {
            multiplyAdd(input.plane(c), output.plane(c), input.planeSize(), B[c], A[c]);
        });
        return MCNN_OK;
    }
    if (input.planeSize() != stAParam.iVectLenth || input.iImgChnl != 1) {
        mcnnLog("%x \n", 100);
        return 100;
    }
    for (int32_t j = 0; j < input.iImgWth; ++j) output.pfImgData[j] = std::fma(B[j], input.pfImgData[j], A[j]);
    return MCNN_OK;
}

uint32_t BatchNormLayer::forward(int threads) { return mcBNLayer(input(), stAParam, stBParam, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newBatchNorm() { return std::make_unique<BatchNormLayer>(); }
