// Scale: multiplies every channel by a factor of its own and may add a bias; a vector has them for each
// value.
#pragma once

#include "nn/layer.h"

struct ScaleRecord : McnnLayerUnit {
    int32_t iBiasTerm;
    McnnVector pstScaleData;
    McnnVector pstBiasData;

    void read(DescriptionReader& words) override {
        iBiasTerm = words.integer();
        readInOutInPlace(words);
    }

    void checkOutput() override { checkSameSize("Scale Feature-Map Size Err!\n"); }

    void readWeights(WeightReader& weights) override {
        const int32_t length = input().iImgDims == 1 ? input().iImgWth : input().iImgChnl;
        pstScaleData =
            weights.vector(length, [=](int n) { mcnnLog("iScaleParam: %d, iInpImgChnl: %d \n", n, length); });
        if (iBiasTerm != 1) return;
        pstBiasData = weights.vector(length, [=](int n) { mcnnLog("iOutImgChnl: %d, iBiasParam: %d \n", length, n); });
    }
};
