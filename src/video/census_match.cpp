// Searches the shift from the coarsest level to the finest.
#include "video/census_match.h"

#include <algorithm>

#include "video/rectified_patches.h"

namespace {

// Finds by how many whole pixels a block is shifted within a wider strip. Both are turned into
// codes of 25 bits, and the shift with the fewest differing bits wins. The coarsest level tries
// all 17 shifts, each finer one only five around twice the result so far. Pixels must be sampled
// before the search, which fills the codes level by level.
constexpr int kRim = 2;       // half the census window
constexpr int kMargin = 2;    // shifts around the coarser level's result
constexpr int kCostCap = 23;  // of one pixel's 25 bits
constexpr int kMaxShifts = 17;

// Measures the lead over the costlier neighbour, relative to the best cost: 40 beside 50 and 60
// gives 20 / 40 = 0.5. A best cost of 0 can't be divided by and is settled first. Needs at least
// two costs.
float confidenceOf(const int32_t* costs, int count, int best) {
    const int neighbour = best == 0           ? costs[1]
                          : best == count - 1 ? costs[best - 1]
                                              : std::max(costs[best - 1], costs[best + 1]);
    if (costs[best] == 0) return neighbour == 0 ? 0.0f : 1.0f;
    return float(neighbour - costs[best]) / float(costs[best]);
}

}  // namespace

void bkvdDistCensus(DistPatch* patch) {
    const int width = patch->width;
    for (int y = kRim; y < patch->height - kRim; ++y) {
        const uint8_t* centre = patch->pixels.data() + size_t(y) * width;
        uint32_t* codes = patch->codes.data() + size_t(y) * width;
        for (int x = kRim; x < width - kRim; ++x) {
            // Comparing 25 times a pixel with the sum avoids dividing for the mean. A flat window
            // gives code 0, and brightening all pixels by the same amount changes no bit unless
            // values clip.
            uint32_t sum = 0;
            for (int dy = -kRim; dy <= kRim; ++dy)
                for (int dx = -kRim; dx <= kRim; ++dx) sum += centre[x + dy * width + dx];
            uint32_t code = 0;
            for (int dy = kRim; dy >= -kRim; --dy)
                for (int dx = kRim; dx >= -kRim; --dx)
                    if (dx || dy) code = code << 1 | (25u * centre[x + dy * width + dx] > sum);
            codes[x] = code << 1 | (25u * centre[x] > sum);
        }
    }
}

int32_t bkvdDistHammingSearch(const DistPatch& block, const DistPatch& strip, int32_t count, int32_t first,
                              int32_t* costs) {
    for (int shift = 0; shift < count; ++shift) {
        int32_t cost = 0;
        for (int y = kRim; y < block.height - kRim; ++y) {
            const uint32_t* a = block.codes.data() + size_t(y) * block.width;
            // first may be -2, after a shift of 0. As x begins at 2, the lowest column read is
            // then 0, whose codes the census leaves alone.
            const uint32_t* b = strip.codes.data() + size_t(y) * strip.width + (first + shift);
            for (int x = kRim; x < block.width - kRim; ++x) cost += std::min(__builtin_popcount(a[x] ^ b[x]), kCostCap);
        }
        costs[shift] = cost;
    }
    // Among equal costs the smallest shift wins.
    return int32_t(std::min_element(costs, costs + count) - costs);
}

float bkvdDistSearchLevels(DistPatch* templates, DistPatch* strips, int32_t levels, float* confidence) {
    int32_t costs[kMaxShifts];
    int32_t shift = 0;
    for (int level = 0; level < levels; ++level) {
        DistPatch &block = templates[level], &strip = strips[level];
        bkvdDistCensus(&block);
        bkvdDistCensus(&strip);
        const int count = level == 0 ? kMaxShifts : 2 * kMargin + 1;
        // A shift of 5 becomes 10 on the next level, so 8 to 12 are tried; index 3 then makes it
        // 11.
        const int first = level == 0 ? 0 : 2 * shift - kMargin;
        const int best = bkvdDistHammingSearch(block, strip, count, first, costs);
        shift = first + best;
        *confidence = confidenceOf(costs, count, best);
    }
    return float(shift);
}

float bkvdDistCensusMatch(FocusDistContext* context, DistPoint point, float* confidence) {
    bkvdDistRectifyPyramid(context, point);
    return bkvdDistSearchLevels(context->templates, context->strips, context->levels, confidence);
}
