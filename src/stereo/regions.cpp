// Region sums by running totals: two differences a cell, however large its region is.
#include "stereo/regions.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <vector>

#include "platform/large_memory.h"
#include "stereo/image_filters.h"
#include "stereo/region_volume.h"
#include "stereo/selection.h"

namespace {

// Number of cells and sum of their values in one word: a cell weighs 1 in the low bits and its value above them.
constexpr int kValueShift = 13;
static_assert((2 * kLongestArm + 1) * (2 * kLongestArm + 1) < 1 << kValueShift);

struct RegionSum {
    uint32_t word;
    int cells() const { return static_cast<int>(word & ((1u << kValueShift) - 1)); }
    int sum() const { return static_cast<int>(word >> kValueShift); }
};

void sumAlongArms(const uint32_t* before, const uint8_t* left, const uint8_t* right, int shorten,
                  uint32_t* __restrict out, int count) {
    for (int x = 0; x < count; ++x)
        out[x] = before[x + std::max(right[x] - shorten, 0) + 1] - before[x - std::max(left[x] - shorten, 0)];
}
void addRow(const uint32_t* above, uint32_t* __restrict row, int count) {
    for (int x = 0; x < count; ++x) row[x] += above[x];
}

// Sums up row-first regions whose arms are shortened by a few cells.
// values(y, row) writes the row's values. use(y, first, end, words) gets the words of a RegionSum for each of the
// columns [first, end) of a row; it may change what values were made from.
template <class Values, class Use>
void sumRegions(ParallelEngine* pool, const SupportArms& arms, int shorten, const Values& values, const Use& use) {
    const int rows = arms.left.rows, cols = arms.left.cols;
    Buffer<uint32_t> totals(size_t(rows + 1) * cols);  // of the rows above; they may wrap: only differences count
    auto total = [&](int y, int x) { return totals.data() + ptrdiff_t(y) * cols + x; };
    std::fill(total(0, 0), total(1, 0), 0u);
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        std::vector<uint8_t> row(cols);
        std::vector<uint32_t> before(cols + 1);
        for (int y = first; y < end; ++y) {
            values(y, row.data());
            uint32_t sum = 0;
            for (int x = 0; x < cols; ++x) before[x + 1] = sum += (uint32_t(row[x]) << kValueShift) + 1;
            sumAlongArms(before.data(), arms.left[y], arms.right[y], shorten, total(y + 1, 0), cols);
        }
    });
    runBands(pool, freeBands(pool, cols, 64), cols, 16, [&](int, int first, int end) {
        for (int y = 1; y <= rows; ++y) addRow(total(y - 1, first), total(y, first), end - first);
        std::vector<uint32_t> words(end - first);
        for (int y = 0; y < rows; ++y) {
            const uint8_t *up = arms.up[y], *down = arms.down[y];
            for (int x = first; x < end; ++x)
                words[x - first] =
                    *total(y + std::max(down[x] - shorten, 0) + 1, x) - *total(y - std::max(up[x] - shorten, 0), x);
            use(y, first, end, words.data());
        }
    });
}

// The values of a byte histogram that cut off perMille of the non-zero bytes at each end; 255 and 0 when there are
// none.
void stereoNonZeroPercentiles(const uint32_t histogram[256], uint32_t* low, uint32_t* high, int perMille) {
    uint64_t count = 0;
    for (int v = 1; v < 256; ++v) count += histogram[v];
    const uint64_t cut = (count * perMille + 500) / 1000;
    *low = 255;
    *high = 0;
    uint64_t seen = 0;
    for (uint32_t v = 1; v < 256 && *low == 255; ++v)
        if ((seen += histogram[v]) > cut) *low = v;
    seen = 0;
    for (uint32_t v = 255; v > 0 && *high == 0; --v)
        if ((seen += histogram[v]) > cut) *high = v;
}

