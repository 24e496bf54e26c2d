// The ReLU family: plain, with a slope below zero, and clipped at 6.
#include "nn/layers/relu.h"

#include <algorithm>

#include "nn/layers/values.h"
#include "nn/parallel.h"

namespace {

// Applies one of three activation curves, with either a single slope or one for each channel or
// vector element. checkOutput restricts the framework and, except for TensorFlow, demands in-place
// buffers. forward splits by rank, and both branches check the number of slopes before they index
// pfSlopeBuf and pass stretches of values to mcReluPlane.
struct ReluLayer final : ReluRecord {
    void checkOutput() override {
        ReluRecord::checkOutput();
        if (enFramework == MCNN_TENSORFLOW) return;
        if (enFramework != MCNN_CAFFE && enFramework != MCNN_PYTORCH)
            refuse(MCNN_BAD_DESCRIPTION, "RELU framework not support yet Err!\n");
        checkInPlace("BN Do Not Support Feature-Map OutPlace Err!\n");
    }
    uint32_t forward(int threads) override;
};

void mcReluPlane(int32_t count, const float* in, float* out, int32_t enReluType, float slope) {
    switch (enReluType) {
        case kPlain: return mapValues(in, out, count, [](float x) { return x < 0.f ? 0.f : x; });
        case kSlope:
        case kSlopeToo: return mapValues(in, out, count, [=](float x) { return x < 0.f ? slope * x : x; });
        // Every other type number lands here, so an unknown type is clipped at 6 rather than
        // refused.
        default: return mapValues(in, out, count, [](float x) { return x < 0.f ? 0.f : x > 6.f ? 6.f : x; });
    }
}

uint32_t mcReluLayerVec(const ReluLayer& record) {
    const int32_t length = record.input().iImgWth;
    const float* in = record.input().pfImgData;
    float* out = record.output().pfImgData;
    if (record.iSlopeNum == 1) {
        mcReluPlane(length, in, out, record.enReluType, record.pfSlopeBuf[0]);
        return MCNN_OK;
    }
    // readWeights also accepts a count that equals iImgChnl, so the length must be compared again
    // before the loop reads one slope per value.
    if (record.iSlopeNum != length) {
        mcnnLog("iSlopeNum: %d, iInpLen: %d \n", record.iSlopeNum, length);
        return 68;
    }
    for (int32_t i = 0; i < length; ++i) mcReluPlane(1, in + i, out + i, record.enReluType, record.pfSlopeBuf[i]);
    return MCNN_OK;
}

uint32_t mcReluLayer(const ReluLayer& record, int threads) {
    const McnnTensorSlot &in = record.input(), &out = record.output();
    if (record.iSlopeNum != 1 && record.iSlopeNum != in.iImgChnl) {
        mcnnLog("iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d \n", record.iSlopeNum, in.iImgChnl, record.iSlopeNum);
        return 68;
    }
    forChannels(threads, in, 1, [&](int32_t c, int) {
        // A single slope gives min(c, 0) = 0 for each channel; with one slope per channel the
        // index is c itself.
        const float slope = record.pfSlopeBuf[std::min(c, record.iSlopeNum - 1)];
        mcReluPlane(in.planeSize(), in.plane(c), out.plane(c), record.enReluType, slope);
    });
    return MCNN_OK;
}

uint32_t ReluLayer::forward(int threads) {
    return input().iImgDims == 1 ? mcReluLayerVec(*this) : mcReluLayer(*this, threads);
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newRelu() { return std::make_unique<ReluLayer>(); }
