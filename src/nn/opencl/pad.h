// Borders around maps, for layers whose kernels add none of their own.
#pragma once

#include "nn/opencl/cl_net.h"
#include "nn/padding.h"

// Adds the launch that copies a map into a larger one with a border around it. Throws BadBlob.
void mcAddPad_cl(McnnClNet& net, const McnnPadParam& pad, const McnnTensorSlot& in, const McnnTensorSlot& out);
// And the one that cuts the border off again.
void mcCutPad_cl(McnnClNet& net, const McnnPadParam& pad, const McnnTensorSlot& in, const McnnTensorSlot& out);
