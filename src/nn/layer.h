// What every layer kind is made of. Its header in layers/ has the record: the kind's parameters, and how they are
// read. Each back end derives a class from it that does the work: beside the header for the CPU (upsample.cpp is a
// short one), in opencl/layers/ for the GPU. layer_table.cpp lists the kinds and says what a new one takes.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "nn/blob_reader.h"
#include "nn/layer_codes.h"
#include "nn/nn.h"
#include "nn/tensor.h"

struct McnnClNet;
struct McnnLayerUnit;
using McnnLayers = std::vector<std::unique_ptr<McnnLayerUnit>>;  // in the order they run

// One layer of a network: its tensors and its parameters.
struct McnnLayerUnit {
    virtual ~McnnLayerUnit() = default;

    // Building takes these steps, in this order. Each throws BadBlob for what cannot be.

    // Reads the words after the layer code, tensors included.
    virtual void read(DescriptionReader& words) = 0;
    // All layers are read now: it may take those behind it out of the list, and do their work as well.
    virtual void join(McnnLayers& layers, size_t place) {}
    // Checks that the output that the description declares is the one that the layer makes of its inputs.
    virtual void checkOutput() {}
    // Reads the layer's entry of the weight blob.
    virtual void readWeights(WeightReader&) {}

    // Computes the outputs on the CPU. The result doesn't depend on the number of threads. Kinds answer
    // statuses of their own besides McnnStatus.
    virtual uint32_t forward(int threads) { return MCNN_BAD_ARGUMENT; }

    // Puts the layer's work on the GPU into the list of its network (opencl/cl_net.h). Called once, while the weights
    // are still in main memory. Throws BadBlob.
    virtual void addSteps(McnnClNet& net) { throw BadBlob{MCNN_BAD_DESCRIPTION}; }

    const McnnTensorSlot& input(size_t i = 0) const { return pstInpTens[i]; }
    const McnnTensorSlot& output(size_t i = 0) const { return pstOutTens[i]; }

    uint32_t iLayerId = 0;  // its place in the network, from 0
    uint32_t enLayerCode = 0;
    int32_t enFramework = 0;
    bool iIsOutPlace = true;  // false: the output takes its input's place
    std::vector<McnnTensorSlot> pstInpTens;
    std::vector<McnnTensorSlot> pstOutTens;
    // Maps that the layer needs only while it runs. It lists them in checkOutput. Only GPU layers get them.
    std::vector<McnnTensorSlot> scratch;

protected:
    // Steps that several kinds share.
    void readInOut(DescriptionReader& words);
    void readInOutInPlace(DescriptionReader& words);  // in place where both are the same tensor
    void checkSameSize(const char* message) const;
    void checkInPlace(const char* message) const;
};

// What is logged when a step of building fails, with the layer's number or the status.
struct LayerMessages {
    const char* readFailed = "Layer Init Err: %x \n";
    const char* weightsFailed = "Param Set Err: %x \n";
    const char* outputFailed = "Output Img Err: %x \n";
};
const LayerMessages& layerMessages(uint32_t code);

// Makes a layer of that kind; null for a kind that the CPU, or the GPU, doesn't run.
using LayerMaker = std::unique_ptr<McnnLayerUnit> (*)();
LayerMaker layerMaker(uint32_t code, bool forGpu);
