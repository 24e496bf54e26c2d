// Dropout as it remains after training: multiplies every value by one factor.
#pragma once

#include "nn/layer.h"

struct DropOutRecord : McnnLayerUnit {
    float fScale;

    void read(DescriptionReader& words) override {
        fScale = words.real();
        readInOut(words);
    }
    void checkOutput() override { checkSameSize("DropOut Feature-Map Size Err!\n"); }
};
