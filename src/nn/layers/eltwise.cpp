// Eltwise: combines tensors value by value, or applies one coefficient to each channel.
#include "nn/layers/eltwise.h"

#include "nn/layers/values.h"
#include "nn/padding.h"
#include "nn/parallel.h"

namespace {

// Merges several tensors into one by product, sum or maximum, or scales or shifts the channels of
// a single one. mcEltwise checks the operation and the tensor sizes, then sends the per-channel
// operations to mcEltwiseChnl. For the others each channel is folded from the first input to the
// last, with the output plane holding the result so far.
constexpr uint32_t kRefused = 260;

struct EltwiseLayer final : EltwiseRecord {
    void checkOutput() override { checkSameSize("ELT Feature-Map Size Err!\n"); }
    uint32_t forward(int threads) override;
};

// out = function(a, b). a may be out.
template <class Function>
void combine(const float* a, const float* b, float* out, int32_t count, const Function& function) {
#pragma omp simd
    for (int32_t i = 0; i < count; ++i) out[i] = function(a[i], b[i]);
}

// A comparison with NaN is false, so a NaN in a is kept while one in b is passed over.
float maximum(float a, float b) { return a < b ? b : a; }
float product(float a, float b) { return a * b; }

void mcEltwiseSum(const float* a, const float* b, float* out, int32_t count, const McnnVector& stInpCoef, size_t i) {
    if (!stInpCoef.pfVectData) return combine(a, b, out, count, [](float x, float y) { return x + y; });
    // a is the first input, or the sum so far.
    const float first = i == 1 ? stInpCoef.pfVectData[0] : 1.f, second = stInpCoef.pfVectData[i];
    // The first coefficient must apply just once. With 2, 3 and 4 the first pass gives 2x + 3y,
    // and the second adds 4z to that sum, multiplied by 1.
    combine(a, b, out, count, [=](float x, float y) { return first * x + second * y; });
}

// Smaller inputs lie in the middle of the output; their edge values reach out to its borders.
void mcEltwiseProd(const float* a, const float* b, const McnnTensorSlot& size, float* out, const McnnTensorSlot& output,
                   float* row) {
    const int32_t width = output.iImgWth;
    if (size.sameSize(output)) return combine(a, b, out, output.planeSize(), product);
    if (size.planeSize() == 1)
        return mapValues(a, out, output.planeSize(), [factor = b[0]](float x) { return x * factor; });
    const BorderedPlane bordered{b, size.iImgHgt, size.iImgWth, true, 0.f};
    // An odd difference leaves the smaller half above and to the left: 3 rows within 6 start at
    // row 1, with one row before them and two after.
    const int32_t top = (output.iImgHgt - size.iImgHgt) / 2, left = (width - size.iImgWth) / 2;
    for (int32_t y = 0; y < output.iImgHgt; ++y, a += width, out += width) {
        bordered.copyRows(y - top, 1, -left, 1, width, row);
        combine(a, row, out, width, product);
    }
}

uint32_t mcEltwiseChnl(const EltwiseLayer& layer, int threads) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    // Each output channel reads its own coefficient below, so the counts must agree before the
    // loop starts.
    if (layer.stInpCoef.iVectLenth != out.iImgChnl) {
        mcnnLog("iVectLenth: %d, iImgChnl: %d", layer.stInpCoef.iVectLenth, out.iImgChnl);
        return kRefused;
    }
    forChannels(threads, out, 1, [&](int32_t c, int) {
        const float k = layer.stInpCoef.pfVectData[c];
        const float* from = in.plane(c);
        float* to = out.plane(c);
        if (layer.enEltOp == kChannelFactor)
            mapValues(from, to, out.planeSize(), [=](float x) { return k * x; });
        else
            mapValues(from, to, out.planeSize(), [=](float x) { return k + x; });
    });
    return MCNN_OK;
}

uint32_t mcEltwise(const EltwiseLayer& layer, int threads) {
    const McnnTensorSlot& output = layer.output();
    const size_t inputs = layer.pstInpTens.size();
    const bool perChannel = layer.enEltOp == kChannelFactor || layer.enEltOp == kChannelTerm;
    // The operations known only to the GPU, as well as kUnknownOp, are numbered above
    // kChannelTerm, so this one comparison refuses them all.
    if (layer.enEltOp > kChannelTerm) {
        mcnnLog("op_elewize not supported  \n");
        return kRefused;
    }
    if (perChannel ? inputs != 1 : inputs < 2) return kRefused;
    for (const McnnTensorSlot& in : layer.pstInpTens) {
        if (in.sameSize(output)) continue;
        if (layer.enEltOp != kProduct || in.iImgChnl != output.iImgChnl) return kRefused;
        if (in.iImgHgt > output.iImgHgt || in.iImgWth > output.iImgWth) return 292;
    }
    if (perChannel) return mcEltwiseChnl(layer, threads);

    // Each worker builds its widened rows in a strip of its own, one output row long, so that
    // threads do not overwrite each other's.
    const Scratch<float> rows(size_t(output.iImgWth) * threads);
    if (!rows) return 290;
    forChannels(threads, output, int64_t(inputs), [&](int32_t c, int worker) {
        const int32_t count = output.planeSize();
        float* out = output.plane(c);
        const float* a = layer.input(0).plane(c);
        // From the second round on a is the output itself: three inputs give out = f(in0, in1),
        // then out = f(out, in2).
        for (size_t i = 1; i < inputs; ++i, a = out) {
            const float* b = layer.input(i).plane(c);
            switch (layer.enEltOp) {
                case kProduct:
                    mcEltwiseProd(a, b, layer.input(i), out, output, rows.data() + size_t(worker) * output.iImgWth);
                    break;
                case kSum: mcEltwiseSum(a, b, out, count, layer.stInpCoef, i); break;
                case kMaximum: combine(a, b, out, count, maximum); break;
            }
        }
    });
    return MCNN_OK;
}

uint32_t EltwiseLayer::forward(int threads) { return mcEltwise(*this, threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newEltwise() { return std::make_unique<EltwiseLayer>(); }
