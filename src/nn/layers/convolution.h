// Convolution: every output channel is a sum of windows over the input channels of its group. Kernel,
// strides and dilations may differ in height and width.
#pragma once

#include "nn/layers/kernel_layer.h"

struct ConvolutionRecord : KernelRecord {
    int32_t iGlobalConv;  // 1: one value for each channel, from a kernel as large as its plane

    void read(DescriptionReader& words) override;
    void checkOutput() override;
    void readWeights(WeightReader& weights) override;

    int64_t paddedHgt() const { return int64_t(stPad.iPadTop) + input().iImgHgt + stPad.iPadBottom; }
    int64_t paddedWth() const { return int64_t(stPad.iPadLeft) + input().iImgWth + stPad.iPadRight; }
};
