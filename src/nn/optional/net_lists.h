// Several networks for the CPU at a time, and further names for the handles and records of nn.h.
#pragma once

#include "nn/nn_cl.h"

using PST_MCNNNET = McnnNet*;
using PST_MCNNNETCL = PST_MCNNNET*;  // as many networks as were asked for
using McnnClNetImage = McnnNetImage;
using McnnClRunRecord = McnnRunRecord;
using SuperNetInf = SuperNetCLInf;

// Builds n networks, or none: null. The blobs and everything the descriptors point to may go afterwards.
PST_MCNNNETCL mcCreateNets(int32_t n, const SuperNetInf* descriptors);
void mcDestroyNets(int32_t n, PST_MCNNNETCL handles);
