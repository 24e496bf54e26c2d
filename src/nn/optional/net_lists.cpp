/*
 * Builds and tears down an array of CPU networks as a unit. Creation takes the descriptors in
 * order, and the first one that fails brings down the whole array, so a caller gets all n handles
 * or null. The array doesn't record its length: mcDestroyNets must be given the same n.
 */
#include "nn/optional/net_lists.h"

#include <algorithm>
#include <new>

#include "nn/blob_reader.h"

PST_MCNNNETCL mcCreateNets(int32_t n, const SuperNetInf* descriptors) {
    if (!descriptors) {
        mcnnLog("NULL == pstSuperNetInf \n");
        return nullptr;
    }
    // The trailing () sets every handle to null, so when network i fails, mcDestroyNets finds null
    // in the handles after it. A negative n gives an empty array, not null.
    PST_MCNNNETCL handles = new (std::nothrow) PST_MCNNNET[std::max(n, 0)]();
    if (!handles) {
        mcnnLog("malloc PST_MCNNNETCL buffer error!\n");
        return nullptr;
    }
    for (int32_t i = 0; i < n; ++i) {
        const SuperNetInf& net = descriptors[i];
        const uint32_t status = net.iInpImgNum > kNetImages
                                    ? uint32_t(MCNN_BAD_DESCRIPTION)
                                    : mcCreateNet(net.pfProto, net.pfWeight, net.iProtoLen, net.iInpImgNum,
                                                  net.astInpImg, &handles[i], net.iWeightSize);
        if (status != MCNN_OK) {
            mcnnLog("iNetIdx: %d Err: %x \n", i, status);
            mcDestroyNets(n, handles);
            return nullptr;
        }
    }
    return handles;
}

void mcDestroyNets(int32_t n, PST_MCNNNETCL handles) {
    if (!handles) {
        mcnnLog("NULL == pstSuperNetCLInf \n");
        return;
    }
    for (int32_t i = 0; i < n; ++i) mcDestroyNet(&handles[i]);
    delete[] handles;
}
