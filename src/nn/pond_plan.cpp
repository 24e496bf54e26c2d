// Plans where the tensors of a network lie.
#include "nn/pond_plan.h"

static constexpr size_t kMostNodes = 255;  // a node's number has 8 bits of an image id

PondPlan::PondPlan(McnnModel& model) : model_(model) {
    // Layers come in running order, so a later reader overwrites an earlier one and the last
    // remains.
    for (const auto& layer : model.pstLayerUnitHead)
        for (const McnnTensorSlot& in : layer->pstInpTens) lastReader_[tensorNumber(in.iImgId)] = layer->iLayerId;
}

void PondPlan::run() {
    for (const auto& layer : model_.pstLayerUnitHead) {
        try {
            plan(*layer);
        } catch (const BadBlob& bad) {
            mcnnLog(layerMessages(layer->enLayerCode).outputFailed, bad.status);
            mcnnLog("mcSetLayerOutFeatureMapInfo Err: %x \n", bad.status);
            throw;
        }
    }
}

// The order matters. Inputs first take over the slot of their last writer, whose node number
// place() needs for layers that work in place. Outputs and scratch then take nodes while the
// inputs still hold theirs, so none of them lands on an input that is being read.
void PondPlan::plan(McnnLayerUnit& layer) {
    for (McnnTensorSlot& in : layer.pstInpTens) {
        const auto written = written_.find(tensorNumber(in.iImgId));
        if (written == written_.end() || !written->second.sameSize(in))
            refuse(MCNN_BAD_DESCRIPTION, "Layer %u reads a tensor that no earlier layer writes in that size: %x\n",
                   layer.iLayerId, in.iImgId);
        in = written->second;
    }
    layer.checkOutput();
    for (McnnTensorSlot& out : layer.pstOutTens) place(layer, out);
    for (McnnTensorSlot& slot : layer.scratch) take(slot);
    // Freed only after all have been taken, so that the scratch slots of one layer don't share a
    // node. Later layers may reuse them.
    for (const McnnTensorSlot& slot : layer.scratch) nodes_[nodeNumber(slot.iImgId) - 1].inUse = false;
    release(layer);
}

void PondPlan::take(McnnTensorSlot& slot) {
    const size_t node = mcAddImgNode(slot);
    if (node >= kMostNodes) refuse(MCNN_BAD_DESCRIPTION, "Too Many Image In Pond , Pond Is Out!!!!\n");
    nodes_[node].inUse = true;
    // Keeps the class and the tensor number and replaces the node: 0x701005 at place 2 becomes
    // 0x703005.
    slot.iImgId = (slot.iImgId & 0xF00FFF) | uint32_t(node + 1) << 12;
}

void PondPlan::place(const McnnLayerUnit& layer, McnnTensorSlot& out) {
    if (layer.iIsOutPlace)
        take(out);
    else
        out.iImgId = (out.iImgId & 0xF00000) | (layer.input().iImgId & 0xFFFFF);
    written_[tensorNumber(out.iImgId)] = out;
    if (imageClass(out.iImgId) != MCNN_NET_OUTPUT) return;
    nodes_[nodeNumber(out.iImgId) - 1].isOutput = true;
    for (const McnnImgNameId& name : model_.pstNetOutputImgIDMapTable) {
        if (tensorNumber(name.iImgId) != tensorNumber(out.iImgId)) continue;
        if (model_.pstNetOutImgArray.size() == model_.pstNetOutputImgIDMapTable.size())
            refuse(MCNN_BAD_DESCRIPTION, "Too Many Net Output Image! \n");
        model_.pstNetOutImgArray.push_back(out);
        break;
    }
}

void PondPlan::release(const McnnLayerUnit& layer) {
    // A layer that works in place has its output in the input's node, which must therefore stay in
    // use.
    if (!layer.iIsOutPlace) return;
    for (const McnnTensorSlot& in : layer.pstInpTens) {
        const uint32_t number = tensorNumber(in.iImgId);
        McnnImgNode& node = nodes_[nodeNumber(in.iImgId) - 1];
        // True when this layer wrote the same tensor number to another node. Later readers are
        // sent there through written_, so the old node can go although the tensor still has
        // readers.
        const bool rewritten = written_[number].iImgId != in.iImgId;
        if (lastReader_[number] == layer.iLayerId || rewritten) node.inUse = node.isOutput;
    }
}
