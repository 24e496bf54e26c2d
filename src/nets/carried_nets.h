// The networks that the library carries, layer by layer. Their weights lie in weights/, as 16-bit floats in layer
// order; tools/training/ makes them.
#pragma once

#include "nets/net_writer.h"

// "data" 160 x 160 x 3 and "premask" 160 x 160 (which has no say) to "3out". Always on the CPU.
NetBlobs videoPersonNet();
// "input_1" 320 x 320 x 3 to "conv2d_1/BiasAdd".
NetBlobs photoPersonNet(NetForm form);
// "data" 256 x 256 x 3 to "layer50-conv" 8 x 8 and "layer62-conv" 16 x 16.
NetBlobs subjectNet(NetForm form);
