// Local response normalisation, in place: divides each value by a power of the sum of squares around it,
// in the neighbouring channels or in a square window of its own.
#include "nn/layers/optional/lrn.h"

#include <algorithm>
#include <cmath>

#include "nn/layers/values.h"
#include "nn/layers/vector_math.h"
#include "nn/padding.h"
#include "nn/parallel.h"

namespace {

// Each run overwrites the input map with x / (1 + a * sum)^beta, where sum adds up the squares in
// a window around the value. The record's region selects one of two routines, which differ in the
// shape of the window and in how alpha is averaged. Both need the values as they were before the
// division, so squares go to scratch buffers first. Buffers reused from channel to channel are
// split by worker number, so that threads do not write into each other's sums.
constexpr uint32_t kRefused = 322, kNoMemory = 323;

struct LrnLayer final : LrnRecord {
    LrnLayer() { iIsOutPlace = false; }
    uint32_t forward(int threads) override;
};

// x / (1 + a * sum)^beta for values first .. count - 1
void normalisePrecisely(float* x, const float* sums, int32_t first, int32_t count, float a, float beta) {
    // The power is taken in double and rounded once at the end. For x = 2, a = 0.2, sum = 15 and
    // beta = 0.5 the result is 2 / sqrt(4) = 1.
    for (int32_t i = first; i < count; ++i) x[i] = float(x[i] * std::pow(double(a * sums[i] + 1.f), -double(beta)));
}

uint32_t acrossChannels(const LrnLayer& record, int threads) {
    const McnnTensorSlot& map = record.input();
    const int32_t size = map.planeSize(), fours = inFours(size), n = record.iLocalSize;
    const Scratch<float> squares(size_t(map.iImgChnl) * size), sums(size_t(threads) * size);
    if (!squares || !sums) return kNoMemory;
    // The squares of all channels must be ready before the second loop starts, because it
    // overwrites planes whose old values the neighbouring channels still need.
    forChannels(threads, map, 1, [&](int32_t c, int) {
        mapValues(map.plane(c), squares.data() + size_t(c) * size, size, [](float x) { return x * x; });
    });
    const float a = record.fLrnAlpha / float(n), beta = record.fLrnBeta;
    forChannels(threads, map, 64, [&](int32_t c, int worker) {
        float *x = map.plane(c), *sum = sums.data() + size_t(worker) * size;
        // The window is cut at the first and last channel. For n = 5, channel 10 sums 8 to 12 and
        // channel 0 sums 0 to 2; an even n reaches one further down than up, so n = 4 gives 8 to
        // 11.
        const int32_t first = std::max(c - n / 2, 0);
        const int64_t end = std::min<int64_t>(int64_t(c) + n - n / 2, map.iImgChnl);
        std::fill_n(sum, size, 0.f);
        for (int64_t j = first; j < end; ++j)
            for (int32_t i = 0; i < size; ++i) sum[i] += squares[j * size + i];
#pragma omp simd
        // Writes the power as exp(-beta * ln(y)) so that the loop can be vectorised; the values
        // from fours on take the slower exact path.
        for (int32_t i = 0; i < fours; ++i) x[i] = x[i] * mcVecExp(-beta * mcVecLn(a * sum[i] + 1.f));
        normalisePrecisely(x, sum, fours, size, a, beta);
    });
    return MCNN_OK;
}

uint32_t withinChannel(const LrnLayer& record, int threads) {
    const McnnTensorSlot& map = record.input();
    const int32_t H = map.iImgHgt, W = map.iImgWth, size = map.planeSize(), n = record.iLocalSize, half = n / 2;
    const Scratch<float> scratch(size_t(2) * size * threads);
    if (!scratch) return kNoMemory;
    // The divisor is the full window area even at the borders, where fewer squares are summed.
    const float a = record.fLrnAlpha / (float(n) * float(n));
    forChannels(threads, map, 64, [&](int32_t c, int worker) {
        float *x = map.plane(c), *squares = scratch.data() + size_t(2) * size * worker, *sums = squares + size;
        mapValues(x, squares, size, [](float v) { return v * v; });
        std::fill_n(sums, size, 0.f);
        // The part of the window that lies on the plane; beyond it squares count as 0.
        const auto first = [&](int32_t at) { return std::max(at - half, 0); };
        // The sum is formed in 64 bits because a huge n would overflow 32 bits before the limit
        // applies.
        const auto end = [&](int32_t at, int32_t most) {
            return int32_t(std::min<int64_t>(int64_t(at) + n - half, most));
        };
        for (int32_t y = 0; y < H; ++y)
            for (int32_t x0 = 0; x0 < W; ++x0)
                for (int32_t r = first(y); r < end(y, H); ++r)
                    for (int32_t q = first(x0); q < end(x0, W); ++q) sums[y * W + x0] += squares[r * W + q];
        normalisePrecisely(x, sums, 0, size, a, record.fLrnBeta);
    });
    return MCNN_OK;
}

uint32_t mcLrnLayer(const LrnLayer& record, int threads) {
    // Both routines divide by the window size, so zero must not get past here.
    if (record.iLocalSize < 1) return kRefused;
    if (record.enLrnRegion == kAcrossChannels) return acrossChannels(record, threads);
    if (record.enLrnRegion == kWithinChannel) return withinChannel(record, threads);
    return MCNN_OK;
}

uint32_t LrnLayer::forward(int threads) { return mcLrnLayer(*this, threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newLrn() { return std::make_unique<LrnLayer>(); }
