// A ReLU behind a layer that can apply it to its own result saves a launch and a feature map.
#pragma once

#include <memory>

#include "nn/layers/relu.h"
#include "nn/opencl/net.h"

// A layer that can.
struct TakesRelu {
    virtual ~TakesRelu() = default;
    virtual bool canTakeRelu() const = 0;

    std::unique_ptr<ReluRecord> relu;  // null: the result stays as it is
};

// Hands each ReLU that alone reads the layer before it over to that layer, which then writes the ReLU's output.
void fuseRelus(McnnClNet& net);

// What kernels take of a ReLU: a slope for each channel below zero, and the largest result.
struct ReluArgs {
    cl_mem slopes;
    float most;
};
ReluArgs reluArgs(McnnClNet& net, const ReluRecord& relu);
