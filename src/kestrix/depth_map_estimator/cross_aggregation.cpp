// Region means from running sums, so that a block costs the same whatever the size of its region.
#include "kestrix/depth_map_estimator/cross_aggregation.h"

#include <algorithm>
#include <opencv2/core.hpp>

#include "core/support_arms.h"
#include "kestrix/depth_map_estimator/worker_scratch.h"
#include "platform/status.h"

namespace {

// Averages each block's costs over a region of similar colour, in two passes of running sums.
// kxSupportArms measures the arms, kxCrossAggregateH sums the costs between a block's left and
// right arms and notes how many blocks these are, and kxCrossAggregateV adds such sums from the up
// arm to the down arm and divides by the number of blocks. The order is fixed: the second pass
// overwrites the costs that the first one reads, and needs sums and widths from rows above and
// below.
constexpr int kColourThreshold = 12, kLongestArm = 127;
constexpr int kStep = 16;  // D is a multiple of this

// 65536 / n, rounded.
inline uint32_t reciprocal(uint32_t n) { return (65536 + n / 2) / n; }

}  // namespace

void kxSupportArms(const uint8_t* image, int32_t width, int32_t height, uint8_t* arms, int32_t maxArm,
                   int32_t threshold, int32_t firstRow, int32_t endRow) {
    cv::Mat_<uint8_t> channels[3];
    cv::split(cv::Mat(height, width, CV_8UC3, const_cast<uint8_t*>(image)), channels);
    // A difference equal to the threshold still belongs to the arm, so the limit is one more: 12
    // becomes 13. Above 256 it would change nothing, as bytes differ by 255 at most.
    const int limit = std::clamp(threshold + 1, 1, 256);
    SupportArmRule rule;
    rule.edge = 256, rule.near = rule.far = limit;
    rule.nearLength = 0, rule.length = std::min(maxArm, 254) + 1;
    const SupportArms grown = growSupportArms(nullptr, channels, rule);
    // Here arms begins with the entries of firstRow, while the two passes index it from the grid's
    // first block.
    for (int y = firstRow; y < endRow; ++y) {
        const uint8_t *left = grown.left[y], *right = grown.right[y], *up = grown.up[y], *down = grown.down[y];
        for (int x = 0; x < width; ++x, arms += 4) {
            arms[0] = left[x];
            arms[1] = right[x];
            arms[2] = up[x];
            arms[3] = down[x];
        }
    }
}

void kxCrossAggregateH(uint16_t* prefix, const uint8_t* costs, uint16_t* sums, const uint8_t* arms,
                       uint32_t* windowWidths, int32_t D, int32_t gridWidth, int32_t firstRow, int32_t endRow) {
    prefix += size_t(firstRow) * (gridWidth + 1) * D;
    // Each row reuses these entries. The first D stay 0, because the sums are written from x + 1
    // on.
    std::fill_n(prefix, D, uint16_t(0));
    for (int y = firstRow; y < endRow; ++y) {
        const size_t row = size_t(y) * gridWidth;
        const uint8_t* in = costs + row * D;
        for (int x = 0; x < gridWidth; ++x)
            for (int k = 0; k < D; k += kStep) {
                const uint16_t* before = prefix + size_t(x) * D + k;
                uint16_t* __restrict after = prefix + size_t(x + 1) * D + k;
                const uint8_t* cost = in + size_t(x) * D + k;
                for (int i = 0; i < kStep; ++i) after[i] = uint16_t(before[i] + cost[i]);  // may wrap
            }
        uint16_t* out = sums + row * D;
        for (int x = 0; x < gridWidth; ++x, out += D) {
            const uint8_t* arm = arms + (row + x) * 4;
            windowWidths[row + x] = arm[0] + arm[1] + 1;
            // Entry x sums the blocks before x. For x = 5 with arms 2 and 3, entry 9 minus entry 3
            // leaves blocks 3 to 8, six in all.
            const uint16_t *from = prefix + size_t(x - arm[0]) * D, *to = prefix + size_t(x + arm[1] + 1) * D;
            // Subtracting modulo 65536 undoes a wrap: 65500 + 100 is stored as 64, and 64 - 65500
            // gives 100 again. This needs a true sum below 65536, which arms of up to 127 ensure:
            // 255 * 255 = 65025.
            for (int k = 0; k < D; k += kStep)
                for (int i = 0; i < kStep; ++i) out[k + i] = uint16_t(to[k + i] - from[k + i]);
        }
    }
}

