// Builds networks for the CPU, and destroys them.
#include <new>

#include "nn/cpu_net.h"
#include "nn/layers/input_image.h"

// Builds a network in steps that each add to the same McnnNet: the description, the inputs, the
// plan of the feature maps, then the weights. A step fails by throwing, which is logged and
// returned as a status here. Until the last step succeeds the unique_ptr owns the net, so a
// failure frees it and leaves *out null.
uint32_t mcCreateNet(const float* proto, const float* weights, int32_t protoWords, int32_t inputCount,
                     const SuperNetInpImgInf* inputs, McnnNet** out, uint32_t weightBytes) {
    *out = nullptr;
    if (!proto || inputCount < 0 || (inputCount > 0 && !inputs)) return MCNN_BAD_DESCRIPTION;
    // Names the step under way for the handlers below, so it must change before the next step
    // starts.
    const char* failed = "mcCreateModelProto ERR %x \n";
    try {
        auto net = std::make_unique<McnnNet>();
        mcCreateModelProto(proto, protoWords, false, *net);
        describeInputs(inputCount, inputs, *net);
        // The plan settles the tensors' dimensions, which decide how many weights there must be.
        failed = "mcCreateFeaturMapPond Err: %x \n";
        mcCreateFeaturMapPond(*net);
        failed = "mcCreateModelParam ERR %x \n";
        mcCreateModelParam(weights, weightBytes, net->pvdWeightBuffer, *net);
        *out = net.release();
    } catch (const BadBlob& bad) {
        mcnnLog(failed, bad.status);
        return bad.status;
    } catch (const std::bad_alloc&) {
        mcnnLog(failed, MCNN_NO_MEMORY);
        return MCNN_NO_MEMORY;
    }
    mcnnLog("\n\n-------------------------------Create Net OK!------------------------------\n\n");
    return MCNN_OK;
}

void mcDestroyNet(McnnNet** net) {
    delete *net;
    *net = nullptr;
}
