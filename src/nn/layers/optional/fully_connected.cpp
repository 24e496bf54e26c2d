// Fully connected: every output is a weighted sum of all input values.
#include "nn/layers/optional/fully_connected.h"

#include <type_traits>

#include <hwy/highway.h>

#include "nn/fused.h"
#include "nn/parallel.h"

namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr uint32_t kRefused = 132;

struct FullyConnectedLayer final : FullyConnectedRecord {
    void checkOutput() override {
        const McnnTensorSlot& out = output();
        if (out.iImgDims != 1)
            refuse(MCNN_BAD_DESCRIPTION, "FC Out-Img Dim ERR: C:%d H:%d W:%d", out.iImgChnl, out.iImgHgt, out.iImgWth);
    }
    void readWeights(WeightReader& reader) override;
    uint32_t forward(int threads) override;
};

// Both add the products of R rows of weights, `count` apart, to the sums: rows share the loads of x. The
// orders of addition are part of the result: four lanes in each accumulator, eight values a step, the last
// values one by one.
template <int R>
void sumVector(const float* x, const float* w, int32_t count, float* sums) {
    const hn::CappedTag<float, 4> d;
    const int32_t eights = count & ~7;
    hn::Vec<decltype(d)> lanes[R];
    for (auto& lane : lanes) lane = hn::Zero(d);
    for (int32_t k = 0; k < eights; k += 8) {
        const auto low = hn::LoadU(d, x + k), high = hn::LoadU(d, x + k + 4);
        for (int r = 0; r < R; ++r) {
            const float* row = w + size_t(r) * count + k;
            lanes[r] = hn::Add(lanes[r], hn::Mul(hn::LoadU(d, row), low));
            lanes[r] = hn::Add(lanes[r], hn::Mul(hn::LoadU(d, row + 4), high));
        }
    }
    for (int r = 0; r < R; ++r) {
        for (int32_t k = eights; k < count; ++k) sums[r] += w[size_t(r) * count + k] * x[k];
        float a[4];
        hn::StoreU(lanes[r], d, a);
        sums[r] += (a[0] + a[2]) + (a[1] + a[3]);
    }
}

template <int R>
void sumPlanes(const McnnTensorSlot& in, const float* w, int32_t count, float* sums) {
    // Two accumulators of four lanes, which lie in one vector where there are such.
    const hn::CappedTag<float, 8> d;
    constexpr int kLanes = HWY_MIN(8, HWY_LANES(float)), kVectors = 8 / kLanes;
    const int32_t size = in.planeSize(), eights = size & ~7;
    hn::Vec<decltype(d)> lanes[R][kVectors];
    for (auto& row : lanes)
        for (auto& vector : row) vector = hn::Zero(d);
    for (int32_t c = 0; c < in.iImgChnl; ++c, w += size) {
        const float* x = in.plane(c);
        for (int32_t k = 0; k < eights; k += 8)
            for (int v = 0; v < kVectors; ++v) {
                const auto values = hn::LoadU(d, x + k + v * kLanes);
                for (int r = 0; r < R; ++r)
                    lanes[r][v] =
                        fusedMulAdd(hn::LoadU(d, w + size_t(r) * count + k + v * kLanes), values, lanes[r][v]);
            }
        for (int r = 0; r < R; ++r)
            for (int32_t k = eights; k < size; ++k) sums[r] += w[size_t(r) * count + k] * x[k];
    }
    for (int r = 0; r < R; ++r) {
        float a[8];
        for (int v = 0; v < kVectors; ++v) hn::StoreU(lanes[r][v], d, a + v * kLanes);
        sums[r] += ((a[0] + a[4]) + (a[1] + a[5])) + ((a[2] + a[6]) + (a[3] + a[7]));
    }
}

uint32_t mcFCLayer(const McnnTensorSlot& input, const McnnMatrix& weights, const McnnVector& bias,
                   const McnnTensorSlot& output, int threads) {
    const int32_t N = output.iImgWth, K = input.iImgDims == 1 ? input.iImgWth : input.iImgChnl * input.planeSize();
    if (input.iImgDims < 1 || input.iImgDims > 3) {
        mcnnLog("fc not supoorted \n");
        return kRefused;
    }
    if (N != bias.iVectLenth || N != weights.iMatHgt || K != weights.iMatWth) {
        mcnnLog("iOutVLen: %d, Bias_VectLenth: %d, iOutVLen: %d, Weight_MatHgt: %d, iInpVLen: %d, Weight_MatWth: %d\n",
                N, bias.iVectLenth, N, weights.iMatHgt, K, weights.iMatWth);
        return kRefused;
    }
    constexpr int kRows = 4;
    parallelFor(threads, (int64_t(N) + kRows - 1) / kRows, int64_t(K) * kRows, [&](int64_t block, int) {
        const auto sum = [&](auto rows, int64_t first) {
            constexpr int R = decltype(rows)::value;
            const float* w = weights.pfMatData + first * K;
            float* y = output.pfImgData + first;
            for (int r = 0; r < R; ++r) y[r] = bias.pfVectData ? bias.pfVectData[first + r] : 0.f;
            input.iImgDims == 1 ? sumVector<R>(input.pfImgData, w, K, y) : sumPlanes<R>(input, w, K, y);
        };
        int64_t first = block * kRows;
        if (first + kRows <= N) return sum(std::integral_constant<int, kRows>(), first);
        for (; first < N; ++first) sum(std::integral_constant<int, 1>(), first);
    });
    return MCNN_OK;
}

void FullyConnectedLayer::readWeights(WeightReader& reader) {
    const McnnTensorSlot &in = input(), &out = output();
    const int32_t rows = out.iImgChnl * out.planeSize(), columns = in.iImgChnl * in.planeSize();
    weights = reader.matrix(rows, columns, [&](int n) {
        mcnnLog("iInpChnl: %d, iOutChnl: %d, iOutHgt: %d, iOutWth: %d, iInpHgt: %d, iInpWth: %d, iKnlSize: %d \n",
                in.iImgChnl, out.iImgChnl, out.iImgHgt, out.iImgWth, in.iImgHgt, in.iImgWth, n);
    });
    bias.iVectLenth = rows;
    if (iBiasTerm == 1)
        bias = reader.vector(rows, [&](int n) { mcnnLog("iOutChnl: %d, iBiasSize: %d \n", out.iImgChnl, n); });
}

uint32_t FullyConnectedLayer::forward(int threads) { return mcFCLayer(input(), weights, bias, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newFullyConnected() { return std::make_unique<FullyConnectedLayer>(); }
