// Input image: the processor turns the caller's image into planes, which then go to the GPU.
#include "nn/layers/input_image.h"

#include "nn/opencl/cl_net.h"
#include "nn/padding.h"

namespace {

constexpr uint32_t kNoSuchStep = 0x1101144;  // neither subtracts a mean nor scales, and isn't plain

struct InputImageCl final : InputImageRecord {
    InputImageCl() { takesPackedFloats = true; }
    void addSteps(McnnClNet& net) override {
        planes_ = output();
        staging_ = Scratch<float>(planes_.capacity());
        if (!staging_) throw BadBlob{MCNN_NO_MEMORY};
        planes_.pfImgData = staging_.data();
        addHostStep(net, [this, &net] {
            const uint32_t status = fill(planes_, 1);
            if (status != MCNN_OK) return status;
            if ((iIsSubMean || iIsNorm) && iIsSubMean != 1 && iIsNorm != 1) return kNoSuchStep;
            return mcWriteInpImg_cl(net, planes_.pfImgData, planes_.iImgWth, planes_.iImgPitch, output());
        });
    }

private:
    McnnTensorSlot planes_;
    Scratch<float> staging_;
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newInputImage_cl() { return std::make_unique<InputImageCl>(); }
