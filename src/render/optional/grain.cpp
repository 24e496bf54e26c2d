// Puts fine detail or drawn grain back into the blurred picture.
#include "render/optional/grain.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "platform/box_mean.h"
#include "platform/numeric.h"
#include "render/optional/smooth.h"
#include "render/work_image.h"

namespace {

// Adds signed changes to the blurred luma, either the photograph's own small deviations from its
// local mean or random grain. Grain starts as a sorted pool of normally distributed samples, which
// shuffled tables pick from at offsets that depend on the row and the source pixels. The drawn
// plane is filtered, brought to full size with wrapped borders and added as its distance from this
// neutral value. Tables are built once and then only read, and the generator restarts in each
// band, so the same input gives the same grain.
constexpr int kNeutral = 128;

// ---- Random numbers ----------------------------------------------------------------------------------------

// Every value below `values` equally often, in a fixed random order that starts with the two given ones.
template <class T, size_t N>
std::array<T, N> shuffled(size_t values, T first, T second) {
    std::array<T, N> table;
    for (size_t i = 0; i < N; ++i) table[i] = T(i % values);
    uint32_t state = 0x9E3779B9;
    // A Fisher-Yates shuffle. The upper half of the 64-bit product scales the state to 0 to i
    // without a division.
    for (size_t i = N - 1; i > 0; --i) {
        state = state * 1664525 + 1013904223;
        std::swap(table[i], table[(uint64_t(state) * (i + 1)) >> 32]);
    }
    // Both values must occur in the table, or the search would end past it. The second search
    // starts at 1 so that it leaves the first value in place.
    std::swap(table[0], *std::find(table.begin(), table.end(), first));
    std::swap(table[1], *std::find(table.begin() + 1, table.end(), second));
    return table;
}

const std::array<uint16_t, 8192>& grainUniformTable() {  // 0 to 4095
    static const auto table = shuffled<uint16_t, 8192>(4096, 2052, 3757);
    return table;
}

const std::array<int16_t, 32768>& grainGateTable() {  // 0 to 32766
    // 32767 values fill 32768 places, so 0 comes twice.
    static const auto table = shuffled<int16_t, 32768>(32767, 3568, 849);
    return table;
}

constexpr uint32_t kMultiplier = 0xF83F630A;

// Multiply with carry: the low half is the number, the high half the carry. The sum fits 64 bits.
// A state of 0 would stay 0, so callers must start with another.
uint64_t nextState(uint64_t s) { return uint64_t(uint32_t(s)) * kMultiplier + (s >> 32); }

// 0 is replaced because its product would be 0 again.
uint32_t hash(uint32_t v) { return (v ? v : 0xFFFFFFFF) * kMultiplier; }

// ---- Grain -------------------------------------------------------------------------------------------------

float normalDistribution(float x) {
    // The series x + x^3/3 + x^5/15 and so on, times the normal density, gives the area between 0
    // and x. Each term follows from the last by x * x / k.
    float term = x, sum = x;
    for (int k = 3; k <= 201; k += 2) {
        term = term * x * x / float(k);
        sum += term;
    }
    return 0.5f + 0.3989423f * std::exp(-x * x / 2) * sum;
}

// About 2250 grain values that together have the wanted standard deviation.
std::vector<uint8_t> samplePool(float sigma) {
    const int reach = int(3 * sigma + 0.5f);
    std::vector<int> count(size_t(reach) + 1);
    float upper = normalDistribution(0.5f / sigma);
    for (int i = 0; i <= reach; ++i) {
        const float lower = normalDistribution((-float(i) - 0.5f) / sigma);
        // The share of the bell curve within half a level of i, used for both signs. For sigma 1
        // the counts are 862, 544, 136 and 13, together 862 + 2 * 693 = 2248 samples.
        count[size_t(i)] = int((upper - lower) * 2250 + 0.5f);
        upper = lower;
    }
    std::vector<uint8_t> pool;
    for (int i = -reach; i <= reach; ++i)
        pool.insert(pool.end(), size_t(count[size_t(std::abs(i))]), uint8_t(kNeutral + i));
    return pool;
}

// seedStep: rows of the photograph to one of the grain.
void drawGrain(ParallelEngine* pool, const cv::Mat& srcY, int seedStep, float sigma, float sparsity, cv::Mat& grain) {
    const std::vector<uint8_t> samples = samplePool(sigma);
    const float scale = float(samples.size()) / 4096.0f;
    // The share of pixels without grain: 0.75 gives 24575, which leaves the 8191 table values
    // above it, a quarter, open.
    const int gate = int(sparsity * 32767 + 0.5f);
    // The band count is fixed because each band starts its own random sequence; another count
    // would draw other grain.
    runBands(pool, 8, grain.rows, 1, [&](int, int first, int end) {
        const uint8_t start = *srcY.ptr(first * seedStep);
        uint64_t state = start ? start : 0xFFFFFFFF;
        for (int y = first; y < end; ++y) {
            const uint8_t* seed = srcY.ptr(y * seedStep);
            const uint64_t one = nextState(state), two = nextState(one);
            state = two;
            // The remainder keeps offset + cols inside the table. It needs cols below 8192, which
            // the caller checks.
            const uint16_t* uniform =
                grainUniformTable().data() + hash(uint32_t(one) + seed[0]) % uint32_t(8192 - grain.cols);
            const int16_t* open =
                grainGateTable().data() + hash(uint32_t(two) + seed[1]) % uint32_t(32768 - grain.cols);
            uint8_t* o = grain.ptr(y);
            // The index stays inside the pool only because that holds more than 2048 samples: with
            // 2248, the largest uniform value 4095 gives 2247.95, so 2247.
            for (int x = 0; x < grain.cols; ++x)
                o[x] = open[x] > gate ? samples[size_t(scale * float(uniform[x]) + 0.5f)] : uint8_t(kNeutral);
        }
    });
}

// Two phases: the sample before an output's place and the one at it, or that one and the next.
struct Taps {
    int before, here, after;
};
// Each phase adds up to 512, so flat areas keep their value. The negative tap sharpens; the second
// phase lies between two samples.
constexpr Taps kPhases[2] = {{-93, 605, 0}, {0, 162, 350}};

template <int Scale>
void resample(ParallelEngine* pool, const cv::Mat& in, cv::Mat& out) {
    const int rows = in.rows, cols = in.cols;
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        // One spare place at each end takes the wrapped neighbours, so the inner loop needs no
        // border case.
        std::vector<int32_t> line(size_t(cols) + 2);
        int32_t* const v = line.data() + 1;
        for (int y = first; y < end; ++y) {
            const uint8_t *before = in.ptr((y + rows - 1) % rows), *here = in.ptr(y), *after = in.ptr((y + 1) % rows);
            for (int phase = 0; phase < Scale; ++phase) {
                const Taps& t = kPhases[phase];
                for (int x = 0; x < cols; ++x)
                    v[x] = 512 * kNeutral + t.before * before[x] + t.here * here[x] + t.after * after[x];
                v[-1] = v[cols - 1];
                v[cols] = v[0];
                uint8_t* o = out.ptr(Scale * y + phase);
                for (int x = 0; x < cols; ++x)
                    for (int p = 0; p < Scale; ++p) {
                        const Taps& h = kPhases[p];
                        const int32_t sum = h.before * v[x - 1] + h.here * v[x] + h.after * v[x + 1];
                        o[Scale * x + p] = clampToByte(kNeutral + ((sum - (kNeutral << 19)) >> 18));
                    }
            }
        }
    });
}

}  // namespace

