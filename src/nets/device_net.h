// A carried network, on the GPU where that is faster, else on the CPU.
#pragma once

#include <cstdint>
#include <vector>

#include "nets/gpu_trial.h"

struct DeviceNet {
    McnnNet* cpu = nullptr;
    GpuNet* gpu = nullptr;  // may take it; then the CPU's is built when a run first needs it
};

// For the CPU in any case. Its cpu is null on failure.
DeviceNet createCpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs);
// For the GPU, or null. mcDestroyNets_cl(1, net) releases it.
McnnClNet** createGpuNet(const NetBlobs& blobs, const std::vector<DeviceNetInput>& inputs);
void destroyDeviceNet(DeviceNet* net);

// Runs the network; threads are the CPU's, results lie without gaps. Statuses are the CPU back end's.
uint32_t forwardDeviceNet(DeviceNet* net, const McnnRunRecord& run, int32_t threads);
