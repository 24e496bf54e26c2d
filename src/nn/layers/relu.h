// The ReLU family: plain, with a slope below zero, and clipped at 6.
#pragma once

#include "nn/layer.h"

enum ReluType { kPlain = 0, kSlope = 1, kSlopeToo = 2 };  // others: clipped at 6

struct ReluRecord : McnnLayerUnit {
    int32_t enReluType;
    int32_t iSlopeNum;  // 1, or one for each channel (of a vector: each value)
    const float* pfSlopeBuf;

    void read(DescriptionReader& words) override {
        enReluType = words.integer();
        iSlopeNum = words.integer();
        readInOutInPlace(words);
    }

    void checkOutput() override { checkSameSize("Relu Feature-Map Size Err!\n"); }

    void readWeights(WeightReader& weights) override {
        if (iSlopeNum != 1 && iSlopeNum != input().iImgChnl && iSlopeNum != input().iImgWth)
            refuse(MCNN_BAD_WEIGHTS, "iSlopeLen: %d, iInpChnl: %d \n", iSlopeNum, input().iImgChnl);
        pfSlopeBuf = weights.floats(iSlopeNum);
    }
};
