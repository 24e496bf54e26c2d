// Eltwise: combines tensors value by value, or applies one coefficient to each channel.
#pragma once

#include "nn/layer.h"

// By these numbers in a description for the CPU. One for the GPU has numbers of its own.
enum EltOp : int32_t {
    kProduct,
    kSum,
    kMaximum,
    kChannelFactor,
    kChannelTerm,
    kClamp,             // GPU: between the first two coefficients
    kScaleMultiplyAdd,  // GPU: the first coefficient of a channel * x + its second
    kUnknownOp
};

struct EltwiseRecord : McnnLayerUnit {
    int32_t enEltOp;
    McnnVector stInpCoef;   // of a sum: one for each input, or none
    McnnVector stInpCoef2;  // of kScaleMultiplyAdd: the terms

    void read(DescriptionReader& words) override {
        enEltOp = words.integer();
        if (words.isForGpu()) {
            constexpr EltOp kOps[] = {kSum,     kUnknownOp, kProduct, kUnknownOp,
                                      kMaximum, kUnknownOp, kClamp,   kScaleMultiplyAdd};
            enEltOp = enEltOp >= 0 && enEltOp < 8 ? kOps[enEltOp] : kUnknownOp;
            hasCoefficients_ = true;
        } else {
            if (enEltOp < 0 || enEltOp > kChannelTerm) enEltOp = kUnknownOp;
            hasCoefficients_ = enEltOp == kSum || enEltOp == kChannelFactor || enEltOp == kChannelTerm;
        }
        pstInpTens = words.tensors(1);
        pstOutTens = {words.tensor()};
    }

    void readWeights(WeightReader& weights) override {
        if (!hasCoefficients_) return;
        const McnnVector read = weights.vector();
        if (enEltOp == kScaleMultiplyAdd) stInpCoef2 = weights.vector();
        const int32_t inputs = int32_t(pstInpTens.size());
        if (read.iVectLenth == 0) return;
        if (enEltOp == kSum && read.iVectLenth != inputs)
            refuse(MCNN_BAD_WEIGHTS, "iInpImgNum: %d, iCoeffNum: %d \n", inputs, read.iVectLenth);
        stInpCoef = read;
    }

private:
    bool hasCoefficients_;
};
