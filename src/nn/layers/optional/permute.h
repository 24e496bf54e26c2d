// Permute: reorders the axes of a map.
#pragma once

#include "nn/layer.h"

// For each order, the input's axes (channels, height, width) that the output takes.
constexpr int kPermuteOrders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};

struct PermuteRecord : McnnLayerUnit {
    int32_t enPermuteOrder;

    void read(DescriptionReader& words) override {
        enPermuteOrder = words.integer();
        readInOut(words);
    }

    void checkOutput() override {
        if (enPermuteOrder < 0 || enPermuteOrder > 5) return;  // every run will refuse it
        const int* axes = kPermuteOrders[enPermuteOrder];
        const int32_t sizes[3] = {input().iImgChnl, input().iImgHgt, input().iImgWth};
        const McnnTensorSlot& out = output();
        const bool fits =
            out.iImgChnl == sizes[axes[0]] && out.iImgHgt == sizes[axes[1]] && out.iImgWth == sizes[axes[2]];
        if (!fits) refuse(MCNN_BAD_DESCRIPTION, "Permute Feature-Map Size Err!\n");
    }
};
