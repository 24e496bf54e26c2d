// A network built for the CPU.
#pragma once

#include <vector>

#include "nn/model.h"
#include "nn/padding.h"
#include "platform/memory.h"

// A buffer that holds one tensor after the other. Node k is entry k - 1.
struct McnnPondEntry {
    int32_t iCapacity = 0;  // bytes
    Scratch<float> pfBuffer;
};

struct McnnNet : McnnModel {
    std::vector<Buffer<float>> pvdWeightBuffer;  // what the layers' parameters point to
    std::vector<McnnPondEntry> pstPond;
};

// Checks every layer's output and gives every tensor a buffer. Tensors that are not needed at the same time
// share one. Throws BadBlob.
void mcCreateFeaturMapPond(McnnNet& net);
