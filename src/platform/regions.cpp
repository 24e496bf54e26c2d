// Flood fill of connected regions, value ranges of maps, and the logarithmic tone curve.
#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/image_ops.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

// A run of filled pixels whose neighbour rows are still to be searched.
struct FloodFillSegment {
    int32_t y, left, right;
    int32_t prevLeft, prevRight;  // the run it was found from
    int32_t dir;                  // y + dir is the row of that run
};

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

uint32_t imgFloodFill(uint8_t* image, int32_t width, int32_t height, int32_t pitch, int32_t seedX, int32_t seedY,
                      uint8_t newValue, FloodFillRegion* region, uint8_t connectivity) {
    if (seedX < 0 || seedX >= width || seedY < 0 || seedY >= height) return QVX_BAD_ARGUMENT;
    const uint8_t seedValue = image[int64_t(seedY) * pitch + seedX];
    if (seedValue == newValue) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const int reach = connectivity == 8 ? 1 : 0;
        FloodFillRegion found = {0, seedX, seedY, seedX, seedY};
        std::vector<FloodFillSegment> pending;

        // Fills the run through (x, y), which has the seed's value, and returns its last column.
        auto fillRun = [&](int x, int y, int prevLeft, int prevRight, int dir) {
            uint8_t* row = image + int64_t(y) * pitch;
            int left = x, right = x;
            while (left > 0 && row[left - 1] == seedValue) --left;
            while (right < width - 1 && row[right + 1] == seedValue) ++right;
            std::fill(row + left, row + right + 1, newValue);
            pending.push_back({y, left, right, prevLeft, prevRight, dir});
            return right;
        };
        fillRun(seedX, seedY, 0, 0, 1);
        pending[0].prevLeft = pending[0].right + 1;  // it came from nowhere: search both sides in full
        pending[0].prevRight = pending[0].right;
        while (!pending.empty()) {
            const FloodFillSegment s = pending.back();
            pending.pop_back();
            found.area += uint32_t(s.right - s.left + 1);
            found.minX = std::min(found.minX, s.left);
            found.maxX = std::max(found.maxX, s.right);
            found.minY = std::min(found.minY, s.y);
            found.maxY = std::max(found.maxY, s.y);
            auto search = [&](int dir, int from, int to) {
                const int y = s.y + dir;
                if (y < 0 || y >= height) return;
                const uint8_t* row = image + int64_t(y) * pitch;
                for (int x = std::max(from, 0); x <= std::min(to, width - 1); ++x)
                    if (row[x] == seedValue) x = fillRun(x, y, s.left, s.right, -dir);
            };
            search(-s.dir, s.left - reach, s.right + reach);
            // On the side it came from, only what sticks out beyond that run can be new.
            search(s.dir, s.left - reach, s.prevLeft - 1);
            search(s.dir, s.prevRight + 1, s.right + reach);
        }
        if (region) *region = found;
        return QVX_OK;
    });
}

void imgHistPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille) {
    Histogram(*map).range(low, high, perMille);
}

void imgHistPercentile(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille) {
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
