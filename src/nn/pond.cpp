// Plans which buffer holds which tensor of a network. The layers are walked once in the order they run:
// a tensor takes the first free buffer that is large enough, and gives it back after its last reader.
#include <map>

#include "nn/net.h"

namespace {

constexpr size_t kMostNodes = 255;  // a node's number has 8 bits of an image id

struct McnnImgNode {
    size_t floats;
    int32_t capacity;  // bytes
    bool inUse = true;
    bool isOutput = false;  // stays in use to the end of the run
};

class Planner {
public:
    explicit Planner(McnnNet& net) : net_(net) {
        for (const auto& layer : net.pstLayerUnitHead)
            for (const McnnTensorSlot& in : layer->pstInpTens) lastReader_[tensorNumber(in.iImgId)] = layer->iLayerId;
    }

    void plan(McnnLayerUnit& layer) {
        for (McnnTensorSlot& in : layer.pstInpTens) {
            const auto written = written_.find(tensorNumber(in.iImgId));
            if (written == written_.end() || !written->second.sameSize(in))
                refuse(MCNN_BAD_DESCRIPTION, "Layer %u reads a tensor that no earlier layer writes in that size: %x\n",
                       layer.iLayerId, in.iImgId);
            in = written->second;
        }
        layer.checkOutput();
        for (McnnTensorSlot& out : layer.pstOutTens) place(layer, out);
        release(layer);
    }

    const std::vector<McnnImgNode>& nodes() const { return nodes_; }

private:
    void place(const McnnLayerUnit& layer, McnnTensorSlot& out) {
        if (layer.iIsOutPlace) {
            out.iImgId = (out.iImgId & 0xF00FFF) | mcAddImgNode(out) << 12;
        } else {
            out.iImgId = (out.iImgId & 0xF00000) | (layer.input().iImgId & 0xFFFFF);
        }
        written_[tensorNumber(out.iImgId)] = out;
        if (imageClass(out.iImgId) != MCNN_NET_OUTPUT) return;
        nodes_[nodeNumber(out.iImgId) - 1].isOutput = true;
        for (const McnnImgNameId& name : net_.pstNetOutputImgIDMapTable) {
            if (tensorNumber(name.iImgId) != tensorNumber(out.iImgId)) continue;
            if (net_.pstNetOutImgArray.size() == net_.pstNetOutputImgIDMapTable.size())
                refuse(MCNN_BAD_DESCRIPTION, "Too Many Net Output Image! \n");
            net_.pstNetOutImgArray.push_back(out);
            break;
        }
    }

    // The number of a node that can hold the tensor.
    uint32_t mcAddImgNode(const McnnTensorSlot& slot) {
        for (size_t i = 0; i < nodes_.size(); ++i)
            if (!nodes_[i].inUse && nodes_[i].floats >= slot.capacity()) {
                nodes_[i].inUse = true;
                return uint32_t(i + 1);
            }
        if (nodes_.size() == kMostNodes) refuse(MCNN_BAD_DESCRIPTION, "Too Many Image In Pond , Pond Is Out!!!!\n");
        nodes_.push_back({slot.capacity(), 4 * slot.iImgChnl * slot.iImgHgt * ((slot.iImgWth + 3) & ~3)});
        return uint32_t(nodes_.size());
    }

    void release(const McnnLayerUnit& layer) {
        if (!layer.iIsOutPlace) return;
        for (const McnnTensorSlot& in : layer.pstInpTens) {
            McnnImgNode& node = nodes_[nodeNumber(in.iImgId) - 1];
            if (lastReader_[tensorNumber(in.iImgId)] == layer.iLayerId) node.inUse = node.isOutput;
        }
    }

    McnnNet& net_;
    std::vector<McnnImgNode> nodes_;
    std::map<uint32_t, uint32_t> lastReader_;     // tensor number: layer
    std::map<uint32_t, McnnTensorSlot> written_;  // tensor number: as its last writer left it
};

void mcPickImgFromPond(const McnnNet& net, McnnTensorSlot& slot) {
    slot.pfImgData = net.pstPond[nodeNumber(slot.iImgId) - 1].pfBuffer.data();
}

}  // namespace

void mcCreateFeaturMapPond(McnnNet& net) {
    Planner planner(net);
    for (const auto& layer : net.pstLayerUnitHead) {
        try {
            planner.plan(*layer);
        } catch (const BadBlob& bad) {
            mcnnLog(findLayerKind(layer->enLayerCode)->outputFailed, bad.status);
            mcnnLog("mcSetLayerOutFeatureMapInfo Err: %x \n", bad.status);
            throw;
        }
    }
    for (const McnnImgNode& node : planner.nodes()) {
        McnnPondEntry entry;
        entry.iCapacity = node.capacity;
        entry.pfBuffer = Scratch<float>(size_t(node.capacity) / sizeof(float));
        if (!entry.pfBuffer) refuse(MCNN_NO_MEMORY, "mcFastMalloc_Align16Byte Err: %p \n", static_cast<void*>(nullptr));
        net.pstPond.push_back(std::move(entry));
    }
    for (const auto& layer : net.pstLayerUnitHead) {
        for (McnnTensorSlot& slot : layer->pstInpTens) mcPickImgFromPond(net, slot);
        for (McnnTensorSlot& slot : layer->pstOutTens) mcPickImgFromPond(net, slot);
    }
    for (McnnTensorSlot& slot : net.pstNetOutImgArray) mcPickImgFromPond(net, slot);
}
