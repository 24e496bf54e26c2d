// Census codes and their matching costs, whole rows and 16 or more candidates at a time.
#include "kestrix/depth_map_estimator/census.h"

#include <algorithm>
#include <cstring>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/candidates.h"
#include "platform/status.h"

void kxIntegralImage(const uint8_t* plane, uint32_t* integral, int32_t width, int32_t height) {
    for (int y = 0; y < height; ++y, plane += width, integral += width) {
        uint32_t sum = 0;
        for (int x = 0; x < width; ++x) integral[x] = sum += plane[x];
        if (y > 0)
            for (int x = 0; x < width; ++x) integral[x] += integral[x - width];
    }
}

namespace {

constexpr int kRadius = 2, kPixels = 25, kFrame = kRadius + 1;

// Packs which of eight neighbours reach the mean, the first one in the highest bit.
void compareEight(const uint8_t* centre, const int32_t* offsets, const uint8_t* mean, uint8_t* __restrict bits,
                  int count) {
    const uint8_t *a = centre + offsets[0], *b = centre + offsets[1], *c = centre + offsets[2],
                  *d = centre + offsets[3], *e = centre + offsets[4], *f = centre + offsets[5],
                  *g = centre + offsets[6], *h = centre + offsets[7];
    auto bit = [](uint8_t sample, uint8_t mean, uint8_t value) -> uint8_t { return sample >= mean ? value : 0; };
    for (int x = 0; x < count; ++x)
        bits[x] = bit(a[x], mean[x], 128) | bit(b[x], mean[x], 64) | bit(c[x], mean[x], 32) | bit(d[x], mean[x], 16) |
                  bit(e[x], mean[x], 8) | bit(f[x], mean[x], 4) | bit(g[x], mean[x], 2) | bit(h[x], mean[x], 1);
}

}  // namespace

void kxCensusRows(const KxCensusJob* job) {
    const int width = job->width, count = width - 2 * kFrame;
    const int first = std::max(job->firstRow, kFrame), end = std::min(job->endRow, job->height - kFrame);
    if (count < 1 || first >= end) return;
    const Buffer<uint8_t> scratch(size_t(count) * 4, job->memory);
    uint8_t *mean = scratch.data(), *high = mean + count, *middle = high + count, *low = middle + count;
    for (int y = first; y < end; ++y) {
        const uint8_t* pixels = job->plane + ptrdiff_t(y) * width + kFrame;
        const uint32_t* bottom = job->integral + ptrdiff_t(y + kRadius) * width + kFrame;
        const uint32_t* top = bottom - (2 * kRadius + 1) * width;
        for (int x = 0; x < count; ++x)
            mean[x] = uint8_t((bottom[x + kRadius] - bottom[x - kFrame] - top[x + kRadius] + top[x - kFrame]) / kPixels);
        uint32_t* codes = job->codes + ptrdiff_t(y) * width;
        std::fill_n(codes, kFrame, 0u);
        std::fill_n(codes + width - kFrame, kFrame, 0u);
        codes += kFrame;
        compareEight(pixels, job->offsets, mean, high, count);
        compareEight(pixels, job->offsets + 8, mean, middle, count);
        compareEight(pixels, job->offsets + 16, mean, low, count);
        const uint8_t* last = pixels + job->offsets[24];
        for (int x = 0; x < count; ++x)
            codes[x] = uint32_t(high[x]) << 17 | uint32_t(middle[x]) << 9 | uint32_t(low[x]) << 1 | (last[x] >= mean[x]);
    }
}

void kxCensusTransform(MHandle memory, const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth,
                       int32_t windowHeight, const int32_t* offsets, uint32_t* codes) {
    guarded([&] {
        const size_t size = size_t(width) * height;
        const Buffer<uint32_t> integral(size, memory);
        const Buffer<uint8_t> needed(size_t(width) * 4, memory);  // so that the rows can't fail half-way
        kxIntegralImage(plane, integral.data(), width, height);
        const size_t frame = std::min(size_t(kFrame) * width, size);
        std::fill_n(codes, frame, 0u);
        std::fill_n(codes + size - frame, frame, 0u);
        if (width <= 2 * kFrame) std::fill_n(codes, size, 0u);
        const KxCensusJob job = {memory, plane,   integral.data(), width, height, windowWidth, windowHeight,
                                 offsets, codes, 0,               height};
        kxCensusRows(&job);
        return QVX_OK;
    });
}

namespace {

// The second view's codes as four planes of bytes, in lines along which the search goes: rows, or for turned views
// columns. Each line has room on both sides for candidates that lie outside the view.
class SearchLines {
public:
    static constexpr int kPlanes = 4;

