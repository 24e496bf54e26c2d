// Shuffle channel: deals the channels out over their groups. Channel j of group i becomes i of group j.
#pragma once

#include "nn/layer.h"

struct ShuffleChannelRecord : McnnLayerUnit {
    int32_t iGroupNum;

    void read(DescriptionReader& words) override {
        iGroupNum = words.integer();
        readInOut(words);
    }
    void checkOutput() override { checkSameSize("ShuffleChannel Feature-Map Size Err!\n"); }
};
