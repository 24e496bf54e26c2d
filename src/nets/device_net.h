// A carried network on the GPU where there is one, else on the CPU.
#pragma once

#include <cstdint>
#include <vector>

#include "nets/gpu_trial.h"
#include "nn/nn.h"

struct McnnClNet;

using DeviceNetInput = SuperNetInput<32>;

struct DeviceNet {
    McnnClNet** gpu = nullptr;  // one of the two, or none when the network couldn't be built
    PST_MCNNNETCL cpu = nullptr;

    // What it is made of, when it may run on either.
    NetLayers layers = nullptr;
    std::vector<DeviceNetInput> inputs;

    explicit operator bool() const { return gpu || cpu; }
};

// On the GPU once it has passed its trial. Means and factors of the inputs are never freed.
DeviceNet createDeviceNet(NetLayers layers, const std::vector<DeviceNetInput>& inputs);
// On the CPU in any case.
DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs);
void destroyDeviceNet(DeviceNet* net);

// Runs the network; threads are the CPU's, results lie without gaps. A network that its GPU fails moves to the CPU and
// runs there. Statuses are the CPU back end's.
uint32_t forwardDeviceNet(DeviceNet* net, const McnnClRunRecord& run, int32_t threads);
