// Concat: joins tensors along one axis.
#pragma once

#include "nn/layer.h"

struct ConcatRecord : McnnLayerUnit {
    int32_t iAxis;  // an AxisCode

    void read(DescriptionReader& words) override {
        pstInpTens = words.tensors(1);
        pstOutTens = {words.tensor()};
        iAxis = words.integer();
    }
};
