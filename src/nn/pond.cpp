// The buffers that hold a network's tensors on the CPU.
#include "nn/cpu_net.h"
#include "nn/pond_plan.h"

namespace {

class BufferPlan final : public PondPlan {
public:
    using PondPlan::PondPlan;

private:
    // First fit: the earliest free node with enough floats wins, even if a later one fits more
    // closely. Nodes never grow, so each keeps the size of the tensor it was made for.
    size_t mcAddImgNode(const McnnTensorSlot& slot) override {
        for (size_t i = 0; i < nodes_.size(); ++i)
            if (!nodes_[i].inUse && nodes_[i].floats >= slot.capacity()) return i;
        nodes_.push_back({slot.iImgWth, slot.iImgHgt, slot.iImgChnl, slot.capacity()});
        return nodes_.size() - 1;
    }
};

void mcPickImgFromPond(const McnnNet& net, McnnTensorSlot& slot) {
    // Node numbers start at 1, hence the - 1. It holds only if pstPond was empty before and was
    // filled in the order of the plan's nodes.
    slot.pfImgData = net.pstPond[nodeNumber(slot.iImgId) - 1].pfBuffer.data();
}

}  // namespace

void mcCreateFeaturMapPond(McnnNet& net) {
    BufferPlan plan(net);
    plan.run();
    for (const McnnImgNode& node : plan.nodes()) {
        McnnPondEntry entry;
        // In bytes, with the width rounded up to a multiple of 4: 3 channels of 6 rows of 5 give 4
        // * 3 * 6 * 8 = 576.
        entry.iCapacity = int32_t(sizeof(float)) * node.channels * node.height * ((node.width + 3) & ~3);
        entry.pfBuffer = Scratch<float>(size_t(entry.iCapacity) / sizeof(float));
        if (!entry.pfBuffer) refuse(MCNN_NO_MEMORY, "mcFastMalloc_Align16Byte Err: %p \n", static_cast<void*>(nullptr));
        net.pstPond.push_back(std::move(entry));
    }
    for (const auto& layer : net.pstLayerUnitHead) {
        for (McnnTensorSlot& slot : layer->pstInpTens) mcPickImgFromPond(net, slot);
        for (McnnTensorSlot& slot : layer->pstOutTens) mcPickImgFromPond(net, slot);
    }
    // These slots are copies that the plan made before there were buffers, so they need their
    // pointers set as well.
    for (McnnTensorSlot& slot : net.pstNetOutImgArray) mcPickImgFromPond(net, slot);
}
