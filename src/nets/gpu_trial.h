// A carried network on the phone's GPU. Loading the driver and compiling the kernels takes a second or more, the
// processor runs a whole network in some milliseconds. So whoever goes on taking photographs has the network built for
// the GPU in the background, once in a process. If it then finds what the processor finds, in less time, it stays
// there for all handles; until then, and while somebody else uses the GPU, the processor runs it.
#pragma once

#include <time.h>

#include <atomic>
#include <vector>

#include "nets/net_writer.h"
#include "nn/nn.h"

struct McnnClNet;

using NetLayers = NetBlobs (*)(NetForm);
using DeviceNetInput = SuperNetInpImgInf;

enum class GpuTrial { None, Running, Passed, Failed };

// Never destroyed.
struct GpuNet {
    const NetLayers layers;
    const std::vector<DeviceNetInput> inputs;  // whose means and factors are never freed

    std::atomic<GpuTrial> trial{GpuTrial::None};
    std::atomic<int> runs{0};       // before the trial
    McnnClNet** network = nullptr;  // once the trial has passed
};

// What the trial reads the time from.
extern int (*gpuTrialClock)(clockid_t, timespec*);

// Runs the network; false when the processor has to.
bool forwardGpuNet(GpuNet& net, const McnnRunRecord& run);
