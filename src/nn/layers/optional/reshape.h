// Reshape: the same values in the same order under another shape.
#pragma once

#include "nn/layer.h"

struct ReshapeRecord : McnnLayerUnit {
    void read(DescriptionReader& words) override { readInOut(words); }
};
