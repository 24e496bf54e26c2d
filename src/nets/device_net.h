// A network on the GPU where there is one, else on the CPU.
#pragma once

#include <cstdint>
#include <vector>

#include "nets/net_writer.h"
#include "nn/nn.h"

struct DeviceNet {
    PST_MCNNNETCL cpu = nullptr;

    explicit operator bool() const { return cpu != nullptr; }
};

using DeviceNetInput = SuperNetInput<32>;
using NetLayers = NetBlobs (*)(NetForm);

// Without a network when it can't be built.
DeviceNet createDeviceNet(NetLayers layers, const std::vector<DeviceNetInput>& inputs);
// On the CPU in any case.
DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs);
void destroyDeviceNet(DeviceNet* net);

// Runs the network; threads are the CPU's. Statuses are the back end's.
uint32_t forwardDeviceNet(const DeviceNet& net, const McnnClRunRecord& run, int32_t threads);
