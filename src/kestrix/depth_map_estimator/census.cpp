// Census codes and their matching costs, whole rows and 16 or more candidates at a time.
#include "kestrix/depth_map_estimator/census.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <opencv2/core.hpp>

#include "kestrix/depth_map_estimator/candidates.h"
#include "kestrix/depth_map_estimator/worker_scratch.h"

// Turns grey planes into 25-bit census codes, and the codes of two views into a byte of cost for
// each candidate of a block. kxCensusTransform builds the integral image first, because
// kxCensusRows takes each window's mean from four of its entries before it compares the neighbours
// with that mean. kxCensusMatchingCost needs the finished codes of both views. SearchLines lays
// out the second view's with margins, so that compareBlock loads a block's candidates as
// consecutive bytes without testing for the ends.
void kxIntegralImage(const uint8_t* plane, uint32_t* integral, int32_t width, int32_t height) {
    for (int y = 0; y < height; ++y, plane += width, integral += width) {
        uint32_t sum = 0;
        for (int x = 0; x < width; ++x) integral[x] = sum += plane[x];
        // The row above already holds its full sums, so adding its entries completes this row. Row
        // 0 stays a plain running sum.
        if (y > 0)
            for (int x = 0; x < width; ++x) integral[x] += integral[x - width];
    }
}

namespace {

// The frame is one wider than the radius because a window's sum needs the integral one column left
// of the window and one row above it. At y = 3 that row is 0; at y = 2 it would be -1.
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
    constexpr int kStrip = 512;
    uint8_t mean[kStrip], high[kStrip], middle[kStrip], low[kStrip];
    const int width = job->width, coded = width - 2 * kFrame;
    // A part may include rows of the frame. They are left out here, and kxCensusTransform sets
    // their zeros.
    const int first = std::max(job->firstRow, kFrame), end = std::min(job->endRow, job->height - kFrame);
    for (int y = first; y < end && coded > 0; ++y) {
        const ptrdiff_t row = ptrdiff_t(y) * width;
        std::fill_n(job->codes + row, kFrame, 0u);
        std::fill_n(job->codes + row + width - kFrame, kFrame, 0u);
        // Strips let the intermediate bytes live in arrays of fixed size, whatever the width. A
        // width of 1000 has 994 coded pixels, done as 512 and 482.
        for (int x0 = 0; x0 < coded; x0 += kStrip) {
            const int count = std::min(kStrip, coded - x0);
            const ptrdiff_t at = row + kFrame + x0;
            const uint32_t* bottom = job->integral + at + kRadius * width;
            // The last row above the window, five above bottom. Unsigned differences of the four
            // corners stay right even if the integral has wrapped, since the sum of 25 samples is
            // at most 6375.
            const uint32_t* top = bottom - (2 * kRadius + 1) * width;
            for (int x = 0; x < count; ++x)
                mean[x] =
                    uint8_t((bottom[x + kRadius] - bottom[x - kFrame] - top[x + kRadius] + top[x - kFrame]) / kPixels);
            const uint8_t* pixels = job->plane + at;
            compareEight(pixels, job->offsets, mean, high, count);
            compareEight(pixels, job->offsets + 8, mean, middle, count);
            compareEight(pixels, job->offsets + 16, mean, low, count);
            const uint8_t* last = pixels + job->offsets[24];
            uint32_t* codes = job->codes + at;
            // The three bytes fill bits 24 to 17, 16 to 9 and 8 to 1, and the last pixel bit 0, in
            // the order of the offsets.
            for (int x = 0; x < count; ++x)
                codes[x] =
                    uint32_t(high[x]) << 17 | uint32_t(middle[x]) << 9 | uint32_t(low[x]) << 1 | (last[x] >= mean[x]);
        }
    }
}

void kxCensusTransform(MHandle memory, const uint8_t* plane, int32_t width, int32_t height, int32_t windowWidth,
                       int32_t windowHeight, const int32_t* offsets, uint32_t* codes) {
    const size_t size = size_t(width) * height, frame = std::min(size_t(kFrame) * width, size);
    const Buffer<uint32_t> integral(size, memory);
    kxIntegralImage(plane, integral.data(), width, height);
    // A plane of up to six columns has no coded pixel and kxCensusRows skips it, so all its codes
    // are cleared here. Otherwise the top and bottom rows suffice, for kxCensusRows clears both
    // ends of the rows between.
    std::fill_n(codes, width > 2 * kFrame ? frame : size, 0u);
    std::fill_n(codes + size - frame, frame, 0u);
    const KxCensusJob job = {memory,       plane,   integral.data(), width, height, windowWidth,
                             windowHeight, offsets, codes,           0,     height};
    kxCensusRows(&job);
}

namespace {

using namespace candidates;

// The second view's codes as four planes of bytes, in lines along which the search goes: rows, or for turned views
// columns. Candidates beyond the view are compared with its outermost coded pixel: they cost all the same, so that the
// paths carry on there what the blocks beside know.
class SearchLines {
public:
    static constexpr int kPlanes = 4;

