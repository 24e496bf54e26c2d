// Works tile by tile and depth by depth: the median reaches a depth where most of the window does. A tile of a refined
// map has few depths, and counting one of them in all windows takes a handful of vector additions.
#include "depth/map_median.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int kRadius = 3, kSide = 2 * kRadius + 1, kHalf = kSide * kSide / 2;
constexpr int kCols = 32, kRows = 16;  // of a tile
constexpr int kPitch = 64;             // holds a tile's row with what its windows reach

struct Tile {
    alignas(64) uint8_t in[kRows + 2 * kRadius][kPitch];
    alignas(64) uint8_t out[kRows][kCols];

    void load(const cv::Mat& map, int x0, int y0) {
        for (int y = 0; y < kRows + 2 * kRadius; ++y) {
            const uint8_t* row = map.ptr<uint8_t>(std::clamp(y0 + y - kRadius, 0, map.rows - 1));
            const int left = x0 - kRadius, right = left + kPitch;
            const int first = std::max(left, 0), end = std::min(right, map.cols);
            std::memset(in[y], row[0], first - left);
            std::memcpy(in[y] + first - left, row + first, end - first);
            std::memset(in[y] + end - left, row[map.cols - 1], right - end);
        }
    }

    // Adds `step` wherever most of the window is at least `depth`.
    void raise(uint8_t depth, uint8_t step) {
        alignas(64) uint8_t reached[kPitch] = {};  // in the window's rows of each column
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kPitch; ++x) reached[x] += in[y][x] >= depth;
        for (int y = 0; y < kRows; ++y) {
            for (int x = 0; x < kCols; ++x) {
                uint8_t count = 0;
                for (int i = 0; i < kSide; ++i) count += reached[x + i];
                out[y][x] += count > kHalf ? step : 0;
            }
            if (y + 1 == kRows) break;
            for (int x = 0; x < kPitch; ++x) reached[x] += (in[y + kSide][x] >= depth) - (in[y][x] >= depth);
        }
    }

    void filter() {
        bool occurs[256] = {};
        for (const auto& row : in)
            for (int x = 0; x < kCols + 2 * kRadius; ++x) occurs[row[x]] = true;
        int depth = 0;
        while (!occurs[depth]) ++depth;
        std::memset(out, depth, sizeof out);
        for (int next = depth + 1; next < 256; ++next) {
            if (!occurs[next]) continue;
            raise(static_cast<uint8_t>(next), static_cast<uint8_t>(next - depth));
            depth = next;
        }
    }
};

}  // namespace

void dispMapMedian(ParallelEngine* pool, const cv::Mat& in, cv::Mat* out) {
    runBands(pool, freeBands(pool, in.rows, kRows), in.rows, kRows, [&](int, int first, int end) {
        Tile tile;
        for (int y0 = first; y0 < end; y0 += kRows)
            for (int x0 = 0; x0 < in.cols; x0 += kCols) {
                tile.load(in, x0, y0);
                tile.filter();
                for (int y = 0; y < std::min(kRows, end - y0); ++y)
                    std::memcpy(out->ptr<uint8_t>(y0 + y) + x0, tile.out[y], std::min(kCols, in.cols - x0));
            }
    });
}
