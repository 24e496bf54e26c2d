// factor * x + term, within two bounds: what several layers come down to.
#pragma once

#include <limits>

#include "nn/opencl/cl_net.h"

// One factor and one term for each channel, of a vector for each value; null: 1 and 0. Throws BadBlob.
void addLine(McnnClNet& net, const McnnTensorSlot& in, const McnnTensorSlot& out, const float* factors,
             const float* terms, float least = std::numeric_limits<float>::lowest(),
             float most = std::numeric_limits<float>::max());
