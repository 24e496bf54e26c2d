// Plans where the tensors of a network lie. The layers are walked once in the order they run: a tensor takes a
// node that is free and large enough, and gives it back after its last reader.
#pragma once

#include <map>
#include <vector>

#include "nn/model.h"

struct McnnImgNode {
    int32_t width, height, channels;  // the GPU's nodes are images
    size_t floats;                    // the CPU's are buffers
    bool inUse = true;
    bool isOutput = false;  // stays in use to the end of the run
};

class PondPlan {
public:
    explicit PondPlan(McnnModel& model);
    virtual ~PondPlan() = default;

    // Checks every layer's output, gives each tensor a node number and lists the network's outputs. Throws BadBlob.
    void run();

    const std::vector<McnnImgNode>& nodes() const { return nodes_; }

protected:
    // The node, by its place in nodes_, that a tensor takes: a free one that fits it, which may have to grow, or a
    // new one.
    virtual size_t mcAddImgNode(const McnnTensorSlot& slot) = 0;

    std::vector<McnnImgNode> nodes_;

private:
    void plan(McnnLayerUnit& layer);
    void take(McnnTensorSlot& slot);
    void place(const McnnLayerUnit& layer, McnnTensorSlot& out);
    void release(const McnnLayerUnit& layer);

    McnnModel& model_;
    std::map<uint32_t, uint32_t> lastReader_;     // tensor number: layer
    std::map<uint32_t, McnnTensorSlot> written_;  // tensor number: as its last writer left it
};
