// Highlights, and the weights that turn them into bright discs.
#include "render/highlight.h"

#include <algorithm>
#include <atomic>

#include "platform/numeric.h"
#include "render/work_image.h"

namespace {

// Marks the bright pixels of a luma plane and turns the marks into weights for averaging. The
// highlight map holds a strength for each pixel near white, in a band that widens with the
// picture's mean brightness. The weight map then looks up a gain by ramp and highlight value,
// multiplies the base weight by it, and caps the result by the size of the largest disc.
constexpr int kRamps = 19;  // ramp values with a gain above 1

// Gain = 1 + (highlight * slope + offset) / 65536.
constexpr int32_t kSlope[kRamps] = {23046, 21685, 20233, 18725, 17459, 16234, 15102, 13902, 12642, 11350,
                                    10214, 8897,  7604,  6343,  5150,  4005,  2960,  1919,  815};
constexpr int32_t kOffset[kRamps] = {680, 460, 1260, 9257, 4480, 550, 256, 1916, 256, 700,
                                     760, 800, 672,  2016, 856,  360, 384, 200,  256};

HighlightGains makeGains() {
    HighlightGains gains;
    // Each offset is below 65536, so highlight 0 has gain 1 at every ramp. Highlight 255 has gain
    // 90 at ramp 0 and 4 at ramp 18.
    for (int a = 0; a < 128; ++a)
        for (int h = 0; h < 256; ++h)
            gains[size_t(a)][size_t(h)] = uint8_t(a < kRamps ? 1 + ((h * kSlope[a] + kOffset[a]) >> 16) : 1);
    return gains;
}

// Of every second row and column.
int32_t sampledMean(ParallelEngine* pool, const cv::Mat& luma) {
    std::atomic<uint64_t> sum{0};
    forRows(pool, (luma.rows + 1) / 2, [&](int y) {
        const uint8_t* p = luma.ptr(2 * y);
        uint32_t row = 0;
        for (int x = 0; x < luma.cols; x += 2) row += p[x];
        sum += row;
    });
    const uint64_t count = luma.total() / 4;
    return count ? int32_t(sum / count) : 0;
}

}  // namespace

const HighlightGains& highlightGains() {
    static const HighlightGains gains = makeGains();
    return gains;
}

// Keeps largestDisc weights times 255 within a signed 32-bit sum, and a weight within 16 bits:
// 1000 gives 8421, and 257 or less gives 32767. Without a disc the cap is 0, and so is every
// weight made with it.
int32_t weightCap(uint32_t largestDisc) {
    return std::min(largestDisc ? int32_t(2147483647u / (largestDisc * 255u)) : 0, 32767);
}

void bokehHighlightMap(ParallelEngine* pool, const cv::Mat& luma, int32_t band, int32_t gain, cv::Mat& out) {
    const float brightness = float(std::max(sampledMean(pool, luma), 100)) / 100.0f - 1.0f;
    // Up to a mean of 100, band is a percentage of the 255 levels: 20 gives 51. At a mean of 150
    // it is twice as wide, 102.
    const int32_t width = saturateToInt<int32_t>(float(255 * band) / (100.0f / (2.0f * brightness + 1.0f)));

    uint8_t table[256] = {};
    for (int i = 0; i < 256 && width > 0; ++i) {
        // With width 51 and gain 200, level 204 gets 0, level 230 a share of 65 and the value 101,
        // and white the full 200. A width of 0 skips the loop, and with it the division.
        const int32_t share = (std::max(i + width - 255, 0) << 14) / width >> 7;  // 128 at white
        table[i] = uint8_t((share * gain) >> 7);
    }
    forRows(pool, luma.rows, [&](int y) {
        const uint8_t* p = luma.ptr(y);
        uint8_t* o = out.ptr(y);
        std::fill_n(o, luma.cols, 0);
        constexpr int kChunk = 32;  // most have no highlight
        for (int from = 0; from < luma.cols; from += kChunk) {
            const int end = std::min(from + kChunk, luma.cols);
            uint8_t most = 0;
            for (int x = from; x < end; ++x) most = std::max(most, p[x]);
            if (!table[most]) continue;
            for (int x = from; x < end; ++x) o[x] = table[p[x]];
        }
    });
}

void bokehApertureWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                            const cv::Mat& complement, cv::Mat& weights, cv::Mat& overflow, uint32_t largestDisc) {
    const int32_t cap = weightCap(largestDisc);
    const HighlightGains& gain = highlightGains();
    forRows(pool, weights.rows, [&](int y) {
        const uint8_t *a = ramp.ptr(y), *h = highlight.ptr(y), *c = complement.ptr(y);
        int16_t* w = weights.ptr<int16_t>(y);
        uint8_t* o = overflow.ptr(y);
        for (int x = 0; x < weights.cols; ++x) w[x] = int16_t(std::min(127 - c[x], cap));
        // overflow may be the highlight plane itself. Clearing it then would erase the marks
        // before they are read; the pixels that the loop below passes over are 0 already.
        if (o != h) std::fill_n(o, weights.cols, 0);
        // Few pixels are highlights, and only those have a gain above 1.
        for (int x = 0; (x = nextSet(h, x, weights.cols)) < weights.cols; ++x) {
            const int32_t weight = std::min(gain[a[x]][h[x]] * (127 - c[x]), cap);
            w[x] = int16_t(weight);
            o[x] = weight > 255 ? 255 : 0;
        }
    });
}
