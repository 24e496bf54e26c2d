// Normalize: divides a map by its length, taken over everything, over each channel or over the channels of
// each place, and multiplies by a learned scale.
#include <algorithm>
#include <cmath>

#include "nn/layer.h"
#include "nn/layers/values.h"
#include "nn/padding.h"
#include "nn/parallel.h"

namespace {

// Every value is multiplied by scale / sqrt(sum of squares + fEps), and the two across flags
// decide which values share a sum. Spatial alone gives one sum for each channel, channel alone one
// for each place, both together one for the whole map; neither is refused. The forward function
// checks shapes and the length of the scale vector before it picks a path, since the code behind
// it indexes without checks. In each path a sum is complete before the values it covers are
// written.
constexpr uint32_t kNoMemory = 0x333, kRefused = 0x334;

struct NormalizeLayer final : McnnLayerUnit {
    int32_t iAcrossSpatial, iAcrossChannel, iIsChannelShared;
    float fEps;
    McnnVector stScaleData;

    // The three flags come before fEps, and the tensors are read last; the order of these calls is
    // the format.
    void read(DescriptionReader& words) override {
        iAcrossSpatial = words.integer();
        iAcrossChannel = words.integer();
        iIsChannelShared = words.integer();
        fEps = words.real();
        readInOut(words);
    }
    // No length is asked for here, so a vector of the wrong length is found only when the layer
    // runs.
    void readWeights(WeightReader& weights) override { stScaleData = weights.vector(); }
    uint32_t forward(int threads) override;

    // A shared scale has a single element, which serves every channel.
    float scale(int32_t channel) const { return stScaleData.pfVectData[iIsChannelShared ? 0 : channel]; }
};

// Four sums side by side, which go on from plane to plane.
struct SquareSum {
    float parts[4] = {};

    // The one to three values left over go to the first parts: with count = 6, values 4 and 5 are
    // added to parts 0 and 1.
    void add(const float* values, int32_t count) {
        const int32_t fours = count & ~3;
        for (int32_t i = 0; i < fours; i += 4)
            for (int j = 0; j < 4; ++j) parts[j] += values[i + j] * values[i + j];
        for (int32_t i = fours; i < count; ++i) parts[i - fours] += values[i] * values[i];
    }
    // A positive fEps keeps the divisor above zero for an all-zero map. Values 3 and 4 with fEps =
    // 0 give 1 / sqrt(25) = 0.2.
    float inverseRoot(float fEps) const {
        const float total = ((parts[0] + parts[1]) + parts[2]) + parts[3] + fEps;
        return float(1.0 / std::sqrt(double(total)));
    }
};

void scalePlane(const McnnTensorSlot& input, const McnnTensorSlot& output, int32_t channel, float factor) {
    mapValues(input.plane(channel), output.plane(channel), input.planeSize(), [=](float x) { return x * factor; });
}

uint32_t overPlaces(const McnnTensorSlot& input, const NormalizeLayer& record, const McnnTensorSlot& output,
                    int threads) {
    const int32_t size = input.planeSize(), channels = input.iImgChnl;
    const Scratch<float> factors(size);
    if (!factors) {
        mcnnLog("pfSquareSumBuf: %p\n", static_cast<void*>(nullptr));
        return kNoMemory;
    }
    // Starting from fEps instead of 0 puts it under the root of every place.
    std::fill_n(factors.data(), size, record.fEps);
    // This loop stays on one thread because all channels add to the same buffer.
    for (int32_t c = 0; c < channels; ++c) {
        const float* x = input.plane(c);
        for (int32_t i = 0; i < size; ++i) factors[i] += x[i] * x[i];
    }
    const bool shared = record.iIsChannelShared != 0;
    const double common = shared ? double(record.scale(0)) : 1.0;
    // A shared scale is folded in here, before rounding to float, and the loop below then uses 1.
    // With 3 and 4 at one place, fEps = 0 and a shared scale of 20, the factor is 4 and the
    // outputs are 12 and 16.
    for (int32_t i = 0; i < size; ++i) factors[i] = float(1.0 / std::sqrt(double(factors[i])) * common);
    forChannels(threads, input, 1, [&](int32_t c, int) {
        const float *x = input.plane(c), scale = shared ? 1.f : record.scale(c);
        float* out = output.plane(c);
        for (int32_t i = 0; i < size; ++i) out[i] = x[i] * (factors[i] * scale);
    });
    return MCNN_OK;
}

uint32_t mcNormalizeLayerForward(const McnnTensorSlot& input, const NormalizeLayer& record,
                                 const McnnTensorSlot& output, int threads) {
    if (!input.sameSize(output)) {
        mcnnLog(
            "pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgHgt: %d, pstOutImg->iImgHgt: %d, "
            "pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d \n",
            input.iImgChnl, output.iImgChnl, input.iImgHgt, output.iImgHgt, input.iImgWth, output.iImgWth);
        return kRefused;
    }
    // This keeps scale() within the vector: one element if shared, otherwise one for each channel.
    if (record.stScaleData.iVectLenth != (record.iIsChannelShared ? 1 : input.iImgChnl)) {
        mcnnLog("pstNormalizeParam->iIsChannelShared: %d, pstNormalizeParam->stScaleData.iVectLenth: %d\n",
                record.iIsChannelShared, record.stScaleData.iVectLenth);
        return kRefused;
    }
    if (!record.iAcrossSpatial && !record.iAcrossChannel) {
        mcnnLog("normalize op not supported\n");
        return kRefused;
    }
    if (!record.iAcrossSpatial) return overPlaces(input, record, output, threads);
    if (!record.iAcrossChannel) {
        forChannels(threads, input, 2, [&](int32_t c, int) {
            SquareSum sum;
            sum.add(input.plane(c), input.planeSize());
            scalePlane(input, output, c, record.scale(c) * sum.inverseRoot(record.fEps));
        });
        return MCNN_OK;
    }
    SquareSum sum;
    // Sums plane by plane, so that floats between the end of one plane and the start of the next
    // are not counted.
    for (int32_t c = 0; c < input.iImgChnl; ++c) sum.add(input.plane(c), input.planeSize());
    const float inverse = sum.inverseRoot(record.fEps);
    forChannels(threads, input, 1, [&](int32_t c, int) { scalePlane(input, output, c, record.scale(c) * inverse); });
    return MCNN_OK;
}

uint32_t NormalizeLayer::forward(int threads) { return mcNormalizeLayerForward(input(), *this, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newNormalize() { return std::make_unique<NormalizeLayer>(); }
