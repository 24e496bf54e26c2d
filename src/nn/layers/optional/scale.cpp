// Scale: multiplies every channel by a factor of its own and may add a bias; a vector has them for each
// value.
#include "nn/layers/optional/scale.h"

#include "nn/layers/values.h"
#include "nn/parallel.h"

namespace {

struct ScaleLayer final : ScaleRecord {
    void checkOutput() override {
        ScaleRecord::checkOutput();
        checkInPlace("Scale Do Not Support Feature-Map OutPlace Err!\n");
    }
    uint32_t forward(int threads) override;
};

void scaleValues(float* values, int32_t count, float scale, const float* bias) {
    if (bias)
        multiplyAdd(values, values, count, scale, *bias);
    else
        mapValues(values, values, count, [=](float x) { return scale * x; });
}

uint32_t mcScaleLayer(const ScaleLayer& record, int threads) {
    const McnnTensorSlot& map = record.input();  // the output takes its place
    const float *scale = record.pstScaleData.pfVectData, *bias = record.pstBiasData.pfVectData;
    if (map.iImgDims == 1) {
        for (int32_t i = 0; i < map.iImgWth; ++i)
            scaleValues(map.pfImgData + i, 1, scale[i], bias ? bias + i : nullptr);
        return MCNN_OK;
    }
    forChannels(threads, map, 1, [&](int32_t c, int) {
        scaleValues(map.plane(c), map.planeSize(), scale[c], bias ? bias + c : nullptr);
    });
    return MCNN_OK;
}

uint32_t ScaleLayer::forward(int threads) { return mcScaleLayer(*this, threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newScale() { return std::make_unique<ScaleLayer>(); }
