// Fully connected: every output is a weighted sum of all input values.
#pragma once

#include "nn/layer.h"

struct FullyConnectedRecord : McnnLayerUnit {
    int32_t iBiasTerm;
    McnnMatrix weights;  // a row for each output
    McnnVector bias;

    void read(DescriptionReader& words) override {
        iBiasTerm = words.integer();
        readInOut(words);
    }
};