    SearchLines(const KxDepthContext& ctx, const uint32_t* codes)
        : width_(ctx.jobWidth), height_(ctx.jobHeight), dmax_(ctx.job.disparityMax),
          alongRows_(ctx.job.orientationCode % 2 == 0) {
        const int64_t dmin = ctx.job.disparityMin, reach = std::max(std::abs(dmin), std::abs(int64_t(dmax_))) + 64;
        margin_ = reach;
        // Rows follow each other without a gap, because a candidate beyond the end of one is read from the next.
        const int64_t size = int64_t(width_) * height_;
        pitch_ = alongRows_ ? width_ : height_ + 2 * margin_;
        plane_ = alongRows_ ? size + 2 * margin_ : pitch_ * (width_ + 2);
        bytes_ = Buffer<uint8_t>(size_t(plane_) * kPlanes, ctx.workMemory());
        if (alongRows_) {
            for (int b = 0; b < kPlanes; ++b) {
                uint8_t* plane = bytes_.data() + b * plane_;
                std::memset(plane, 0, margin_);
                for (int64_t i = 0; i < size; ++i) plane[margin_ + i] = uint8_t(codes[i] >> 8 * b);
                std::memset(plane + margin_ + size, 0, margin_);
            }
            return;
        }
        const int first = std::min(kFrame, height_ - 1), last = std::max(height_ - 1 - kFrame, first);
        for (int x = -1; x <= width_; ++x)
            for (int64_t i = 0; i < pitch_; ++i) {
                const int64_t at = std::clamp<int64_t>(i - margin_, first, last) * width_ + x;
                const uint32_t code = at >= 0 && at < size ? codes[at] : 0;
                for (int b = 0; b < kPlanes; ++b) bytes_[b * plane_ + (x + 1) * pitch_ + i] = uint8_t(code >> 8 * b);
            }
    }

    // The code that candidate 0 of a pixel is compared with; the next candidates follow it.
    const uint8_t* candidates(int x, int y) const {
        return bytes_.data() + margin_ - dmax_ + (alongRows_ ? y * pitch_ + x : (x + 1) * pitch_ + y);
    }
    ptrdiff_t pitch() const { return pitch_; }
    ptrdiff_t plane() const { return plane_; }

private:
    int width_, height_, dmax_;
    bool alongRows_;
    int64_t margin_, pitch_, plane_;
    Buffer<uint8_t> bytes_;
};

// The costs of one block: the bits that differ on three neighbouring lines, the best line counted four times.
template <class Lanes>
void blockCosts(Lanes lanes, uint32_t code, const uint8_t* candidates, ptrdiff_t pitch, ptrdiff_t plane, int D,
                uint8_t* out) {
    decltype(hn::Zero(lanes)) own[SearchLines::kPlanes];
    for (int b = 0; b < SearchLines::kPlanes; ++b) own[b] = hn::Set(lanes, uint8_t(code >> 8 * b));
    for (int k = 0; k < D; k += int(hn::Lanes(lanes))) {
        auto differing = [&](const uint8_t* line) {
            auto sum = hn::PopulationCount(hn::Xor(own[0], hn::LoadU(lanes, line + k)));
            for (int b = 1; b < SearchLines::kPlanes; ++b)
                sum = hn::Add(sum, hn::PopulationCount(hn::Xor(own[b], hn::LoadU(lanes, line + b * plane + k))));
            return sum;
        };
        const auto before = differing(candidates - pitch), at = differing(candidates),
                   after = differing(candidates + pitch);
        const auto least = hn::Min(hn::Min(before, at), after);
        const auto sum = hn::Add(hn::Add(before, at), after);
        hn::StoreU(hn::Add(sum, hn::Add(least, hn::Add(least, least))), lanes, out + k);
    }
}

}  // namespace

void kxCensusMatchingCost(const KxCostJob* job) {
    if (job->skip) return;
    const KxDepthContext& ctx = *job->context;
    const int D = ctx.job.disparityMax - ctx.job.disparityMin + 1, gridWidth = ctx.jobWidth / ctx.blockWidth;
    const SearchLines lines(ctx, job->auxCodes);
    withLanes(D, [&](auto lanes) {
        for (int gy = job->firstRow; gy < job->endRow; ++gy) {
            const int y = gy * ctx.blockHeight;
            uint8_t* out = job->costs + size_t(gy) * gridWidth * D;
            for (int gx = 0; gx < gridWidth; ++gx, out += D) {
                const int x = gx * ctx.blockWidth;
                blockCosts(lanes, job->mainCodes[size_t(y) * ctx.jobWidth + x], lines.candidates(x, y), lines.pitch(),
                           lines.plane(), D, out);
            }
        }
    });
}
