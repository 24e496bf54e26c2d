// What every layer kind is made of. A kind is one file in layers/ with a class derived from McnnLayerUnit
// (shuffle_channel.cpp is a short one), and one row of the table in layer_table.cpp.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "nn/blob_reader.h"
#include "nn/nn.h"
#include "nn/tensor.h"

// One layer of a network: its tensors and its parameters.
struct McnnLayerUnit {
    virtual ~McnnLayerUnit() = default;

    // Building takes these three steps, in this order. Each throws BadBlob for what cannot be.

    // Reads the words after the layer code, tensors included.
    virtual void read(DescriptionReader& words) = 0;
    // Checks that the output that the description declares is the one that the layer makes of its inputs.
    virtual void checkOutput() {}
    // Reads the layer's entry of the weight blob.
    virtual void readWeights(WeightReader&) {}

    // Computes the outputs. The result doesn't depend on the number of threads. Kinds answer statuses of
    // their own besides McnnStatus.
    virtual uint32_t forward(int threads) = 0;

    const McnnTensorSlot& input(size_t i = 0) const { return pstInpTens[i]; }
    const McnnTensorSlot& output(size_t i = 0) const { return pstOutTens[i]; }

    uint32_t iLayerId = 0;  // its place in the network, from 0
    uint32_t enLayerCode = 0;
    int32_t enFramework = 0;
    bool iIsOutPlace = true;  // false: the output takes its input's place
    std::vector<McnnTensorSlot> pstInpTens;
    std::vector<McnnTensorSlot> pstOutTens;

protected:
    // Steps that several kinds share.
    void readInOut(DescriptionReader& words);
    void readInOutInPlace(DescriptionReader& words);  // in place where both are the same tensor
    void checkSameSize(const char* message) const;
    void checkInPlace(const char* message) const;
};

// A kind's code, its constructor, and what is logged when one of its steps fails.
struct LayerKind {
    uint32_t code;
    std::unique_ptr<McnnLayerUnit> (*create)();
    const char* readFailed;
    const char* weightsFailed;
    const char* outputFailed;
};

constexpr uint32_t kLayerCodes = 0x5500;
constexpr uint32_t kInputImageCode = 0x550A;

// Null for a code that no layer has.
const LayerKind* findLayerKind(uint32_t code);
