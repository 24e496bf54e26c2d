// Batch norm as it remains after training: A + B * x, for each channel of a map or each value of a vector.
#include <cmath>

#include "nn/layer.h"
#include "nn/layers/values.h"
#include "nn/parallel.h"

namespace {

// The layer takes its shape from its record, loads one factor and one term for each channel or
// vector element, and hands both to mcBNLayer on each forward call. A 3-D map is split by channel
// over the threads, while other input is treated as a single row on the calling thread.
struct BatchNormLayer final : McnnLayerUnit {
    McnnVector stAParam;
    McnnVector stBParam;

    void read(DescriptionReader& words) override {
        readInOutInPlace(words);
        const int32_t in = input().iImgChnl, out = output().iImgChnl;
        if (in != out) refuse(MCNN_BAD_DESCRIPTION, "iInpImgC: %d  iOutImgC: %d \n", in, out);
    }

    void readWeights(WeightReader& weights) override {
        // A 1-D tensor keeps its values along the width, so each column needs its own pair; a map
        // of 64 channels needs 64, whatever its height.
        const int32_t length = input().iImgDims == 1 ? input().iImgWth : input().iImgChnl;
        // B comes before A in the weights; swapping these reads would exchange factors and terms.
        stBParam = weights.vector(length, [=](int n) { mcnnLog("iABLen: %d, iBParamSize: %d \n", length, n); });
        stAParam = weights.vector(length, [=](int n) { mcnnLog("iABLen: %d, iAParamSize: %d \n", length, n); });
    }

    void checkOutput() override {
        checkSameSize("BN Feature-Map Size Err!\n");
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
    // fma rounds once, after the addition, so its last bit can differ from a separate multiply and
    // add.
    for (int32_t j = 0; j < input.iImgWth; ++j) output.pfImgData[j] = std::fma(B[j], input.pfImgData[j], A[j]);
    return MCNN_OK;
}

uint32_t BatchNormLayer::forward(int threads) { return mcBNLayer(input(), stAParam, stBParam, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newBatchNorm() { return std::make_unique<BatchNormLayer>(); }