void bokehGrainResample(ParallelEngine* pool, const cv::Mat& in, cv::Mat& out) { resample<1>(pool, in, out); }
void bokehGrainUpsample2x(ParallelEngine* pool, const cv::Mat& in, cv::Mat& out) { resample<2>(pool, in, out); }

void bokehGaussianStep(ParallelEngine* pool, const RenderSettings& s, const cv::Mat& srcY, cv::Mat& dstY,
                       const cv::Mat& levelMap, const cv::Mat& edgeMap, int levelRef) {
    // 1 for a levelRef up to 2, otherwise 2.
    const int minLevel = std::min((std::max(levelRef, 2) + 1) / 2, 2);
    // dst += change(x, y), where it applies.
    auto add = [&](bool everywhere, auto&& change) {
        forRows(pool, dstY.rows, [&](int y) {
            const uint8_t *level = levelMap.ptr(y / 2), *edge = edgeMap.ptr(y / 2);
            uint8_t* o = dstY.ptr(y);
            for (int x = 0; x < dstY.cols; ++x)
                if (everywhere || edge[x / 2] || level[x / 2] >= minLevel) o[x] = clampToByte(o[x] + change(x, y));
        });
    };

    if (s.grainMode == 1 && s.detailLimit >= 1 && s.detailRadius >= 1) {
        WorkImage smooth(nullptr, srcY.rows, srcY.cols, CV_8U);
        boxMean(pool, srcY, smooth, s.detailRadius);
        add(false, [&](int x, int y) {
            const int detail = srcY.ptr(y)[x] - smooth.ptr(y)[x];
            // Larger differences are dropped, not clamped, so that strong edges don't return as
            // outlines: with a limit of 4, 3 is added and 5 is not.
            return std::abs(detail) <= s.detailLimit ? detail : 0;
        });
    }
    // Below a sixth of a level all grain rounds to nothing.
    if (s.grainMode == 2 && s.grainSigma >= 1.0f / 6 && s.grainSigma <= 20 && s.grainSparsity >= 0 &&
        s.grainSparsity < 1) {
        const int scale = s.layoutMode == 1 ? 1 : 2;
        const int rows = srcY.rows / scale, cols = srcY.cols / scale;
        // From 8192 columns on, a row no longer fits the uniform table, so no grain is added.
        if (cols >= int(grainUniformTable().size())) return;
        WorkImage drawn(nullptr, rows, cols, CV_8U), filtered(nullptr, rows, cols, CV_8U);
        drawGrain(pool, srcY, scale, s.grainSigma, s.grainSparsity, drawn);
        using Filter = void (*)(ParallelEngine*, const cv::Mat&, cv::Mat&);
        constexpr Filter filters[] = {copyImage, bokehMedian3, bokehMedian5, bokehSmooth3x3};
        // Any setting outside 1 to 3 copies. The filters read neighbours, hence separate source
        // and result.
        filters[s.grainFilter >= 1 && s.grainFilter <= 3 ? s.grainFilter : 0](pool, drawn, filtered);
        WorkImage grain(nullptr, rows * scale, cols * scale, CV_8U);
        (scale == 1 ? bokehGrainResample : bokehGrainUpsample2x)(pool, filtered, grain);
        add(s.grainEverywhere, [&](int x, int y) { return grain.ptr(y)[x] - kNeutral; });
    }
}
