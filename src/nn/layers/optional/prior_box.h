// Prior boxes: for each place of a map a fixed set of boxes, in parts of the image's size, and after all
// of them the variances that detection output decodes with.
#pragma once

#include "nn/layer.h"

struct PriorBoxRecord : McnnLayerUnit {
    int32_t minSizes, maxSizes, aspectRatios;  // how many
    int32_t iFlip, iClip, iImgHeight, iImgWidth;
    float afVariance[4], fStepHgt, fStepWth, fOffset;
    McnnVector stMinSizesVec, stMaxSizesVec, stAspectRatiosVec;

    void read(DescriptionReader& words) override;
    void checkOutput() override;
    void readWeights(WeightReader& weights) override;

    // With what follows from the inputs filled in.
    struct Sizes {
        float width, height, stepWth, stepHgt;
    };
    Sizes sizes() const;
};

// Writes a tensor in main memory.
void mcPriorBoxLayerForward(const PriorBoxRecord& record, const McnnTensorSlot& output);
