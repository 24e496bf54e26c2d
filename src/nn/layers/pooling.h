// Pooling: the largest or the mean value of each window, or of a whole plane.
#pragma once

#include "nn/layer.h"
#include "nn/padding.h"

enum PoolMethod { kMaximum = 0, kAverage = 1 };

struct PoolingRecord : McnnLayerUnit {
    int32_t iStrideWth, iStrideHgt, iKernelWth, iKernelHgt, iGlobalPooling;
    McnnPadParam stPoolPad;
    int32_t enPoolMethod;

    void read(DescriptionReader& words) override {
        for (int32_t* field : {&iStrideWth, &iStrideHgt, &iKernelWth, &iKernelHgt, &iGlobalPooling, &stPoolPad.iPadTop,
                               &stPoolPad.iPadBottom, &stPoolPad.iPadLeft, &stPoolPad.iPadRight})
            *field = words.integer();
        stPoolPad.enPadType = words.code();
        stPoolPad.enPadTerm = words.integer();
        enPoolMethod = words.integer();
        readInOut(words);
    }
};
