// Bilinear resize to the size of the output, with the corners of both maps on each other or with plain
// scaling from the top left.
#pragma once

#include "nn/layer.h"

struct ResizeBilinearRecord : McnnLayerUnit {
    uint32_t iAlignCorners;

    void read(DescriptionReader& words) override {
        iAlignCorners = words.code();
        readInOut(words);
    }
};