void kxCrossAggregateV(uint32_t* prefix, uint8_t* costs, const uint16_t* sums, const uint8_t* arms,
                       const uint32_t* windowWidths, int32_t D, int32_t gridWidth, int32_t gridHeight,
                       int32_t firstColumn, int32_t endColumn) {
    prefix += size_t(firstColumn) * (gridHeight + 1) * D;
    std::fill_n(prefix, D, 0u);
    // One column at a time, so that its sums stay in the first-level cache.
    for (int x = firstColumn; x < endColumn; ++x) {
        for (int y = 0; y < gridHeight; ++y) {
            const uint16_t* in = sums + (size_t(y) * gridWidth + x) * D;
            const uint32_t* before = prefix + size_t(y) * D;
            uint32_t* __restrict after = prefix + size_t(y + 1) * D;
            for (int k = 0; k < D; k += kStep)
                for (int i = 0; i < kStep; ++i) after[k + i] = before[k + i] + in[k + i];
        }
        // The region's blocks, moved along with its rows.
        uint32_t blocks = 0;
        int first = 0, end = 0;
        for (int y = 0; y < gridHeight; ++y) {
            const size_t block = size_t(y) * gridWidth + x;
            const int from = y - arms[block * 4 + 2], to = y + arms[block * 4 + 3] + 1;
            // Each window holds its own row, so end never falls behind first, and only rows that
            // were counted are taken off. At least one block remains, so the reciprocal doesn't
            // divide by 0.
            for (; end < to; ++end) blocks += windowWidths[size_t(end) * gridWidth + x];
            for (; end > to; --end) blocks -= windowWidths[size_t(end - 1) * gridWidth + x];
            for (; first < from; ++first) blocks -= windowWidths[size_t(first) * gridWidth + x];
            for (; first > from; --first) blocks += windowWidths[size_t(first - 1) * gridWidth + x];
            // For 9 blocks this is 7282, and costs that sum to 90 give 655380 >> 16 = 10.
            const uint32_t scale = reciprocal(blocks);
            const uint32_t *low = prefix + size_t(from) * D, *high = prefix + size_t(to) * D;
            uint8_t* __restrict out = costs + block * D;
            for (int k = 0; k < D; k += kStep)
                for (int i = 0; i < kStep; ++i) out[k + i] = uint8_t((high[k + i] - low[k + i]) * scale >> 16);
        }
    }
}

void kxCrossAggregate(const KxDepthContext* ctx, uint8_t* costs, const uint8_t* colour, int32_t armBasis) {
    const int width = ctx->jobWidth / ctx->blockWidth, height = ctx->jobHeight / ctx->blockHeight;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    const size_t blocks = size_t(width) * height;
    guarded([&] {
        const MHandle memory = kxWorkMemory(*ctx);
        const Buffer<uint8_t> arms(blocks * 4, memory);
        // All buffers exist before the second pass, the only one that writes costs, so a failed
        // allocation leaves these untouched.
        const Buffer<uint32_t> widths(blocks, memory), below(size_t(height + 1) * D, memory);
        const Buffer<uint16_t> sums(blocks * D, memory), beside(size_t(width + 1) * D, memory);
        // With a basis of 256, blocks 4 pixels high allow arms of 64, and blocks 2 high 128, cut
        // to 127.
        kxSupportArms(colour, width, height, arms.data(), std::min(armBasis / ctx->blockHeight, kLongestArm),
                      kColourThreshold, 0, height);
        kxCrossAggregateH(beside.data(), costs, sums.data(), arms.data(), widths.data(), D, width, 0, height);
        kxCrossAggregateV(below.data(), costs, sums.data(), arms.data(), widths.data(), D, width, height, 0, width);
        return QVX_OK;
    });
}
