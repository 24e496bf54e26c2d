#include "nets/device_net.h"

#include <algorithm>

#include "nn/nn_cl.h"

DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs) {
    DeviceNet built;
    mcCreateNet(blobs.description.data(), blobs.weights.data(), int32_t(blobs.description.size()),
                int32_t(inputs.size()), inputs.data(), &built.cpu, uint32_t(blobs.weights.size() * sizeof(float)));
    return built;
}

McnnClNet** createGpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs) {
    SuperNetCLInf net = {};
    net.iSize = sizeof net;
    net.iInpImgNum = int32_t(inputs.size());
    net.iProtoLen = int32_t(blobs.description.size());
    net.iWeightSize = uint32_t(blobs.weights.size() * sizeof(float));
    net.pfProto = blobs.description.data();
    net.pfWeight = blobs.weights.data();
    std::copy(inputs.begin(), inputs.end(), net.astInpImg);
    return mcCreateNets_cl(1, &net);
}

void destroyDeviceNet(DeviceNet* net) {
    mcDestroyNet(&net->cpu);
    *net = {};
}

uint32_t forwardDeviceNet(DeviceNet* net, const McnnRunRecord& run, int32_t threads) {
    if (net->gpu && forwardGpuNet(*net->gpu, run)) return MCNN_OK;
    if (!net->cpu && net->gpu) net->cpu = createCpuNet(net->gpu->layers(NetForm::Cpu), net->gpu->inputs).cpu;
    McnnRunRecord onCpu = run;
    onCpu.iThreadNum = threads;
    return mcForwardNets(&net->cpu, 1, &onCpu);
}
