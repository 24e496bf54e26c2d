// For McnnLayerUnit::join: a layer that does the work of the one behind it saves a launch and a feature map.
#pragma once

#include <memory>

#include "nn/layers/relu.h"
#include "nn/opencl/cl_net.h"

// Whether the next layer reads this one, in its full size, and no other does.
bool feedsOnlyNext(const McnnLayers& layers, size_t place);

// Takes the next layer out of the list if it is a ReLU that alone reads this one, whose output it then gets. Else null.
std::unique_ptr<ReluRecord> takeRelu(McnnLayers& layers, size_t place);

// What kernels take of a ReLU: a slope for each channel below zero, and the largest result.
struct ReluArgs {
    cl_mem slopes;
    float most;
};
ReluArgs reluArgs(McnnClNet& net, const ReluRecord& relu);
