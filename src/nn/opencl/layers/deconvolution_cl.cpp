// Deconvolution on the GPU.
#include "nn/layers/deconvolution.h"

#include "nn/opencl/cl_net.h"

namespace {

constexpr uint32_t kRefused = 0x1100214;
constexpr ClKernel kDeconvolve = {"deconvolve", "deconvolution", 4, 1, 1, {4, 8, 8}};

struct DeconvolutionCl final : DeconvolutionRecord {
    void addSteps(McnnClNet& net) override;
};

// [output channel][input channel of its group][tap], from the layout that the framework stores.
std::vector<float> reorderKernel(const DeconvolutionRecord& layer) {
    const int32_t groups = layer.iGroupNum, taps = layer.iKnlSize_h * layer.iKnlSize_w;
    const int32_t inputs = layer.input().iImgChnl / groups, outputs = layer.output().iImgChnl / groups;
    std::vector<float> weights;
    for (int32_t g = 0; g < groups; ++g)
        for (int32_t m = 0; m < outputs; ++m)
            for (int32_t c = 0; c < inputs; ++c) {
                const int32_t block = layer.enFramework == MCNN_TENSORFLOW ? m * inputs + c : c * outputs + m;
                const float* from = layer.kernel.pfMatData + (size_t(g) * inputs * outputs + block) * taps;
                weights.insert(weights.end(), from, from + taps);
            }
    return weights;
}

void mcDeconvolution_cl(McnnClNet& net, const DeconvolutionRecord& layer) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    const int32_t groups = layer.iGroupNum, outputs = out.iImgChnl;
    const McnnPadParam& pad = layer.stPad;
    if (!layer.kernel.pfMatData || groups < 1 || in.iImgChnl % groups || outputs % groups || layer.stride_h < 1 ||
        layer.stride_w < 1 || layer.iDilation_h != 1 || layer.iDilation_w != 1 || layer.hasNegativePad() ||
        (pad.enPadTerm != 1 && pad.any()) || out.iImgHgt != layer.fullHgt() - pad.iPadTop - pad.iPadBottom ||
        out.iImgWth != layer.fullWth() - pad.iPadLeft - pad.iPadRight)
        refuse(kRefused, "A deconvolution %d x %d of %d to %d channels in %d groups\n", layer.iKnlSize_h,
               layer.iKnlSize_w, in.iImgChnl, outputs, groups);

    const std::vector<float> weights = reorderKernel(layer);
    addLaunch(net, kDeconvolve, out,
              {in, out, mcCreateBufferWithData_cl(net, weights.data(), weights.size()),
               mcCreateBufferWithData_cl(net, layer.bias.pfVectData, size_t(outputs)), in.iImgWth, in.iImgHgt,
               in.iImgChnl / groups, outputs / groups, layer.iKnlSize_h, layer.iKnlSize_w, layer.stride_h,
               layer.stride_w, pad.iPadTop, pad.iPadLeft});
}

void DeconvolutionCl::addSteps(McnnClNet& net) { mcDeconvolution_cl(net, *this); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newDeconvolution_cl() { return std::make_unique<DeconvolutionCl>(); }
