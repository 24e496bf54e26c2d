// Counts the values of a map, and draws tone curves.
#include "platform/tones.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric.h"

namespace {

struct Histogram {
    uint32_t count[256] = {};

    // Every second row and column.
    explicit Histogram(const cv::Mat& map) {
        for (int y = 0; y < map.rows / 2; ++y) {
            const uint8_t* row = map.ptr(2 * y);
            for (int x = 0; x < map.cols / 2; ++x) ++count[row[2 * x]];
        }
    }

    void range(uint32_t* low, uint32_t* high, int perMille) const {
        uint32_t total = 0;
        for (uint32_t c : count) total += c;
        const uint32_t skip = (total * uint32_t(std::clamp(perMille, 0, 100)) + 500) / 1000;
        uint32_t above = 0, below = 0;
        *high = 255;
        while (*high > 0 && (above += count[*high]) <= skip) --*high;
        *low = 0;
        while (*low < 255 && (below += count[*low]) <= skip) ++*low;
    }
};

}  // namespace

void imgHistPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille) {
    Histogram(*map).range(low, high, perMille);
}

void imgKnownPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille) {
    Histogram histogram(*map);
    histogram.count[0] = 0;
    histogram.range(low, high, perMille);
}

void imgLogToneLut(uint8_t lut[256], double gain, double whitePoint) {
    for (int v = 0; v < 256; ++v) {
        if (!(gain > 1)) {
            lut[v] = uint8_t(v);
            continue;
        }
        const double lifted = std::log((255 / whitePoint) * ((gain - 1) * (v / 255.0)) + 1) / std::log(gain);
        lut[v] = saturateToInt<uint8_t>(lifted * 255 + 0.5);
    }
    if (gain > 1) lut[0] = lut[1];
}
