// Runs networks: images in, layer after layer, images out.
#include <algorithm>
#include <new>

#include "nn/cpu_net.h"
#include "nn/layers/input_image.h"

namespace {

constexpr int kDefaultThreads = 4, kMostThreads = 16;

// Copies a network output into the caller's image, which may be larger.
uint32_t copyOutput(const McnnTensorSlot& from, const McnnNetImage& to) {
    float* out = static_cast<float*>(to.pvImgData);
    if (int64_t(from.iImgChnl) * from.planeSize() > int64_t(to.iImgChnl) * to.iImgHgt * to.iImgWth) {
        mcnnLog("Error: The external memory size is too small to save output data.\n");
        return MCNN_BAD_OUTPUT;
    }
    if (from.iImgChnl <= to.iImgChnl && from.iImgHgt <= to.iImgHgt && from.iImgWth <= to.iImgWth) {
        if (from.iImgDims == 1) {
            std::copy_n(from.pfImgData, from.iImgWth, out);
            return MCNN_OK;
        }
        for (int32_t c = 0; c < from.iImgChnl; ++c)
            for (int32_t y = 0; y < from.iImgHgt; ++y)
                std::copy_n(from.plane(c) + size_t(y) * from.iImgWth, from.iImgWth,
                            out + int64_t(c) * to.iImgSize + int64_t(y) * to.iImgPitch);
        return MCNN_OK;
    }
    // A vector spread over channels, or channels of one value gathered into a row.
    if (from.iImgDims == 1 && to.iImgHgt == 1 && to.iImgWth == 1 && from.iImgWth == to.iImgChnl) {
        for (int32_t k = 0; k < to.iImgChnl; ++k) out[int64_t(k) * to.iImgSize] = from.pfImgData[k];
        return MCNN_OK;
    }
    if (from.iImgDims == 3 && from.iImgHgt == 1 && from.iImgWth == 1 && to.iImgChnl == 1 && to.iImgHgt == 1 &&
        from.iImgChnl == to.iImgWth) {
        for (int32_t k = 0; k < to.iImgWth; ++k) out[k] = *from.plane(k);
        return MCNN_OK;
    }
    mcnnLog("Error: Not Supported Shape of Output.\n");
    return MCNN_BAD_OUTPUT;
}

uint32_t mcGetTheNetOutImgData(int32_t outputCount, const McnnNetImage* outputs, const McnnNet& net) {
    const int32_t written = int32_t(net.pstNetOutImgArray.size()),
                  named = int32_t(net.pstNetOutputImgIDMapTable.size());
    if (written != outputCount || named != outputCount) {
        mcnnLog("iInnerNetOutImgNum != iOutImgNum: %d %d \n", written, outputCount);
        return MCNN_BAD_OUTPUT;
    }
    for (int32_t i = 0; i < outputCount; ++i) {
        const McnnNetImage& image = outputs[i];
        const uint32_t number = mcFindNetImgIdByName(image.szImgName, net.pstNetOutputImgIDMapTable);
        if (number == kNoImage || !image.pvImgData) {
            mcnnLog("Get Net Output ImgID Err!\n");
            return MCNN_BAD_OUTPUT;
        }
        const auto output =
            std::find_if(net.pstNetOutImgArray.begin(), net.pstNetOutImgArray.end(),
                         [&](const McnnTensorSlot& slot) { return tensorNumber(slot.iImgId) == number; });
        if (output == net.pstNetOutImgArray.end()) {
            mcnnLog("Cant Find Matching Output Image: %.20s \n", image.szImgName);
            continue;
        }
        const uint32_t status = copyOutput(*output, image);
        if (status != MCNN_OK) return status;
    }
    return MCNN_OK;
}

uint32_t mcForwardNet(const McnnRunRecord& run, McnnNet& net) {
    uint32_t status = bindInputs(run.iInpImgNum, run.inputs, net);
    if (status != MCNN_OK) return status;
    const int threads = run.iThreadNum > 0 ? std::min(run.iThreadNum, kMostThreads) : kDefaultThreads;
    for (const auto& layer : net.pstLayerUnitHead) {
        status = layer->forward(threads);
        if (status != MCNN_OK) {
            mcnnLog("Layer ERR: %d %d ### %x \n", layer->iLayerId, layer->enLayerCode & 0xFF, status);
            return status;
        }
    }
    status = mcGetTheNetOutImgData(run.iOutImgNum, run.outputs, net);
    if (status != MCNN_OK) mcnnLog("mcGetTheNetOutImgData Err: %x \n", status);
    return status;
}

}  // namespace

uint32_t mcForwardNets(McnnNet** handles, int32_t n, McnnRunRecord* records) {
    if (!records) {
        mcnnLog("NULL == pstSuperNetInf \n");
        return MCNN_BAD_ARGUMENT;
    }
    if (!handles) {
        mcnnLog("NULL == pstMcnnNetHandle \n");
        return MCNN_BAD_ARGUMENT;
    }
    uint32_t result = MCNN_OK;
    for (int32_t i = 0; i < n; ++i) {
        const McnnRunRecord& run = records[i];
        try {
            result |= !handles[i] || run.iInpImgNum > kNetImages || run.iOutImgNum > kNetImages
                          ? uint32_t(MCNN_BAD_ARGUMENT)
                          : mcForwardNet(run, *handles[i]);
        } catch (const std::bad_alloc&) {
            result |= MCNN_NO_MEMORY;
        }
        if (result != MCNN_OK) mcnnLog("iNetIdx: %d Err: %x \n", i, result);
    }
    return result;
}
