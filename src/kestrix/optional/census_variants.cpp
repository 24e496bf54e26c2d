#include "kestrix/optional/census_variants.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "kestrix/depth_context.h"
#include "platform/status.h"

namespace {

// Calls code(pixel) for every pixel with a whole window, and writes its result.
template <class Code>
void codeInterior(int32_t width, int32_t height, int32_t radiusX, int32_t radiusY, uint32_t* codes, const Code& code) {
    for (int32_t y = radiusY; y < height - radiusY; ++y)
        for (int32_t x = radiusX; x < width - radiusX; ++x) codes[ptrdiff_t(y) * width + x] = code(x, y);
}

int candidatesOf(const KxDepthContext& ctx) { return ctx.job.disparityMax - ctx.job.disparityMin + 1; }

}  // namespace

void kxCensusCenterClipped(const uint8_t* plane, int32_t width, int32_t height, int32_t radius, uint32_t* codes) {
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            uint32_t code = 0;
            for (int32_t v = std::max(y - radius, 0); v <= std::min(y + radius, height - 1); ++v)
                for (int32_t u = std::max(x - radius, 0); u <= std::min(x + radius, width - 1); ++u)
                    if (u != x || v != y)
                        code = code << 1 | (plane[ptrdiff_t(v) * width + u] > plane[ptrdiff_t(y) * width + x]);
            codes[ptrdiff_t(y) * width + x] = code;
        }
}

void kxCensusMeanDirect(const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth, int32_t windowHeight,
                        uint32_t* codes) {
    const int32_t radiusX = windowWidth / 2, radiusY = windowHeight / 2;
    codeInterior(width, height, radiusX, radiusY, codes, [&](int32_t x, int32_t y) {
        auto forWindow = [&](const auto& visit) {
            for (int32_t v = y - radiusY; v <= y + radiusY; ++v)
                for (int32_t u = x - radiusX; u <= x + radiusX; ++u) visit(plane[ptrdiff_t(v) * width + u]);
        };
        int32_t sum = 0, i = 0;
        uint32_t code = 0;
        forWindow([&](uint8_t sample) { sum += sample; });
        forWindow([&](uint8_t sample) { code |= uint32_t(windowWidth * windowHeight * sample > sum) << (i++ & 31); });
        return code;
    });
}

void kxCensusMeanTable(MHandle memory, const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth,
                       int32_t windowHeight, const int32_t* offsets, uint32_t* codes) {
    const int32_t radiusX = windowWidth / 2, radiusY = windowHeight / 2;
    const uint32_t count = uint32_t(windowWidth * windowHeight);
    guarded([&] {
        const Buffer<uint32_t> integral(size_t(width) * height, memory);
        kxIntegralImage(plane, integral.data(), width, height);
        std::fill(codes, codes + integral.size(), 0u);
        auto upTo = [&](int32_t x, int32_t y) { return x < 0 || y < 0 ? 0 : integral[size_t(y) * width + x]; };
        codeInterior(width, height, radiusX, radiusY, codes, [&](int32_t x, int32_t y) {
            const uint32_t sum = upTo(x + radiusX, y + radiusY) - upTo(x - radiusX - 1, y + radiusY) -
                                 upTo(x + radiusX, y - radiusY - 1) + upTo(x - radiusX - 1, y - radiusY - 1);
            const uint8_t* centre = plane + ptrdiff_t(y) * width + x;
            uint32_t code = 0;
            for (uint32_t i = 0; i + 1 < count; ++i) code = code << 1 | (count * centre[offsets[i]] > sum);
            return code << 1 | (count * *centre > sum);
        });
        return QVX_OK;
    });
}

void kxCensusCenterTable(const uint8_t* plane, int32_t width, int32_t height, int32_t radiusX, int32_t radiusY,
                         const int32_t* offsets, uint32_t* codes) {
    const int32_t neighbours = (2 * radiusX + 1) * (2 * radiusY + 1) - 1;
    codeInterior(width, height, radiusX, radiusY, codes, [&](int32_t x, int32_t y) {
        const uint8_t* centre = plane + ptrdiff_t(y) * width + x;
        uint32_t code = 0;
        for (int32_t i = 0; i < neighbours; ++i) code = code << 1 | (centre[offsets[i]] < *centre);
        return code;
    });
}

