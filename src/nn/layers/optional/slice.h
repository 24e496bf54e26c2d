// Slice: cuts a tensor along one axis into pieces, one for each output.
#pragma once

#include "nn/layer.h"

struct SliceRecord : McnnLayerUnit {
    int32_t iAxis;  // an AxisCode

    void read(DescriptionReader& words) override {
        pstInpTens = {words.tensor()};
        pstOutTens = words.tensors(1);
        iAxis = words.integer();
    }
};
