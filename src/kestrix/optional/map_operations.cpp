/*
 * Picks, reorders and smooths matching costs, and filters byte maps. A cost volume holds D =
 * disparityMax - disparityMin + 1 bytes for each block, block after block in rows, so the cost of
 * candidate k at block (x, y) is at (y * width + x) * D + k. Reversing rebuilds such a volume for
 * the other view, then runs the same winner selection on it and enlarges the choice to job size.
 * Filters that write in place read from a copy or an intermediate buffer, so that finished results
 * don't feed into their neighbours.
 */
#include "kestrix/optional/map_operations.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "platform/numeric.h"
#include "platform/status.h"

// Needs D of at least 1, and of at most 256 for the index of the winner to fit its byte. That
// index counts from disparityMin, which isn't added here.
int64_t kxSelectDisparityWta(const KxDepthContext* ctx, const uint8_t* costs, uint8_t* candidates,
                             uint8_t* confidence) {
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    const int64_t blocks = int64_t(ctx->jobWidth / ctx->blockWidth) * (ctx->jobHeight / ctx->blockHeight);
    int64_t sum = 0;
    for (int64_t i = 0; i < blocks; ++i, costs += D) {
        const uint8_t* best = std::min_element(costs, costs + D);
        candidates[i] = uint8_t(best - costs);
        sum += *best;
        if (!confidence) continue;
        // With a single candidate there is no runner-up: second equals the best, and the
        // confidence comes out as 0, as it does for a tie.
        int second = D > 1 ? 255 : *best;
        for (int k = 0; k < D; ++k)
            if (costs + k != best) second = std::min<int>(second, costs[k]);
        // The small addend keeps a best cost of 0 from dividing by zero. Best 10 and second 12
        // give a lead of about 0.2 and a confidence of 63; a lead above 0.8 gives 255 before the
        // conversion could leave the byte range.
        const float lead = float(second - *best) / (float(*best) + 0.0001f);
        confidence[i] = lead > 0.8f ? 255 : uint8_t(double(lead * 255.f) / 0.8);
    }
    return blocks > 0 ? sum / blocks : 0;
}

// Candidate k of a block is the cost that the first view has for the same k, k pixels further
// right. Blocks are the unit of the volume, so k is divided by the block width: at width 4, k = 0
// to 3 read the same block and k = 4 to 7 the next one.
int64_t kxReverseDisparityAux(const KxDepthContext* context, uint8_t* reverse, const uint8_t* costs,
                              std::vector<uint8_t>* map) {
    constexpr uint8_t kBeyond = 50;
    const KxDepthContext& ctx = *context;
    const int width = ctx.jobWidth / ctx.blockWidth, height = ctx.jobHeight / ctx.blockHeight;
    const int D = ctx.job.disparityMax - ctx.job.disparityMin + 1;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int k = 0; k < D; ++k) {
                const size_t row = size_t(y) * width;
                const int from = x + k / ctx.blockWidth;
                // Past the right edge a fixed cost stands in, as the index would otherwise run
                // into the next row. Such a candidate can still win when the real ones cost more
                // than 50.
                reverse[(row + x) * D + k] = from < width ? costs[(row + from) * D + k] : kBeyond;
            }
    int64_t mean = 0;
    guarded([&] {
        std::vector<uint8_t> blocks(size_t(width) * height);
        map->resize(size_t(ctx.jobWidth) * ctx.jobHeight);
        // The mean leaves through the capture, since the lambda's own result is the status. No
        // confidence is wanted here, hence the null.
        mean = kxSelectDisparityWta(&ctx, reverse, blocks.data(), nullptr);
        kxEnlargeBlocks(blocks.data(), width, height, ctx.blockWidth, ctx.blockHeight, map->data(), ctx.jobWidth,
                        ctx.jobHeight);
        return QVX_OK;
    });
    return mean;
}

int64_t kxReverseDisparity(KxDepthContext* ctx, uint8_t* reverse, const uint8_t* costs) {
    return kxReverseDisparityAux(ctx, reverse, costs, &ctx->jobMap);
}

// The window counts only at a block width of 1; larger blocks use 3 x 3. The square sum is split
// into a pass along rows and one along columns, which costs two sides of additions for each cell
// instead of a side squared.
void kxBoxAggregateCost(const KxDepthContext* ctx, uint8_t* costs, int32_t window) {
    const int width = ctx->jobWidth / ctx->blockWidth, height = ctx->jobHeight / ctx->blockHeight;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1, radius = ctx->blockWidth == 1 ? window / 2 : 1;
    // Twice the reciprocal of the area in 16-bit fixed point, rounded down. A side of 5 gives 2 *
    // 2621 = 5242; 25 costs of 10 sum to 250, and 250 * 5242 >> 16 is 19, just under the exact 20.
    const uint32_t side = 2 * radius + 1, scale = 2 * (65536 / (side * side));
    guarded([&] {
        const Buffer<uint32_t> across(size_t(width) * height * D);
        // Of the cells within the radius along one axis, the outermost ones repeated.
        auto sum = [&](auto at, int i, int size) {
            uint32_t total = 0;
            for (int j = i - radius; j <= i + radius; ++j) total += at(std::clamp(j, 0, size - 1));
            return total;
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int k = 0; k < D; ++k)
                    across[(size_t(y) * width + x) * D + k] =
                        sum([&](int i) { return costs[(size_t(y) * width + i) * D + k]; }, x, width);
        // Starts only when all row sums exist, because it reads rows below the current one. It no
        // longer reads costs, which can therefore be overwritten here.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int k = 0; k < D; ++k) {
                    const uint32_t total =
                        sum([&](int i) { return across[(size_t(i) * width + x) * D + k]; }, y, height);
                    costs[(size_t(y) * width + x) * D + k] = clampToByte(int(uint64_t(total) * scale >> 16));
                }
        return QVX_OK;
    });
}

