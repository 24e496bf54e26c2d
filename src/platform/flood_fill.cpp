// Fills runs of a row, and looks for their continuation in the rows above and below.
#include "platform/flood_fill.h"

#include <algorithm>
#include <vector>

#include "platform/status.h"

namespace {

// A run of filled pixels whose neighbour rows are still to be searched.
struct FloodFillSegment {
    int32_t y, left, right;
    int32_t prevLeft, prevRight;  // the run it was found from
    int32_t dir;                  // y + dir is the row of that run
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
