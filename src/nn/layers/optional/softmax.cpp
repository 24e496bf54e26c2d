// Softmax, in place: turns the values along one axis into shares of 1, exp(x - max) / sum.
#include "nn/layers/optional/softmax.h"

#include <cmath>

#include "nn/layers/vector_math.h"

namespace {

constexpr float kLowest = -3.4028235e38f;

struct SoftmaxLayer final : SoftmaxRecord {
    void checkOutput() override {
        SoftmaxRecord::checkOutput();
        checkInPlace("Relu Do Not Support Feature-Map OutPlace Err!\n");
    }
    uint32_t forward(int threads) override;
};

// values[i] = exp(values[i] - maxima[i * step])
void exponentials(float* values, int32_t count, const float* maxima, int step) {
    const int32_t fours = inFours(count);
    for (int32_t i = 0; i < fours; ++i) values[i] = mcVecExp(values[i] - maxima[i * step]);
    for (int32_t i = fours; i < count; ++i) values[i] = float(std::exp(double(values[i] - maxima[i * step])));
}

void softmaxRow(float* values, int32_t count, bool vector) {
    float maximum = kLowest;
    for (int32_t i = 0; i < count; ++i) maximum = maximum > values[i] ? maximum : values[i];
    exponentials(values, count, &maximum, 0);

    const int32_t fours = inFours(count);
    float lanes[4] = {}, sum = 0.f;
    for (int32_t i = 0; i < fours; i += 4)
        for (int j = 0; j < 4; ++j) lanes[j] += values[i + j];
    // The last values join the sum first, or in a vector last.
    if (!vector)
        for (int32_t i = fours; i < count; ++i) sum += values[i];
    for (const float lane : lanes) sum += lane;
    if (vector)
        for (int32_t i = fours; i < count; ++i) sum += values[i];
    for (int32_t i = 0; i < count; ++i) values[i] /= sum;
}

// Each of `width` columns by itself: `count` values, `stride` apart.
void softmaxColumns(float* values, int32_t width, int32_t count, int32_t stride) {
    std::vector<float> maxima(width, kLowest), sums(width, 0.f);
    for (int32_t k = 0; k < count; ++k)
        for (int32_t i = 0; i < width; ++i) {
            const float value = values[size_t(k) * stride + i];
            maxima[i] = maxima[i] > value ? maxima[i] : value;
        }
    for (int32_t k = 0; k < count; ++k) {
        float* row = values + size_t(k) * stride;
        exponentials(row, width, maxima.data(), 1);
        for (int32_t i = 0; i < width; ++i) sums[i] += row[i];
    }
    for (int32_t k = 0; k < count; ++k)
        for (int32_t i = 0; i < width; ++i) values[size_t(k) * stride + i] /= sums[i];
}

// Axes are counted differently than in concat: in maps, 0x301 runs along a row and 0x302 down a column. An
// axis that the map doesn't have leaves it as it is.
uint32_t mcSoftmaxLayer(const McnnTensorSlot& map, int32_t enSoftmaxAxis) {
    const int32_t C = map.iImgChnl, H = map.iImgHgt, W = map.iImgWth;
    if (enSoftmaxAxis >> 8 != int32_t(map.iImgDims)) return MCNN_OK;
    switch (enSoftmaxAxis) {
        case 0x100: softmaxRow(map.pfImgData, W, true); break;
        case 0x200: softmaxColumns(map.pfImgData, W, H, W); break;
        case 0x201:
            for (int32_t y = 0; y < H; ++y) softmaxRow(map.pfImgData + size_t(y) * W, W, false);
            break;
        case 0x300:
            for (int32_t y = 0; y < H; ++y) softmaxColumns(map.pfImgData + size_t(y) * W, W, C, map.iImgPitch);
            break;
        case 0x301:
            for (int32_t c = 0; c < C; ++c)
                for (int32_t y = 0; y < H; ++y) softmaxRow(map.plane(c) + size_t(y) * W, W, false);
            break;
        case 0x302:
            for (int32_t c = 0; c < C; ++c) softmaxColumns(map.plane(c), W, H, W);
            break;
    }
    return MCNN_OK;
}

uint32_t SoftmaxLayer::forward(int) { return mcSoftmaxLayer(input(), enSoftmaxAxis); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newSoftmax() { return std::make_unique<SoftmaxLayer>(); }
