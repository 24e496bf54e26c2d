// Batch norm as it remains after training: A + B * x, for each channel of a map or each value of a vector.
#pragma once

#include "nn/layer.h"

struct BatchNormRecord : McnnLayerUnit {
    McnnVector stAParam;
    McnnVector stBParam;

    void read(DescriptionReader& words) override {
        readInOutInPlace(words);
        const int32_t in = input().iImgChnl, out = output().iImgChnl;
        if (in != out) refuse(MCNN_BAD_DESCRIPTION, "iInpImgC: %d  iOutImgC: %d \n", in, out);
    }

    void checkOutput() override { checkSameSize("BN Feature-Map Size Err!\n"); }

    void readWeights(WeightReader& weights) override {
        const int32_t length = input().iImgDims == 1 ? input().iImgWth : input().iImgChnl;
        stBParam = weights.vector(length, [=](int n) { mcnnLog("iABLen: %d, iBParamSize: %d \n", length, n); });
        stAParam = weights.vector(length, [=](int n) { mcnnLog("iABLen: %d, iAParamSize: %d \n", length, n); });
    }
};
