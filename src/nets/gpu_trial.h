// Which networks the phone's GPU takes. Compiling their kernels costs it a second or more, once in a process; the
// processor runs a whole network in some milliseconds. So a network is tried on the GPU in the background, and until
// that has gone well everybody uses the processor.
#pragma once

#include <functional>

#include "nets/net_writer.h"

using NetLayers = NetBlobs (*)(NetForm);

enum class GpuTrial { None, Running, Passed, Failed };
// Running as long as any network is tried: the compiler does one thing at a time.
GpuTrial gpuTrialOf(NetLayers layers);

// Calls `passes` on a thread of its own. A network is tried once in a process.
void startGpuTrial(NetLayers layers, const std::function<bool()>& passes);

// After a failed run: the network stays off the GPU.
void failGpuTrial(NetLayers layers);

// Ends trials that run, at the next kernel; what is compiled stays so, and a later trial goes on from there. No handle
// may leave one behind: the app might unload the library.
void stopGpuTrials();

// For tests: wait for the results; forget them, because the device changes.
void finishGpuTrials();
void forgetGpuTrials();
