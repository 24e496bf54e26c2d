#include "nets/device_net.h"

#include <algorithm>
#include <cmath>

#include "nn/opencl/net_cl.h"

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

McnnClNet** createGpuNet(NetLayers layers, const std::vector<DeviceNetInput>& inputs) {
    const NetBlobs blobs = layers(NetForm::Gpu);
    SuperNetCLInf net = describe<SuperNetCLInf>(blobs, inputs.size());
    std::copy(inputs.begin(), inputs.end(), net.astInpImg);
    return mcCreateNets_cl(1, &net);
}

size_t valuesOf(const McnnClNetImage& image) { return size_t(image.iImgChnl) * image.iImgHgt * image.iImgWth; }

// Whether the GPU finds what the processor found: the images of `run` lie in `inputs`, its results in `expected`.
bool agreesOnGpu(McnnClNet** net, McnnClRunRecord run, std::vector<std::vector<char>>& inputs,
                 const std::vector<std::vector<float>>& expected) {
    std::vector<std::vector<float>> found;
    for (size_t i = 0; i < inputs.size(); ++i) run.inputs[i].pvImgData = inputs[i].data();
    for (size_t i = 0; i < expected.size(); ++i) {
        found.emplace_back(expected[i].size(), NAN);
        run.outputs[i].pvImgData = found[i].data();
    }
    if (mcForwardNets_cl(net, 1, &run) != MCNN_OK) return false;
    for (size_t i = 0; i < expected.size(); ++i) {
        float largest = 0;
        for (const float value : expected[i]) largest = std::max(largest, std::fabs(value));
        for (size_t k = 0; k < expected[i].size(); ++k)
            if (!(std::fabs(found[i][k] - expected[i][k]) <= 1e-3f * largest)) return false;
    }
    return true;
}

// Repeats a run of the processor on the GPU, in the background.
void tryOnGpu(const DeviceNet& net, const McnnClRunRecord& run) try {
    std::vector<std::vector<char>> inputs;
    std::vector<std::vector<float>> results;
    for (int i = 0; i < run.iInpImgNum; ++i) {
        const char* data = static_cast<const char*>(run.inputs[i].pvImgData);
        inputs.emplace_back(data, data + valuesOf(run.inputs[i]) * (run.inputs[i].enDataType == MCNN_FLOAT ? 4 : 1));
    }
    for (int i = 0; i < run.iOutImgNum; ++i) {
        const float* data = static_cast<const float*>(run.outputs[i].pvImgData);
        results.emplace_back(data, data + valuesOf(run.outputs[i]));
    }
    startGpuTrial(net.layers, [=, layers = net.layers, netInputs = net.inputs]() mutable {
        McnnClNet** gpu = createGpuNet(layers, netInputs);
        const bool agrees = gpu && agreesOnGpu(gpu, run, inputs, results);
        mcDestroyNets_cl(1, gpu);
        return agrees;
    });
} catch (const std::exception&) {  // no thread or no memory for it: another time
}

}  // namespace

DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs) {
    SuperNetInf net = describe<SuperNetInf>(blobs, inputs.size());
    std::transform(inputs.begin(), inputs.end(), net.astInpImg, cpuInput);
    DeviceNet built;
    built.cpu = mcCreateNets(1, &net);
    return built;
}

DeviceNet createDeviceNet(NetLayers layers, const std::vector<DeviceNetInput>& inputs) {
    if (!mcHasGpu_cl()) return createCpuNet(layers(NetForm::Cpu), inputs);
    DeviceNet built;
    if (gpuTrialOf(layers) == GpuTrial::Passed) {
        const NoCompiling alreadyDone;
        built.gpu = createGpuNet(layers, inputs);
        if (!built.gpu) failGpuTrial(layers);
    }
    if (!built.gpu) built = createCpuNet(layers(NetForm::Cpu), inputs);
    built.layers = layers;
    built.inputs = inputs;
    return built;
}

void destroyDeviceNet(DeviceNet* net) {
    if (net->gpu) mcDestroyNets_cl(1, net->gpu);
    if (net->cpu) mcDestroyNets(1, net->cpu);
    *net = {};
}

uint32_t forwardDeviceNet(DeviceNet* net, const McnnClRunRecord& run, int32_t threads) {
    if (net->gpu) {
        McnnClRunRecord gpu = run;
        if (mcForwardNets_cl(net->gpu, 1, &gpu) == MCNN_OK) return MCNN_OK;
        failGpuTrial(net->layers);
        mcDestroyNets_cl(1, net->gpu);
        net->gpu = nullptr;
    }
    if (!net->cpu && net->layers) net->cpu = createCpuNet(net->layers(NetForm::Cpu), net->inputs).cpu;
    McnnRunRecord cpu = {};
    cpu.iInpImgNum = run.iInpImgNum;
    cpu.iOutImgNum = run.iOutImgNum;
    std::transform(std::begin(run.inputs), std::end(run.inputs), cpu.inputs, cpuImage);
    std::transform(std::begin(run.outputs), std::end(run.outputs), cpu.outputs, cpuImage);
    cpu.iThreadNum = threads;
    const uint32_t status = mcForwardNets(net->cpu, 1, &cpu);
    if (status == MCNN_OK && net->layers && gpuTrialOf(net->layers) == GpuTrial::None) tryOnGpu(*net, run);
    return status;
}
