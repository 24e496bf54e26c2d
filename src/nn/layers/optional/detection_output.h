// Detection output: decodes the offsets that a network found against its prior boxes and keeps the best
// boxes of every class as rows of class, score, xmin, ymin, xmax, ymax.
#pragma once

#include "nn/layer.h"

struct DetectionOutputRecord : McnnLayerUnit {
    int32_t iNumClasses, iBackgroundLabelId, iNmsTopK, iKeepTopK;
    float fNmsThreshold, fConfidenceThreshold;

    void read(DescriptionReader& words) override;
    void checkOutput() override;
};

// Reads and writes tensors in main memory. Classes below firstClass are left out; rows without a box are cleared.
uint32_t mcDetectionOutputLayerForward(const float* confidences, const float* offsets, const McnnTensorSlot& priors,
                                       const DetectionOutputRecord& record, int32_t firstClass,
                                       const McnnTensorSlot& output);
