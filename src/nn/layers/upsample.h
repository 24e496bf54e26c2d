// Upsample: repeats every value in a square of the factor's size, times the channel's scale.
#pragma once

#include "nn/layer.h"

struct UpSampleRecord : McnnLayerUnit {
    int32_t iUpSampleFactor;
    int32_t iScaleLth;  // 1, or the number of channels
    McnnVector scale;

    void read(DescriptionReader& words) override {
        iUpSampleFactor = words.integer();
        iScaleLth = words.integer();
        readInOut(words);
    }

    void readWeights(WeightReader& weights) override {
        scale = weights.vector(iScaleLth, [&](int n) {
            mcnnLog("Error: The parameter length of upsample is not match between bin(%d) and proto(%d).\n", n,
                    iScaleLth);
        });
    }
};
