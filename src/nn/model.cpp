// Reads a network's description: header, layers, names.
#include "nn/model.h"

#include "platform/numeric.h"

namespace {

constexpr int64_t kHeaderWords = 7;
constexpr uint32_t kEndMarker = 0xAAAA;
constexpr int32_t kPlatformCpu = 3;

// Two characters a word, the first one in the low byte. Spaces only pad.
std::vector<McnnImgNameId> mcCreateNetInOutImgNameIDMapTabel(DescriptionReader& words, int nameWords) {
    std::vector<McnnImgNameId> names;
    for (int32_t left = words.integer(); left > 0; --left) {
        McnnImgNameId entry;
        entry.iImgId = words.code();
        std::string name(size_t(2 * nameWords), 0);
        for (int i = 0; i < nameWords; ++i) {
            const uint32_t pair = words.code();
            for (int j = 0; j < 2; ++j) {
                const char c = static_cast<char>(pair >> 8 * j & 0xFF);
                if (c != ' ') name[size_t(2 * i + j)] = c;
            }
        }
        entry.acImgName = name.c_str();
        names.push_back(std::move(entry));
    }
    return names;
}

// Layer codes and the end marker may stand nowhere else in a description, whatever a word there means.
int64_t mcNetPreCalc(const float* proto, int64_t protoWords, int64_t first, int32_t layerCount, bool forGpu) {
    int64_t codes = 0, marker = 0;
    for (int64_t i = first; i < protoWords; ++i) {
        const uint32_t word = saturateToInt<uint32_t>(proto[i]);
        if (word == kEndMarker) marker = i;
        if ((word & 0xFF00) != kLayerCodes) continue;
        if (!layerMaker(word, forGpu)) refuse(MCNN_BAD_DESCRIPTION, "ERR: Lost Some Layer!\n");
        ++codes;
    }
    if (!marker || codes != layerCount)
        refuse(MCNN_BAD_DESCRIPTION, "The description has %d layers, not %d, or no end\n", int(codes), layerCount);
    return marker;
}

}  // namespace

int64_t mcCreateModelProto(const float* proto, int64_t protoWords, bool forGpu, McnnModel& model) {
    DescriptionReader header(proto, protoWords, 0, forGpu);
    model.enFramework = header.integer();
    if (model.enFramework == 1) model.enFramework = MCNN_CAFFE;
    for (int i = 0; i < 4; ++i) header.real();
    const int32_t platform = header.integer();
    if (!forGpu && platform != kPlatformCpu) refuse(MCNN_BAD_ARGUMENT, "Platform is error: %d \n", platform);
    const int32_t layerCount = header.integer();
    const int64_t marker = mcNetPreCalc(proto, protoWords, kHeaderWords, layerCount, forGpu);

    DescriptionReader tables(proto, protoWords, marker + 1, forGpu);
    const int nameWords = forGpu ? 16 : 10;
    model.pstNetInputImgIDMapTable = mcCreateNetInOutImgNameIDMapTabel(tables, nameWords);
    model.pstNetOutputImgIDMapTable = mcCreateNetInOutImgNameIDMapTabel(tables, nameWords);

    DescriptionReader words(proto, marker, kHeaderWords, forGpu);
    for (int32_t i = 0; i < layerCount; ++i) {
        const uint32_t code = words.code();
        const LayerMaker make = layerMaker(code, forGpu);
        if (!make) refuse(MCNN_BAD_DESCRIPTION, "No layer where layer %d should begin: %x\n", i, code);
        std::unique_ptr<McnnLayerUnit> layer = make();
        layer->iLayerId = static_cast<uint32_t>(i);
        layer->enLayerCode = code;
        layer->enFramework = model.enFramework;
        try {
            layer->read(words);
            if (forGpu) layer->iIsOutPlace = true;  // no kernel reads the image that it writes
        } catch (const BadBlob&) {
            mcnnLog(layerMessages(code).readFailed, i);
            throw;
        }
        model.pstLayerUnitHead.push_back(std::move(layer));
    }
    if (words.position() != marker) refuse(MCNN_BAD_DESCRIPTION, "Words are left after the last layer\n");
    if (model.pstLayerUnitHead.empty() || model.pstLayerUnitHead.front()->enLayerCode != LAYER_INPUT_IMAGE)
        throw BadBlob{MCNN_NO_INPUT_LAYER};
    auto& layers = model.pstLayerUnitHead;
    for (size_t i = 0; i < layers.size(); ++i) layers[i]->join(layers, i);
    return tables.position();
}

void mcCreateModelParam(const float* weights, uint32_t weightBytes, std::vector<Buffer<float>>& store,
                        McnnModel& model) {
    const size_t bytes = !weights ? 0 : weightBytes ? weightBytes : SIZE_MAX;
    WeightReader reader(weights, bytes, store);
    for (const auto& layer : model.pstLayerUnitHead) {
        try {
            layer->readWeights(reader);
        } catch (const BadBlob&) {
            mcnnLog(layerMessages(layer->enLayerCode).weightsFailed, layer->iLayerId);
            throw;
        }
    }
}
