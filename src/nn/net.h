// A built network.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "nn/layer.h"
#include "nn/nn.h"
#include "nn/padding.h"
#include "nn/tensor.h"
#include "platform/memory.h"

// The name that callers use for a tensor.
struct McnnImgNameId {
    uint32_t iImgId = 0;
    char acImgName[20] = {};  // without an end when all 20 are used
};

// A buffer that holds one tensor after the other. Node k is entry k - 1.
struct McnnPondEntry {
    int32_t iCapacity = 0;  // bytes
    Scratch<float> pfBuffer;
};

struct McnnNet {
    int32_t enFramework = 0;
    std::vector<McnnImgNameId> pstNetInputImgIDMapTable;
    std::vector<McnnImgNameId> pstNetOutputImgIDMapTable;
    std::vector<McnnTensorSlot> pstNetOutImgArray;
    std::vector<std::unique_ptr<McnnLayerUnit>> pstLayerUnitHead;  // in the order they run
    std::vector<Buffer<float>> pvdWeightBuffer;                    // what the layers' parameters point to
    std::vector<McnnPondEntry> pstPond;
};

constexpr uint32_t kNoImage = 0xFFFFFFFF;
// The number of the tensor with that name; kNoImage when the table has none.
uint32_t mcFindNetImgIdByName(const char* name, const std::vector<McnnImgNameId>& table);

// Checks every layer's output and gives every tensor a buffer. Tensors that are not needed at the same time
// share one. Throws BadBlob.
void mcCreateFeaturMapPond(McnnNet& net);
