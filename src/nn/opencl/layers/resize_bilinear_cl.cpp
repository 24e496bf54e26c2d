// Bilinear resize on the GPU.
#include "nn/layers/resize_bilinear.h"

#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kResize = {"mcResizeBilinear", "resize", 4, 1, 1, {8, 8, 8}};

struct ResizeBilinearCl final : ResizeBilinearRecord {
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot &in = input(), &out = output();
        const int32_t a = int32_t(iAlignCorners);
        if (iAlignCorners > 1 || out.iImgWth <= a || out.iImgHgt <= a || in.iImgChnl != out.iImgChnl)
            refuse(0x1100264, "Output Image Size Err: %d %d \n", out.iImgHgt, out.iImgWth);
        addLaunch(net, kResize, out,
                  {in, out, in.iImgWth, in.iImgHgt, float(in.iImgWth - a) / float(out.iImgWth - a),
                   float(in.iImgHgt - a) / float(out.iImgHgt - a)});
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newResizeBilinear_cl() { return std::make_unique<ResizeBilinearCl>(); }
