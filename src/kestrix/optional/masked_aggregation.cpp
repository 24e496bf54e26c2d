#include "kestrix/optional/masked_aggregation.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/cross_aggregation.h"
#include "kestrix/depth_map_estimator/image_process.h"
#include "platform/numeric.h"
#include "platform/status.h"

void kxSupportArmsU32(const uint8_t* image, int32_t width, int32_t height, uint32_t* arms, int32_t maxArm,
                      int32_t threshold) {
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const uint8_t* own = image + (ptrdiff_t(y) * width + x) * 3;
            auto grow = [&](ptrdiff_t step, int32_t room) {
                const int32_t longest = std::min(maxArm, room);
                int32_t n = 0;
                for (; n < longest; ++n) {
                    const uint8_t* other = own + (n + 1) * step * 3;
                    if (std::abs(own[0] - other[0]) > threshold || std::abs(own[1] - other[1]) > threshold ||
                        std::abs(own[2] - other[2]) > threshold)
                        break;
                }
                return uint32_t(std::max(n, 0));
            };
            *arms++ = grow(-1, x);
            *arms++ = grow(1, width - 1 - x);
            *arms++ = grow(-width, y);
            *arms++ = grow(width, height - 1 - y);
        }
}

void kxCrossAggregateMasked(const KxDepthContext* ctx, uint8_t* costs, int32_t armBasis, int32_t view,
                            const uint8_t* mask, const ImageDesc* auxColour) {
    constexpr int32_t kThreshold = 21;
    const int width = ctx->jobWidth / ctx->blockWidth, height = ctx->jobHeight / ctx->blockHeight;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    const size_t blocks = size_t(width) * height;
    guarded([&] {
        const ImageDesc& image = view == 0 ? ctx->mainWorkColour : *auxColour;
        std::vector<uint8_t> colour(blocks * 3);
        DownScale_Area(nullptr, image.plane[0], colour.data(), image.width, image.height, ctx->blockWidth, 3);
        std::vector<uint32_t> arms(blocks * 4), counts(blocks), sums(blocks * D);
        kxSupportArmsU32(colour.data(), width, height, arms.data(), armBasis / ctx->blockHeight, kThreshold);

        // Sums along the row arms, from running sums; then the same down the columns.
        std::vector<uint32_t> upTo(size_t(std::max(width, height) + 1) * D), countUpTo(std::max(width, height) + 1);
        for (int y = 0; y < height; ++y) {
            const size_t row = size_t(y) * width;
            for (int x = 0; x < width; ++x) {
                countUpTo[x + 1] = countUpTo[x] + (mask[row + x] == 255);
                for (int k = 0; k < D; ++k)
                    upTo[(x + 1) * D + k] = upTo[x * D + k] + (mask[row + x] ? costs[(row + x) * D + k] : 0);
            }
            for (int x = 0; x < width; ++x) {
                const int first = x - int(arms[(row + x) * 4]), end = x + int(arms[(row + x) * 4 + 1]) + 1;
                counts[row + x] = countUpTo[end] - countUpTo[first];
                for (int k = 0; k < D; ++k) sums[(row + x) * D + k] = upTo[end * D + k] - upTo[first * D + k];
            }
        }
        for (int x = 0; x < width; ++x) {
            for (int y = 0; y < height; ++y) {
                const size_t block = size_t(y) * width + x;
                countUpTo[y + 1] = countUpTo[y] + counts[block];
                for (int k = 0; k < D; ++k) upTo[(y + 1) * D + k] = upTo[y * D + k] + sums[block * D + k];
            }
            for (int y = 0; y < height; ++y) {
                const size_t block = size_t(y) * width + x;
                const int first = y - int(arms[block * 4 + 2]), end = y + int(arms[block * 4 + 3]) + 1;
                const uint32_t count = countUpTo[end] - countUpTo[first];
                for (int k = 0; k < D && count > 0; ++k) {
                    const uint32_t sum = upTo[end * D + k] - upTo[first * D + k];
                    costs[block * D + k] = clampToByte(int(sum * (65536 / count) >> 15));
                }
            }
        }
        return QVX_OK;
    });
}

void kxCrossAggregateHTask(KxAggregateJob* job) {
    kxCrossAggregateH(reinterpret_cast<uint16_t*>(job->prefix), job->costs, job->sums, job->arms, job->windowWidths,
                      job->D, job->gridWidth, job->first, job->end);
}

void kxCrossAggregateVTask(KxAggregateJob* job) {
    kxCrossAggregateV(job->prefix, job->costs, job->sums, job->arms, job->windowWidths, job->D, job->gridWidth,
                      job->gridHeight, job->first, job->end);
}
