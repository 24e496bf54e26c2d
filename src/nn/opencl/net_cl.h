// The networks of nn.h on the phone's GPU, through OpenCL. Without OpenCL, or without a GPU, none can be built,
// and the caller runs the same network on the CPU.
#pragma once

#include <atomic>
#include <cstdint>

#include "nn/nn.h"

struct McnnClNet;

bool mcHasGpu_cl();

// Has the driver compile a small program that the carried networks need anyway.
void mcStartCompiler_cl();

// Builds n networks, or none: null. The blobs and everything the descriptors point to may go afterwards.
McnnClNet** mcCreateNets_cl(int32_t n, const SuperNetCLInf* infs);
void mcDestroyNets_cl(int32_t n, McnnClNet** handles);

// Runs network i with record i, up to the first that fails, and returns its status. A network that failed
// has given back what it held on the GPU; running it again fails too.
uint32_t mcForwardNets_cl(McnnClNet** handles, int32_t n, McnnClRunRecord* records);

// While one lives, a network is refused as soon as it has made the GPU compile something: all its kernels would take a
// phone a second or more.
struct NoCompiling {
    NoCompiling() { ++alive; }
    ~NoCompiling() { --alive; }
    static inline std::atomic<int> alive{0};
};