// The disparity (times 16) halfway between the nearest and the farthest ones, 1 % of the cells left out at each end.
// It is found on a scale of 255 steps for the whole range, where 0 is no disparity.
int middleDisparity(ParallelEngine* pool, const cv::Mat_<int16_t>& disparity, const DisparityRange& range) {
    const int span = 16 * range.D, least = 16 * range.dmin;
    std::vector<uint32_t> counts(span);
    std::mutex sum;
    runBands(pool, freeBands(pool, disparity.rows), disparity.rows, 1, [&](int, int first, int end) {
        // Neighbours are mostly equal: four counters a value, so that none waits for the one before.
        std::vector<uint32_t> own(4 * span);
        for (int y = first; y < end; ++y) {
            const int16_t* row = disparity[y];
            for (int x = 0; x < disparity.cols; ++x) ++own[4 * std::max(row[x] - least, 0) + x % 4];
        }
        std::lock_guard<std::mutex> lock(sum);
        for (int i = 0; i < 4 * span; ++i) counts[i / 4] += own[i];
    });
    auto step = [&](int above) { return (above * 255 + span / 2) / span; };
    uint32_t histogram[256] = {};
    for (int k = 1; k < span; ++k) histogram[step(k)] += counts[k];
    uint32_t low, high;
    stereoNonZeroPercentiles(histogram, &low, &high, 10);
    const int middle = static_cast<int>(low) + (static_cast<int>(high) - static_cast<int>(low)) / 2;
    int above = 0;
    while (above + 1 < span && step(above + 1) <= middle) ++above;
    return least + above;
}

void notAbove(const int16_t* disparity, int16_t limit, uint8_t* __restrict out, int count) {
    for (int x = 0; x < count; ++x) out[x] = disparity[x] <= limit;
}

// regions: how many cells around each one there are, and how many of them are far.
void voteDown(const uint32_t* regions, int16_t middle, int16_t mark, int16_t* __restrict disparity, int count) {
    for (int x = 0; x < count; ++x) {
        const RegionSum region = {regions[x]};
        const bool outvoted = 10 * region.sum() > 3 * region.cells();
        disparity[x] = disparity[x] > middle && outvoted ? mark : disparity[x];
    }
}

}  // namespace

SupportArms stereoSupportArms(ParallelEngine* pool, const GridImage& image) {
    SupportArmRule rule;
    rule.edge = 20, rule.near = 20, rule.far = 8;
    rule.nearLength = 17, rule.length = kLongestArm + 1;
    return growSupportArms(pool, image.channels, rule);
}

void stereoCrossAggregate(ParallelEngine* pool, Buffer<uint8_t>& volume, const SupportArms& arms, int D) {
    // A slice of the disparities at a time keeps the totals small; slices don't depend on each other.
    constexpr int kSlice = 16;
    const int cols = arms.left.cols, slices = (D + kSlice - 1) / kSlice;
    runBands(pool, slices, slices, 1, [&](int, int firstSlice, int endSlice) {
        for (int slice = firstSlice; slice < endSlice; ++slice) {
            const int first = slice * kSlice, count = std::min(kSlice, D - first);
            const CostSlice costs = {volume.data() + first, ptrdiff_t(cols) * D, D, count};
            forEachRegion(costs, arms, [&](int y, int x, const uint32_t* sums, int n) {
                storeMeans(sums, n, costs.at(y, x), count);
            });
        }
    });
}

cv::Mat_<uint8_t> stereoRegionTexture(ParallelEngine* pool, const cv::Mat_<uint8_t>& gray, const SupportArms& arms) {
    constexpr int kShorten = 2;
    const int rows = gray.rows, cols = gray.cols;
    auto strengths = [&](int y, uint8_t* row) {
        stereoXPrefilterRow(gray[mirrored(y - 1, rows)], gray[y], gray[mirrored(y + 1, rows)], row, cols, 31);
        for (int x = 0; x < cols; ++x) {
            const int strength = std::abs(row[x] - 31);
            row[x] = static_cast<uint8_t>(strength < 3 ? 0 : strength);
        }
    };
    cv::Mat_<uint8_t> texture = newImage(gray.size(), CV_8U);
    sumRegions(pool, arms, kShorten, strengths, [&](int y, int first, int end, const uint32_t* words) {
        uint8_t* out = texture[y] + first;
        for (int i = 0; i < end - first; ++i) {
            const RegionSum region = {words[i]};
            // Exact: the sums fit a float, and the quotient is far from rounding up.
            out[i] = static_cast<uint8_t>(static_cast<float>(region.sum() + region.cells() / 2) /
                                          static_cast<float>(region.cells()));
        }
    });
    return texture;
}

void stereoRegionVote(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SupportArms& arms,
                      const DisparityRange& range, int times) {
    const int16_t mark = markOf(kOutvoted, range.dmin);
    for (int i = 0; i < times; ++i) {
        const auto middle = static_cast<int16_t>(middleDisparity(pool, disparity, range));
        sumRegions(
            pool, arms, 0, [&](int y, uint8_t* row) { notAbove(disparity[y], middle, row, disparity.cols); },
            [&](int y, int first, int end, const uint32_t* words) {
                voteDown(words, middle, mark, disparity[y] + first, end - first);
            });
    }
}
