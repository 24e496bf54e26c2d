// One row at a time, and of it one of the nine neighbours at a time.
#include "kestrix/depth_map_estimator/temporal_blend.h"

#include <algorithm>
#include <cstdlib>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr float kStrangers = 9.f / (40 + 15);  // weights of nine neighbours, each 40 levels apart from the block

using Channels = cv::Mat_<uint8_t>[3];

void split(const uint8_t* image, int width, int height, Channels& channels) {
    cv::split(cv::Mat(height, width, CV_8UC3, const_cast<uint8_t*>(image)), channels);
}

// Adds one neighbour of each block, weighted by how near its colour is.
void addNeighbour(const uint8_t* const now[3], const uint8_t* const then[3], const uint8_t* map, int count,
                  float* __restrict weights, float* __restrict values) {
    const uint8_t *a0 = now[0], *a1 = now[1], *a2 = now[2], *b0 = then[0], *b1 = then[1], *b2 = then[2];
    for (int x = 0; x < count; ++x) {
        const int apart = std::abs(a0[x] - b0[x]) + std::abs(a1[x] - b1[x]) + std::abs(a2[x] - b2[x]);
        const float weight = 1.f / float(apart + 15);
        weights[x] += weight;
        values[x] += weight * float(map[x]);
    }
}

void mix(const float* weights, const float* values, float newMapShare, int count, uint8_t* __restrict map) {
    for (int x = 0; x < count; ++x) {
        const float value = map[x], mean = values[x] / std::max(weights[x], kStrangers);
        const float mixed = value + (1 - newMapShare) * (mean - value);
        const int whole = int(mixed), rounded = whole + (mixed - float(whole) >= 0.5f ? 1 : 0);
        // Something else was there: it moved.
        map[x] = uint8_t(weights[x] < kStrangers ? int(value) : rounded);
    }
}

}  // namespace

void kxTemporalBlend(uint8_t* map, const uint8_t* colour, const uint8_t* previousMap, const uint8_t* previousColour,
                     int32_t gridWidth, int32_t gridHeight, float shiftX, float shiftY, float newMapShare) {
    // Further than the grid reaches is all the same.
    const int dx = std::clamp(saturateToInt<int32_t>(shiftX), -gridWidth - 2, gridWidth + 2);
    const int dy = std::clamp(saturateToInt<int32_t>(shiftY), -gridHeight - 2, gridHeight + 2);
    guarded([&] {
        Channels now, then;
        split(colour, gridWidth, gridHeight, now);
        split(previousColour, gridWidth, gridHeight, then);
        std::vector<float> weights(gridWidth), values(gridWidth);
        for (int y = 0; y < gridHeight; ++y, map += gridWidth) {
            std::fill(weights.begin(), weights.end(), 0.f);
            std::fill(values.begin(), values.end(), 0.f);
            for (int row = std::max(y - dy - 1, 0); row <= std::min(y - dy + 1, gridHeight - 1); ++row)
                for (int by = -dx - 1; by <= -dx + 1; ++by) {
                    const int first = std::max(-by, 0), count = std::min(gridWidth, gridWidth - by) - first;
                    if (count < 1) continue;
                    const uint8_t *here[3], *there[3];
                    for (int c = 0; c < 3; ++c) {
                        here[c] = now[c][y] + first;
                        there[c] = then[c][row] + first + by;
                    }
                    addNeighbour(here, there, previousMap + ptrdiff_t(row) * gridWidth + first + by, count,
                                 &weights[first], &values[first]);
                }
            mix(weights.data(), values.data(), newMapShare, gridWidth, map);
        }
        return QVX_OK;
    });
}
