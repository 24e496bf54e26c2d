// Builds networks from their descriptions and weights, and destroys them.
#include <algorithm>
#include <cstring>
#include <new>

#include "nn/layers/input_image.h"
#include "nn/net.h"
#include "platform/numeric.h"

namespace {

constexpr int64_t kHeaderWords = 7;
constexpr uint32_t kEndMarker = 0xAAAA;
constexpr int kNameWords = 10;
constexpr int32_t kPlatformCpu = 3;

// Two characters a word, the first one in the low byte. Spaces only pad.
std::vector<McnnImgNameId> mcCreateNetInOutImgNameIDMapTabel(DescriptionReader& words) {
    std::vector<McnnImgNameId> names;
    for (int32_t left = words.integer(); left > 0; --left) {
        McnnImgNameId entry;
        entry.iImgId = words.code();
        for (int i = 0; i < kNameWords; ++i) {
            const uint32_t pair = words.code();
            for (int j = 0; j < 2; ++j) {
                const char c = static_cast<char>(pair >> 8 * j & 0xFF);
                if (c != ' ') entry.acImgName[2 * i + j] = c;
            }
        }
        names.push_back(entry);
    }
    return names;
}

// Reads everything around the layers. Answers where they end.
int64_t mcNetPreCalc(const float* proto, int64_t protoWords, McnnNet& net, int32_t* layerCount) {
    DescriptionReader header(proto, protoWords, 0);
    net.enFramework = header.integer();
    if (net.enFramework == 1) net.enFramework = MCNN_CAFFE;
    for (int i = 0; i < 4; ++i) header.real();
    const int32_t platform = header.integer();
    if (platform != kPlatformCpu) refuse(MCNN_BAD_ARGUMENT, "Platform is error: %d \n", platform);
    *layerCount = header.integer();

    // Layer codes and the end marker may stand nowhere else in a description, whatever a word there means.
    int64_t codes = 0, marker = 0;
    for (int64_t i = header.position(); i < protoWords; ++i) {
        const uint32_t word = saturateToInt<uint32_t>(proto[i]);
        if (word == kEndMarker) marker = i;
        if ((word & 0xFF00) != kLayerCodes) continue;
        if (!findLayerKind(word)) refuse(MCNN_BAD_DESCRIPTION, "ERR: Lost Some Layer!\n");
        ++codes;
    }
    if (!marker || codes != *layerCount)
        refuse(MCNN_BAD_DESCRIPTION, "The description has %d layers, not %d, or no end\n", int(codes), *layerCount);

    DescriptionReader tables(proto, protoWords, marker + 1);
    net.pstNetInputImgIDMapTable = mcCreateNetInOutImgNameIDMapTabel(tables);
    net.pstNetOutputImgIDMapTable = mcCreateNetInOutImgNameIDMapTabel(tables);
    return marker;
}

void mcCreateModelProto(const float* proto, int64_t protoWords, int32_t inputCount, const SuperNetInpImgInf* inputs,
                        McnnNet& net) {
    int32_t layerCount;
    const int64_t end = mcNetPreCalc(proto, protoWords, net, &layerCount);
    const int32_t named = static_cast<int32_t>(net.pstNetInputImgIDMapTable.size());
    DescriptionReader words(proto, end, kHeaderWords);
    for (int32_t i = 0; i < layerCount; ++i) {
        const uint32_t code = words.code();
        const LayerKind* kind = findLayerKind(code);
        if (!kind) refuse(MCNN_BAD_DESCRIPTION, "No layer where layer %d should begin: %x\n", i, code);
        if (code == kInputImageCode && inputCount != named)
            refuse(MCNN_BAD_DESCRIPTION, "Input Image Num Err: %d %d \n", inputCount, named);
        net.pstLayerUnitHead.push_back(kind->create());
        McnnLayerUnit& layer = *net.pstLayerUnitHead.back();
        layer.iLayerId = static_cast<uint32_t>(i);
        layer.enLayerCode = code;
        layer.enFramework = net.enFramework;
        try {
            layer.read(words);
            if (code == kInputImageCode) static_cast<InputImageLayer&>(layer).describe(inputCount, inputs, net);
        } catch (const BadBlob&) {
            mcnnLog(kind->readFailed, layer.iLayerId);
            throw;
        }
    }
    if (words.position() != end) refuse(MCNN_BAD_DESCRIPTION, "Words are left after the last layer\n");
}

void mcCreateModelParam(const float* weights, uint32_t weightBytes, McnnNet& net) {
    const size_t bytes = !weights ? 0 : weightBytes ? weightBytes : SIZE_MAX;
    WeightReader reader(weights, bytes, net.pvdWeightBuffer);
    for (const auto& layer : net.pstLayerUnitHead) {
        try {
            layer->readWeights(reader);
        } catch (const BadBlob&) {
            mcnnLog(findLayerKind(layer->enLayerCode)->weightsFailed, layer->iLayerId);
            throw;
        }
    }
}

}  // namespace

uint32_t mcFindNetImgIdByName(const char* name, const std::vector<McnnImgNameId>& table) {
    for (const McnnImgNameId& entry : table)
        if (std::strncmp(name, entry.acImgName, sizeof entry.acImgName) == 0) return tensorNumber(entry.iImgId);
    return kNoImage;
}

uint32_t mcCreateNet(const float* proto, const float* weights, int32_t protoWords, int32_t inputCount,
                     const SuperNetInpImgInf* inputs, PST_MCNNNET* out, uint32_t weightBytes) {
    *out = nullptr;
    if (!proto || inputCount < 0 || (inputCount > 0 && !inputs)) return MCNN_BAD_DESCRIPTION;
    const char* failed = "mcCreateModelProto ERR %x \n";
    try {
        auto net = std::make_unique<McnnNet>();
        mcCreateModelProto(proto, protoWords, inputCount, inputs, *net);
        if (net->pstLayerUnitHead.empty() || net->pstLayerUnitHead.front()->enLayerCode != kInputImageCode)
            throw BadBlob{MCNN_NO_INPUT_LAYER};
        // The plan settles the tensors' dimensions, which decide how many weights there must be.
        failed = "mcCreateFeaturMapPond Err: %x \n";
        mcCreateFeaturMapPond(*net);
        failed = "mcCreateModelParam ERR %x \n";
        mcCreateModelParam(weights, weightBytes, *net);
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

void mcDestroyNet(PST_MCNNNET* net) {
    delete *net;
    *net = nullptr;
}

PST_MCNNNETCL mcCreateNets(int32_t n, const SuperNetInf* descriptors) {
    if (!descriptors) {
        mcnnLog("NULL == pstSuperNetInf \n");
        return nullptr;
    }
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
