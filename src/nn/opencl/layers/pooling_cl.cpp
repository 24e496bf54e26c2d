// Pooling on the GPU.
#include "nn/layers/pooling.h"

#include "nn/opencl/cl_net.h"

namespace {

constexpr uint32_t kRefused = 0x1100024;
constexpr ClKernel kPooling = {"mcPooling", "pooling", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kGlobalPooling = {"mcGlobalPooling", "pooling", 4, 1, 1, {8, 1, 1}};

struct PoolingCl final : PoolingRecord {
    void checkOutput() override;
    void addSteps(McnnClNet& net) override;

    McnnPadParam pads() const { return stPoolPad.enPadTerm == 1 ? stPoolPad : McnnPadParam(); }
};

// The last window may reach beyond the map, also when it is the only one: a part of a step counts as one, whatever the
// framework.
bool fits(int64_t size, int32_t window, int32_t stride, int32_t windows) {
    return size > int64_t(window) - stride && (size - window + stride - 1) / stride + 1 == windows;
}

void PoolingCl::checkOutput() {
    const McnnTensorSlot &in = input(), &out = output();
    const McnnPadParam pad = pads();
    const int32_t outputs = out.iImgDims == 1 && iGlobalPooling == 1 ? out.iImgWth : out.iImgChnl;
    const bool windowsFit =
        iGlobalPooling == 1 ||
        (iKernelHgt > 0 && iKernelWth > 0 && iStrideHgt > 0 && iStrideWth > 0 &&
         fits(int64_t(in.iImgHgt) + pad.iPadTop + pad.iPadBottom, iKernelHgt, iStrideHgt, out.iImgHgt) &&
         fits(int64_t(in.iImgWth) + pad.iPadLeft + pad.iPadRight, iKernelWth, iStrideWth, out.iImgWth));
    if (in.iImgChnl != outputs || !windowsFit || (enPoolMethod != kMaximum && enPoolMethod != kAverage) ||
        pad.enPadType == 3)
        refuse(kRefused, "POOL Feature-Map Size Err!\n");
}

void PoolingCl::addSteps(McnnClNet& net) {
    const McnnTensorSlot &in = input(), &out = output();
    const int32_t isMean = enPoolMethod == kAverage;
    if (iGlobalPooling == 1) {
        addLaunch(net, kGlobalPooling, scratchMap(1, 1, in.iImgChnl),
                  {in, out, in.iImgWth, in.iImgHgt, isMean, int32_t(out.iImgDims == 1)});
        return;
    }
    const McnnPadParam pad = pads();
    const int32_t border = pad.enPadTerm == 1 ? int32_t(pad.enPadType) : 1;
    addLaunch(net, kPooling, out,
              {in, out, in.iImgWth, in.iImgHgt, iKernelWth, iKernelHgt, iStrideWth, iStrideHgt, pad.iPadLeft,
               pad.iPadTop, border, isMean});
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newPooling_cl() { return std::make_unique<PoolingCl>(); }