    SearchLines(const KxDepthContext& ctx, const uint32_t* codes)
        : alongRows_(ctx.job.quarterTurns % 2 == 0), length_(alongRows_ ? ctx.jobWidth : ctx.jobHeight),
          lines_(alongRows_ ? ctx.jobHeight : ctx.jobWidth) {
        const int64_t dmin = ctx.job.disparityMin, dmax = ctx.job.disparityMax;
        const int64_t margin = std::max(std::abs(dmin), std::abs(dmax)) + kKxMostDisparities;
        pitch_ = length_ + 2 * margin;
        plane_ = pitch_ * (lines_ + 2);  // a line of zeros before the first one and behind the last one
        // Skips the line of zeros and the margin, then goes back by dmax. With dmax = 20,
        // candidate 0 of position 100 lies at 80 and candidate 20 at 100 itself, which is
        // disparity 0.
        first_ = pitch_ + margin - dmax;
        const size_t size = size_t(length_) * lines_;
        const MHandle memory = kxWorkMemory(ctx);
        bytes_ = Buffer<uint8_t>(size_t(plane_) * kPlanes, memory);
        const Buffer<uint8_t> all(size, memory);
        for (int b = 0; b < kPlanes; ++b) {
            uint8_t* const plane = bytes_.data() + b * plane_;
            for (size_t i = 0; i < size; ++i) all[i] = uint8_t(codes[i] >> 8 * b);
            std::memset(plane, 0, pitch_);
            std::memset(plane + plane_ - pitch_, 0, pitch_);
            // This header has the size and type that the copy or the transposition produces, so
            // OpenCV writes straight into the plane and allocates nothing. The step keeps the
            // margins out of it.
            cv::Mat inner(lines_, length_, CV_8UC1, plane + pitch_ + margin, size_t(pitch_));
            const cv::Mat view(ctx.jobHeight, ctx.jobWidth, CV_8UC1, all.data());
            if (alongRows_)
                view.copyTo(inner);
            else
                cv::transpose(view, inner);
            repeatEnds(plane + pitch_, margin);
        }
    }

    // What candidate 0 of a pixel is compared with; the next candidates follow it.
    const uint8_t* candidatesOf(int x, int y) const {
        return bytes_.data() + first_ + (alongRows_ ? y * pitch_ + x : x * pitch_ + y);
    }
    ptrdiff_t pitch() const { return pitch_; }
    ptrdiff_t plane() const { return plane_; }

private:
    void repeatEnds(uint8_t* line, int64_t margin) const {
        // The outermost three codes are zeros of the frame, so they are overwritten too. With
        // length 640 and margin 100, bytes 0 to 102 take the value of 103, and 737 to 839 that of
        // 736. In very short lines the limits keep both positions inside the view.
        const int64_t first = margin + std::min(kFrame, length_ - 1);
        const int64_t last = std::max(margin + length_ - 1 - kFrame, first);
        for (int i = 0; i < lines_; ++i, line += pitch_) {
            std::memset(line, line[first], first);
            std::memset(line + last, line[last], pitch_ - last);
        }
    }

    // Must stay before length_ and lines_, which are initialised from it in the order of
    // declaration.
    bool alongRows_;
    int length_, lines_;
    ptrdiff_t pitch_, plane_, first_;
    Buffer<uint8_t> bytes_;
};

// The costs of one block: the bits that differ on three neighbouring lines, the best line counted four times.
template <class Block>
inline void compareBlock(uint32_t code, const uint8_t* candidates, ptrdiff_t pitch, ptrdiff_t plane, uint8_t* out) {
    typename Block::Vector own[SearchLines::kPlanes];
    for (int b = 0; b < SearchLines::kPlanes; ++b) own[b] = Block::set(int(code >> 8 * b));
    for (int k = 0; k < Block::kCandidates; k += Block::kLanes) {
        auto differing = [&](const uint8_t* line) {
            auto sum = Block::set(0);
            for (int b = 0; b < SearchLines::kPlanes; ++b)
                sum = hn::Add(sum, hn::PopulationCount(hn::Xor(own[b], hn::LoadU(Block::kTag, line + b * plane + k))));
            return sum;
        };
        const auto before = differing(candidates - pitch), at = differing(candidates),
                   after = differing(candidates + pitch);
        const auto least = hn::Min(hn::Min(before, at), after);
        const auto sum = hn::Add(hn::Add(before, at), after);
        // Lines that differ in 4, 10 and 12 bits cost 26 + 3 * 4 = 38. A code has 25 bits, so the
        // most is 75 + 75 = 150, which fits a byte.
        hn::StoreU(hn::Add(sum, hn::Add(least, hn::Add(least, least))), Block::kTag, out + k);
    }
}

}  // namespace

void kxCensusMatchingCost(const KxCostJob* job) {
    if (job->skip) return;
    const KxDepthContext& ctx = *job->context;
    const int D = ctx.job.disparityMax - ctx.job.disparityMin + 1, gridWidth = ctx.jobWidth / ctx.blockWidth;
    // Each call lays out the whole second view, however few rows it is asked for.
    const SearchLines lines(ctx, job->auxCodes);
    withCell(D, [&](auto cell) {
        for (int gy = job->firstRow; gy < job->endRow; ++gy) {
            const int y = gy * ctx.blockHeight;
            uint8_t* out = job->costs + size_t(gy) * gridWidth * D;
            for (int gx = 0; gx < gridWidth; ++gx, out += D) {
                const int x = gx * ctx.blockWidth;
                compareBlock<decltype(cell)>(job->mainCodes[size_t(y) * ctx.jobWidth + x], lines.candidatesOf(x, y),
                                             lines.pitch(), lines.plane(), out);
            }
        }
    });
}
