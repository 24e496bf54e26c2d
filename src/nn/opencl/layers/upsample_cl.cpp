// Upsample on the GPU.
#include "nn/layers/upsample.h"

#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kUpSample = {"mcUpSample", "resize", 4, 1, 1, {8, 8, 8}};

struct UpSampleCl final : UpSampleRecord {
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot &in = input(), &out = output();
        const int32_t channels = in.iImgChnl;
        if (iUpSampleFactor < 1 || int64_t(in.iImgWth) * iUpSampleFactor != out.iImgWth ||
            int64_t(in.iImgHgt) * iUpSampleFactor != out.iImgHgt || channels != out.iImgChnl ||
            (scale.iVectLenth != 1 && scale.iVectLenth != channels))
            refuse(0x1100312, "An upsampling by %d with %d scales\n", iUpSampleFactor, scale.iVectLenth);
        std::vector<float> scales(size_t(channels), scale.pfVectData[0]);
        if (scale.iVectLenth == channels) scales.assign(scale.pfVectData, scale.pfVectData + channels);
        addLaunch(net, kUpSample, out,
                  {in, out, iUpSampleFactor, mcCreateBufferWithData_cl(net, scales.data(), scales.size())});
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newUpSample_cl() { return std::make_unique<UpSampleCl>(); }
