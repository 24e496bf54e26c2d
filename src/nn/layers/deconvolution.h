// Deconvolution: every input value, times the kernel, is added to a window of the output; pads cut off the
// border of the result.
#pragma once

#include "nn/layers/kernel_layer.h"

struct DeconvolutionRecord : KernelRecord {
    void read(DescriptionReader& words) override;
    void checkOutput() override;
    void readWeights(WeightReader& weights) override;

    // The result before pads are cut off.
    int64_t fullHgt() const { return (int64_t(input().iImgHgt) - 1) * stride_h + spanHgt(); }
    int64_t fullWth() const { return (int64_t(input().iImgWth) - 1) * stride_w + spanWth(); }
};
