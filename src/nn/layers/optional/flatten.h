// Flatten: the values of all planes, one after the other without gaps.
#pragma once

#include "nn/layer.h"

struct FlattenRecord : McnnLayerUnit {
    int32_t iAxis, iEndAxis;  // the first and the last axis that become one

    void read(DescriptionReader& words) override {
        iAxis = words.integer();
        iEndAxis = words.integer();
        readInOut(words);
    }

    void checkOutput() override {
        const int64_t values = int64_t(input().iImgChnl) * input().planeSize();
        if (int64_t(output().iImgChnl) * output().planeSize() != values)
            refuse(MCNN_BAD_DESCRIPTION, "Flatten Feature-Map Size Err!\n");
    }
};
