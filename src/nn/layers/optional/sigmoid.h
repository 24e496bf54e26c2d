// Sigmoid: 1 / (1 + exp(-x)).
#pragma once

#include "nn/layer.h"

// Takes an in-place pair of tensors, without parameters, and demands equal sizes.
struct SigmoidRecord : McnnLayerUnit {
    void read(DescriptionReader& words) override { readInOutInPlace(words); }
    void checkOutput() override { checkSameSize("Sigmoid Feature-Map Size Err!\n"); }
};
