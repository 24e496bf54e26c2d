// Dropout as it remains after training: multiplies every value by one factor, in place.
#include "nn/layers/optional/dropout.h"

#include "nn/layers/values.h"
#include "nn/parallel.h"

namespace {

struct DropOutLayer final : DropOutRecord {
    DropOutLayer() { iIsOutPlace = false; }

    uint32_t forward(int threads) override {
        if (fScale == 1.f) return MCNN_OK;
        forChannels(threads, input(), 1, [&](int32_t c, int) {
            float* values = input().plane(c);
            mapValues(values, values, input().planeSize(), [scale = fScale](float x) { return x * scale; });
        });
        return MCNN_OK;
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newDropOut() { return std::make_unique<DropOutLayer>(); }
