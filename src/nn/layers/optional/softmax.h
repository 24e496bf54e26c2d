// Softmax: turns the values along one axis into shares of 1, exp(x - max) / sum.
#pragma once

#include "nn/layer.h"

struct SoftmaxRecord : McnnLayerUnit {
    int32_t enSoftmaxAxis;  // rank * 256 + axis; which axis of a map has which number depends on the back end

    void read(DescriptionReader& words) override {
        readInOutInPlace(words);
        enSoftmaxAxis = words.integer();
    }
    void checkOutput() override { checkSameSize("SOFT Feature-Map Size Err!\n"); }
};
