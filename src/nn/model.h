// What a network's description says, before a back end gives its tensors places. Both back ends read it here.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "nn/layer.h"

// The name that callers use for a tensor.
struct McnnImgNameId {
    uint32_t iImgId = 0;
    std::string acImgName;
};

struct McnnModel {
    int32_t enFramework = 0;
    std::vector<McnnImgNameId> pstNetInputImgIDMapTable;
    std::vector<McnnImgNameId> pstNetOutputImgIDMapTable;
    std::vector<McnnTensorSlot> pstNetOutImgArray;
    McnnLayers pstLayerUnitHead;
};

// Reads everything but the weights. Answers where the words behind the name tables begin. Throws BadBlob.
int64_t mcCreateModelProto(const float* proto, int64_t protoWords, bool forGpu, McnnModel& model);

// Gives the layers their weights, which store keeps. weightBytes may be 0 for a blob that is known to fit.
// Throws BadBlob.
void mcCreateModelParam(const float* weights, uint32_t weightBytes, std::vector<Buffer<float>>& store,
                        McnnModel& model);

constexpr uint32_t kNoImage = 0xFFFFFFFF;
// The number of the tensor with that name, which needs no end when all its characters are used; kNoImage when
// the table has none.
inline uint32_t mcFindNetImgIdByName(const char (&name)[32], const std::vector<McnnImgNameId>& table) {
    for (const McnnImgNameId& entry : table)
        if (entry.acImgName == std::string_view(name, strnlen(name, sizeof name))) return tensorNumber(entry.iImgId);
    return kNoImage;
}