void kxCensusCostVolume(const KxDepthContext* ctx, const uint32_t* mainCodes, const uint32_t* auxCodes, uint8_t* costs,
                        int32_t skip) {
    const int32_t rows = ctx->jobHeight / ctx->blockHeight;
    const size_t row = size_t(ctx->jobWidth / ctx->blockWidth) * candidatesOf(*ctx);
    guarded([&] {
        const KxCostJob job = {ctx, mainCodes, auxCodes, costs, 1, rows - 1, skip};
        kxCensusMatchingCost(&job);
        return QVX_OK;
    });
    std::memset(costs, 0, row);
    std::memset(costs + row * (rows - 1), 0, row);
}

void kxCensusMatchingCostRef(const KxCostJob* job) {
    if (job->skip) return;
    const KxDepthContext& ctx = *job->context;
    const int width = ctx.jobWidth, height = job->planeHeight, D = candidatesOf(ctx);
    const int gridWidth = width / ctx.blockWidth, gridHeight = height / ctx.blockHeight;
    const bool alongRows = ctx.job.quarterTurns % 2 == 0;
    auto inner = [](int i, int size) { return std::max(std::min(i, size - 4), std::min(3, size - 1)); };
    uint8_t* cost = job->costs;
    for (int gy = 0; gy < gridHeight; ++gy)
        for (int gx = 0; gx < gridWidth; ++gx)
            for (int k = 0; k < D; ++k) {
                const int x = gx * ctx.blockWidth, y = gy * ctx.blockHeight, d = ctx.job.disparityMin + k;
                const int column = alongRows ? inner(x - d, width) : x, row = alongRows ? y : inner(y - d, height);
                const uint32_t own = alongRows ? job->mainCodes[ptrdiff_t(y) * width + inner(x, width)]
                                               : job->mainCodes[ptrdiff_t(inner(y, height)) * width + x];
                // Lines beside the grid's first and last one don't count.
                const int at = alongRows ? gy : gx, last = alongRows ? gridHeight - 1 : gridWidth - 1;
                const ptrdiff_t centre = ptrdiff_t(row) * width + column, line = alongRows ? width : 1;
                const ptrdiff_t taps[3] = {at > 0 ? centre - line : centre, centre, at < last ? centre + line : centre};
                int sum = 0, least = 32;
                for (ptrdiff_t tap : taps) {
                    const int apart = __builtin_popcount(own ^ job->auxCodes[tap]);
                    sum += apart;
                    least = std::min(least, apart);
                }
                *cost++ = uint8_t(sum + 3 * least);
            }
}

void kxColorMatchingCost(const KxDepthContext* ctx, const void*, const ImageDesc* auxColour, uint8_t* costs) {
    constexpr uint8_t kUnknown = 30;
    static const std::array<uint8_t, 256> table = [] {
        std::array<uint8_t, 256> t;
        for (int i = 0; i < 256; ++i) t[i] = uint8_t(std::lround(128 * (1 - std::exp(-i / 20.0))));
        return t;
    }();
    const int width = ctx->jobWidth, D = candidatesOf(*ctx);
    const int gridWidth = width / ctx->blockWidth, gridHeight = ctx->jobHeight / ctx->blockHeight;
    for (int gy = 0; gy < gridHeight; ++gy)
        for (int gx = 0; gx < gridWidth; ++gx)
            for (int k = 0; k < D; ++k, ++costs) {
                const int x = gx * ctx->blockWidth, other = x - ctx->job.disparityMin - k;
                const ptrdiff_t row = ptrdiff_t(gy) * ctx->blockHeight * width;
                *costs = kUnknown;
                if (other < 0 || other >= width) continue;
                const uint8_t* p = ctx->mainWorkColour.plane[0] + (row + x) * 3;
                const uint8_t* q = auxColour->plane[0] + (row + other) * 3;
                *costs = table[(std::abs(p[0] - q[0]) + std::abs(p[1] - q[1]) + std::abs(p[2] - q[2])) / 3];
            }
}

void kxMarkOccludedVertical(const uint8_t* disparity, uint8_t* mask, const void*, int32_t width, int32_t height,
                            int32_t step, int32_t quarterTurns) {
    constexpr int kReach = 9;
    if (quarterTurns != 1 && quarterTurns != 3) return;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int k = 1; k <= kReach && y + k < height; ++k) {
                const ptrdiff_t at = ptrdiff_t(y) * width + x;
                const int ahead = step ? (disparity[at + ptrdiff_t(k) * width] - disparity[at]) / step : 0;
                if (ahead >= k) mask[at] = 0;
            }
}