// Pixel terms use the full side, block terms the reduced grid. Side 100 in mode 1 has a grid of
// 50: 413524 from the float sum and 4 * 181565 from the rest, 1139784 in all. Side 2000 in mode 0
// already needs about 1.67 billion, close to the limit of the result type.
int32_t kxWorkerMemorySize(int32_t side, int32_t mode) {
    const int32_t level = mode == 2 ? 3 : mode == 1 ? 2 : 1, grid = side / level;
    const float pixels = float(side) * float(side), blocks = float(grid) * float(grid);
    const float sum = 8 * pixels + 128 * blocks + blocks + pixels + 1024;
    return int32_t(sum) + 4 * (65 * (grid + 1) * (grid + 1) + 5 * grid * grid);
}

void kxHistogramStretchLimited(MHandle memory, uint8_t* data, int32_t count, int32_t lo, int32_t hi) {
    int64_t upTo[256] = {};
    for (int32_t i = 0; i < count; ++i) ++upTo[data[i]];
    int32_t target[256];
    for (int v = 0; v < 256; ++v) {
        if (v > 0) upTo[v] += upTo[v - 1];
        // The share of pixels up to v sets its place between lo and hi, which must both fit a
        // byte. The products are 64 bits wide, and an empty input skips the division.
        target[v] = count > 0 ? int32_t(upTo[v] * (hi - lo) / count) + lo : lo;
        // Unused values take part in the limit, so distant values can still move apart. With lo 0,
        // hi 200 and half the pixels each at 10 and 20, 10 becomes 2 instead of 100 and 20 becomes
        // 22 instead of 200.
        if (v > 0) target[v] = std::min(target[v], target[v - 1] + 2);
    }
    for (int32_t i = 0; i < count; ++i) data[i] = uint8_t(target[data[i]]);
}

void kxMinFilter(MHandle memory, uint8_t* plane, int32_t window, int32_t width, int32_t height) {
    // An even window acts like the next odd one: 4 gives a radius of 2 and thus 5 x 5. A plane
    // smaller than the window is left as it is.
    const int radius = window / 2;
    guarded([&] {
        const Buffer<uint8_t> copy(size_t(width) * height, memory);
        std::memcpy(copy.data(), plane, copy.size());
        for (int y = radius; y < height - radius; ++y)
            for (int x = radius; x < width - radius; ++x) {
                uint8_t least = 255;
                for (int dy = -radius; dy <= radius; ++dy) {
                    const uint8_t* row = copy.data() + ptrdiff_t(y + dy) * width + x;
                    least = std::min(least, *std::min_element(row - radius, row + radius + 1));
                }
                plane[ptrdiff_t(y) * width + x] = least;
            }
        return QVX_OK;
    });
}

void kxSmooth3x3(MHandle memory, uint8_t* image, int32_t width, int32_t height, int32_t pitch, int32_t channels) {
    guarded([&] {
        const Buffer<uint8_t> copy(size_t(pitch) * height, memory);
        // Copies just the pixels of each row, not the padding up to pitch, which must be at least
        // width * channels.
        for (int y = 0; y < height; ++y)
            std::memcpy(&copy[size_t(y) * pitch], image + size_t(y) * pitch, size_t(width) * channels);
        // x counts bytes, so neighbours of the same channel are `channels` apart. The weights sum
        // to 16, and the shift by 4 keeps flat areas unchanged.
        for (int y = 1; y + 1 < height; ++y)
            for (int x = channels; x < (width - 1) * channels; ++x) {
                const uint8_t* p = &copy[size_t(y) * pitch + x];
                auto across = [&](const uint8_t* q) { return q[-channels] + 2 * q[0] + q[channels]; };
                image[size_t(y) * pitch + x] = uint8_t((across(p - pitch) + 2 * across(p) + across(p + pitch)) >> 4);
            }
        return QVX_OK;
    });
}

void kxJointWindowAverage(uint8_t* outA, const uint8_t* colour, uint8_t* outB, const uint8_t* mapA,
                          const uint8_t* windowColour, const uint8_t* mapB, int32_t width, int32_t height) {
    constexpr int kRadius = 3;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x, colour += 3) {
            float weights = 0, sumA = 0, sumB = 0;
            for (int v = std::max(y - kRadius, 0); v <= std::min(y + kRadius, height - 1); ++v)
                for (int u = std::max(x - kRadius, 0); u <= std::min(x + kRadius, width - 1); ++u) {
                    const size_t i = size_t(v) * width + u;
                    // Starting at 1 gives equal colours a weight of 1 and avoids dividing by zero;
                    // a total difference of 30 weighs 1/31. The centre is always in the clipped
                    // window, so the weights never sum to 0. The outputs must not be the input
                    // maps, which later windows still read.
                    int apart = 1;
                    for (int c = 0; c < 3; ++c) apart += std::abs(colour[c] - windowColour[3 * i + c]);
                    const float weight = 1.f / float(apart);
                    weights += weight;
                    sumA += weight * float(mapA[i]);
                    sumB += weight * float(mapB[i]);
                }
            *outA++ = uint8_t(double(sumA / weights) + 0.5);
            *outB++ = uint8_t(double(sumB / weights) + 0.5);
        }
}
