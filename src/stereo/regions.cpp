// Region sums by running totals: two differences a cell, however large its region is.
#include "stereo/regions.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <vector>

#include "stereo/image_filters.h"
#include "stereo/region_volume.h"

namespace {

// Number of cells and sum of their values in one word: a cell weighs 1 in the low bits and its value above them.
// Regions have at most 67 x 67 cells.
constexpr int kValueShift = 13;

struct RegionSum {
    uint32_t word;
    int cells() const { return static_cast<int>(word & ((1u << kValueShift) - 1)); }
    int sum() const { return static_cast<int>(word >> kValueShift); }
};

// Sums over row-first regions whose arms are shortened by a few cells.
class RegionSums {
public:
    // values(y, row) writes the row's values.
    template <class Values>
    RegionSums(ParallelEngine* pool, const SupportArms& arms, int shorten, const Values& values)
        : arms_(arms), shorten_(shorten), cols_(arms.left.cols), totals_(size_t(arms.left.rows + 1) * cols_) {
        const int rows = arms.left.rows;
        std::fill(totals_.data(), totals_.data() + cols_, 0u);
        runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
            std::vector<uint8_t> row(cols_);
            std::vector<uint32_t> before(cols_ + 1);
            for (int y = first; y < end; ++y) {
                values(y, row.data());
                uint32_t total = 0;
                for (int x = 0; x < cols_; ++x) before[x + 1] = total += (uint32_t(row[x]) << kValueShift) + 1;
                sumArms(before.data(), arms.left[y], arms.right[y], total_(y + 1));
            }
        });
        runBands(pool, freeBands(pool, cols_, 64), cols_, 16, [&](int, int first, int end) {
            for (int y = 1; y <= rows; ++y) addRow(total_(y - 1) + first, total_(y) + first, end - first);
        });
    }

    void row(int y, uint32_t* __restrict out) const {
        const uint8_t *up = arms_.up[y], *down = arms_.down[y];
        const uint32_t* total = total_(y);
        for (int x = 0; x < cols_; ++x)
            out[x] = total[x + (shortened(down[x]) + 1) * ptrdiff_t(cols_)] - total[x - shortened(up[x]) * ptrdiff_t(cols_)];
    }

private:
    int shortened(int arm) const { return std::max(arm - shorten_, 0); }
    // Sums of the rows above y. They may wrap: only differences count.
    uint32_t* total_(int y) const { return totals_.data() + size_t(y) * cols_; }

    void sumArms(const uint32_t* before, const uint8_t* left, const uint8_t* right, uint32_t* __restrict out) const {
        for (int x = 0; x < cols_; ++x) out[x] = before[x + shortened(right[x]) + 1] - before[x - shortened(left[x])];
    }
    static void addRow(const uint32_t* above, uint32_t* __restrict row, int count) {
        for (int x = 0; x < count; ++x) row[x] += above[x];
    }

    const SupportArms& arms_;
    int shorten_, cols_;
    Buffer<uint32_t> totals_;
};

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

SupportArms stereoSupportArms(ParallelEngine* pool, const GridImage& image) {
    return growSupportArms(pool, image.channels, {20, 20, 8, 17, 34});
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

cv::Mat_<uint8_t> stereoArmAggregate(ParallelEngine* pool, const cv::Mat_<uint8_t>& gray, const SupportArms& arms) {
    constexpr int kShorten = 2;
    const int rows = gray.rows, cols = gray.cols;
    const RegionSums sums(pool, arms, kShorten, [&](int y, uint8_t* row) {
        stereoXPrefilterRow(gray[mirrored(y - 1, rows)], gray[y], gray[mirrored(y + 1, rows)], row, cols, 31);
        for (int x = 0; x < cols; ++x) {
            const int strength = std::abs(row[x] - 31);
            row[x] = static_cast<uint8_t>(strength < 3 ? 0 : strength);
        }
    });
    cv::Mat_<uint8_t> texture(rows, cols);
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        std::vector<uint32_t> words(cols);
        for (int y = first; y < end; ++y) {
            sums.row(y, words.data());
            uint8_t* out = texture[y];
            for (int x = 0; x < cols; ++x) {
                const RegionSum region = {words[x]};
                // Exact: the sums fit a float, and the quotient is far from rounding up.
                out[x] = static_cast<uint8_t>(static_cast<float>(region.sum() + region.cells() / 2) /
                                              static_cast<float>(region.cells()));
            }
        }
    });
    return texture;
}

void stereoRegionVote(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SupportArms& arms,
                      const DisparityRange& range, int times) {
    for (int i = 0; i < times; ++i) {
        const int middle = middleDisparity(pool, disparity, range);
        const RegionSums far(pool, arms, 0, [&](int y, uint8_t* row) { notAbove(disparity[y], middle, row, disparity.cols); });
        runBands(pool, freeBands(pool, disparity.rows), disparity.rows, 1, [&](int, int first, int end) {
            std::vector<uint32_t> words(disparity.cols);
            for (int y = first; y < end; ++y) {
                far.row(y, words.data());
                voteDown(words.data(), middle, static_cast<int16_t>(16 * (range.dmin - 5)), disparity[y], disparity.cols);
            }
        });
    }
}
