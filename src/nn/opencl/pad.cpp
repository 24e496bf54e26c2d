// Borders around maps, for layers whose kernels add none of their own.
#include "nn/opencl/pad.h"

static constexpr ClKernel kConstPad = {"mcAddConstPad", "pad", 4, 1, 1, {8, 8, 8}};
static constexpr ClKernel kEdgePad = {"mcAddEdgePad", "pad", 4, 1, 1, {8, 8, 8}};
static constexpr ClKernel kReflectPad = {"mcAddReflectPad", "pad", 4, 1, 1, {8, 8, 8}};
static constexpr ClKernel kCutPad = {"mcCutPad", "pad", 4, 1, 1, {8, 8, 8}};

void mcAddPad_cl(McnnClNet& net, const McnnPadParam& pad, const McnnTensorSlot& in, const McnnTensorSlot& out) {
    const int32_t left = pad.iPadLeft, top = pad.iPadTop, width = in.iImgWth, height = in.iImgHgt;
    switch (pad.enPadType) {
        case 0: return addLaunch(net, kConstPad, out, {in, out, pad.fPadValue, left, top, width, height});
        case 2: return addLaunch(net, kReflectPad, out, {in, out, left, top, width, height});
        case 3: refuse(0x1100124, "No border of type 3\n");
        default: return addLaunch(net, kEdgePad, out, {in, out, left, top, width, height});
    }
}

void mcCutPad_cl(McnnClNet& net, const McnnPadParam& pad, const McnnTensorSlot& in, const McnnTensorSlot& out) {
    addLaunch(net, kCutPad, out, {in, out, pad.iPadLeft, pad.iPadTop});
}
