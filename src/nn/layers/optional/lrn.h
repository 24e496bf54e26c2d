// Local response normalisation: divides each value by a power of the sum of squares around it, in the
// neighbouring channels or in a square window of its own.
#pragma once

#include "nn/layer.h"

enum LrnRegion { kAcrossChannels = 0, kWithinChannel = 1 };  // others: no normalisation

struct LrnRecord : McnnLayerUnit {
    int32_t iLocalSize;  // channels, or the side of the window
    float fLrnAlpha, fLrnBeta;
    int32_t enLrnRegion;

    void read(DescriptionReader& words) override {
        iLocalSize = words.integer();
        fLrnAlpha = words.real();
        fLrnBeta = words.real();
        enLrnRegion = words.integer();
        readInOut(words);
    }
    void checkOutput() override { checkSameSize("Lrn Feature-Map Size Err!\n"); }
};
