#include "nets/device_net.h"

#include <algorithm>

#include "nn/nn_cl.h"

namespace {

McnnNetImage cpuImage(const McnnClNetImage& image) {
    McnnNetImage out = {};
    std::copy_n(image.szImgName, sizeof out.szImgName, out.szImgName);
    out.enDataType = image.enDataType;
    out.iImgChnl = image.iImgChnl;
    out.iImgHgt = image.iImgHgt;
    out.iImgWth = image.iImgWth;
    out.iImgPitch = image.iImgPitch;
    out.iImgSize = image.iImgSize;
    out.pvImgData = image.pvImgData;
    return out;
}

SuperNetInpImgInf cpuInput(const DeviceNetInput& input) {
    SuperNetInpImgInf out = {};
    std::copy_n(input.szImgName, sizeof out.szImgName, out.szImgName);
    out.iIsSubMean = input.iIsSubMean;
    out.iIsNorm = input.iIsNorm;
    out.enMeanNormShape = input.enMeanNormShape;
    out.enPixelFormat = input.enPixelFormat;
    out.pfMean = input.pfMean;
    out.pfNorm = input.pfNorm;
    return out;
}

// Fills either back end's descriptor, but for the inputs.
template <class Descriptor>
Descriptor describe(const NetBlobs& blobs, size_t inputs) {
    Descriptor net = {};
    net.iSize = sizeof net;
    net.iInpImgNum = int32_t(inputs);
    net.iProtoLen = int32_t(blobs.description.size());
    net.iWeightSize = uint32_t(blobs.weights.size() * sizeof(float));
    net.pfProto = blobs.description.data();
    net.pfWeight = blobs.weights.data();
    return net;
}

}  // namespace

DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs) {
    SuperNetInf net = describe<SuperNetInf>(blobs, inputs.size());
    std::transform(inputs.begin(), inputs.end(), net.astInpImg, cpuInput);
    DeviceNet built;
    built.cpu = mcCreateNets(1, &net);
    return built;
}

McnnClNet** createGpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs) {
    SuperNetCLInf net = describe<SuperNetCLInf>(blobs, inputs.size());
    std::copy(inputs.begin(), inputs.end(), net.astInpImg);
    return mcCreateNets_cl(1, &net);
}

void destroyDeviceNet(DeviceNet* net) {
    if (net->cpu) mcDestroyNets(1, net->cpu);
    *net = {};
}

uint32_t forwardDeviceNet(DeviceNet* net, const McnnClRunRecord& run, int32_t threads) {
    if (net->gpu && forwardGpuNet(*net->gpu, run)) return MCNN_OK;
    if (!net->cpu && net->gpu) net->cpu = createCpuNet(net->gpu->layers(NetForm::Cpu), net->gpu->inputs).cpu;
    McnnRunRecord cpu = {};
    cpu.iInpImgNum = run.iInpImgNum;
    cpu.iOutImgNum = run.iOutImgNum;
    std::transform(std::begin(run.inputs), std::end(run.inputs), cpu.inputs, cpuImage);
    std::transform(std::begin(run.outputs), std::end(run.outputs), cpu.outputs, cpuImage);
    cpu.iThreadNum = threads;
    return mcForwardNets(net->cpu, 1, &cpu);
}
