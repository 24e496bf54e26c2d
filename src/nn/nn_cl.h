// The networks of nn.h on the phone's GPU, through OpenCL. Without OpenCL, or without a GPU, none can be built,
// and the caller runs the same network on the CPU.
#pragma once

#include <cstdint>

#include "nn/nn.h"

struct McnnClNet;

struct SuperNetCLInf {
    uint32_t iSize;
    int32_t iInpImgNum;
    int32_t iProtoLen;     // words of the layer description
    uint32_t iWeightSize;  // bytes of the weight blob; 0: a built-in blob that is known to fit
    const float* pfProto;
    const float* pfWeight;
    SuperNetInpImgInf astInpImg[kNetImages];
};

// Builds n networks, or none: null. The blobs and everything the descriptors point to may go afterwards.
McnnClNet** mcCreateNets_cl(int32_t n, const SuperNetCLInf* infs);
void mcDestroyNets_cl(int32_t n, McnnClNet** handles);

// Runs network i with record i, up to the first that fails, and returns its status. A network that failed
// has given back what it held on the GPU; running it again fails too.
uint32_t mcForwardNets_cl(McnnClNet** handles, int32_t n, McnnRunRecord* records);
