// The corner detector: gradient products summed over a window, a strength for each pixel, and the strongest local
// maxima that keep their distance from each other.
//
// Everything runs row by row. A row of strengths needs the gradients of a few rows around it, and a local maximum
// three rows of strengths, so the working memory stays in the first-level cache. The weakest strength that counts
// depends on the strongest, which is known only at the end: until then the strongest so far serves.
#include "calib/corner_detector.h"

#include <hwy/highway.h>

#include <cmath>
#include <vector>

#include "platform/numeric.h"
#include "platform/status.h"

namespace hn = hwy::HWY_NAMESPACE;

namespace {

using Ints = hn::CappedTag<int32_t, 8>;
constexpr Ints kInts;
constexpr int kLanes = static_cast<int>(hn::MaxLanes(kInts));

struct GrayView {
    const uint8_t* data;
    int stride, height, width;
    const uint8_t* row(int y) const { return data + static_cast<ptrdiff_t>(y) * stride; }
};

// Rows and columns beyond the edge: mirrored without the edge itself for gradients and 3 x 3 windows, the edge
// repeated for all other windows.
int mirrored(int i, int n) { return i < 0 ? -i : i >= n ? 2 * n - 2 - i : i; }
int repeated(int i, int n) { return i < 0 ? 0 : i >= n ? n - 1 : i; }

// Sobel gradients of one row.
void gradientRow(const GrayView& view, int y, int16_t* smooth, int16_t* slope, int16_t* dx, int16_t* dy) {
    const int w = view.width;
    const uint8_t* above = view.row(mirrored(y - 1, view.height));
    const uint8_t* row = view.row(y);
    const uint8_t* below = view.row(mirrored(y + 1, view.height));
    ++smooth, ++slope;  // one column of margin on both sides
    for (int x = 0; x < w; ++x) {
        smooth[x] = static_cast<int16_t>(above[x] + 2 * row[x] + below[x]);
        slope[x] = static_cast<int16_t>(below[x] - above[x]);
    }
    smooth[-1] = smooth[1], smooth[w] = smooth[w - 2];
    slope[-1] = slope[1], slope[w] = slope[w - 2];
    for (int x = 0; x < w; ++x) {
        dx[x] = static_cast<int16_t>(smooth[x + 1] - smooth[x - 1]);
        dy[x] = static_cast<int16_t>(slope[x - 1] + 2 * slope[x] + slope[x + 1]);
    }
}

// Gives the strengths of successive rows.
class ResponseRows {
public:
    ResponseRows(const GrayView& view, int blockSize, int kind, double k)
        : view_(view),
          radius_(blockSize >> 1),
          mirror_(blockSize == 3),
          eigenvalue_(kind == CORNER_MIN_EIGENVALUE),
          k_(k),
          scale_(std::ldexp(1.0, -(2 * static_cast<int>(std::ceil(2 * std::log2(blockSize))) + 10))),
          pitch_(view.width + 2 * radius_),
          gradients_(static_cast<size_t>(2 * radius_ + 2) * 2 * view.width),
          held_(2 * radius_ + 2, -1),
          sums_(3 * static_cast<size_t>(pitch_)),
          line_(2 * static_cast<size_t>(view.width + 2)) {
        for (int y = -radius_; y <= radius_; ++y) slide(gradients(y), nullptr);
    }

    void next(int32_t* response) {
        const int w = view_.width;
        for (int c = 0; c < 3; ++c) {
            int32_t* sum = &sums_[c * static_cast<size_t>(pitch_)] + radius_;
            for (int i = 1; i <= radius_; ++i) {
                sum[-i] = sum[mirror_ ? i : 0];
                sum[w - 1 + i] = sum[mirror_ ? w - 1 - i : w - 1];
            }
        }
        const int32_t *a = sums_.data(), *b = a + pitch_, *c = b + pitch_;
        if (mirror_ && !eigenvalue_)
            harris3(a, b, c, response);
        else
            anyWindow(a, b, c, response);

        if (++y_ == view_.height) return;
        const int16_t* in = gradients(y_ + radius_);
        slide(in, gradients(y_ - radius_ - 1));
    }

private:
    // The gradients of a row, dx then dy. A ring keeps the rows of the window.
    const int16_t* gradients(int y) {
        const int row = mirror_ ? mirrored(y, view_.height) : repeated(y, view_.height);
        const size_t slot = static_cast<size_t>(row) % held_.size();
        int16_t* g = &gradients_[slot * 2 * view_.width];
        if (held_[slot] != row) {
            gradientRow(view_, row, &line_[0], &line_[view_.width + 2], g, g + view_.width);
            held_[slot] = row;
        }
        return g;
    }

    // Adds one row's products to the column sums and takes another's away.
    void slide(const int16_t* in, const int16_t* out) {
        const int w = view_.width;
        int32_t* __restrict a = sums_.data() + radius_;
        int32_t* __restrict b = a + pitch_;
        int32_t* __restrict c = b + pitch_;
        const int16_t *dx = in, *dy = in + w;
        if (!out) {
            for (int x = 0; x < w; ++x) {
                a[x] += dx[x] * dx[x];
                b[x] += dx[x] * dy[x];
                c[x] += dy[x] * dy[x];
            }
            return;
        }
        const int16_t *ox = out, *oy = out + w;
        for (int x = 0; x < w; ++x) {
            a[x] += dx[x] * dx[x] - ox[x] * ox[x];
            b[x] += dx[x] * dy[x] - ox[x] * oy[x];
            c[x] += dy[x] * dy[x] - oy[x] * oy[x];
        }
    }

    // The last columns, up to three, are finished in double precision.
    int32_t harrisTail(int32_t a, int32_t b, int32_t c) const {
        const float fa = static_cast<float>(a), fb = static_cast<float>(b), fc = static_cast<float>(c);
        const double trace = fa + fc;
        return saturateToInt<int32_t>(((fa * fc - fb * fb) - k_ * (trace * trace)) * scale_);
    }

    void harris3(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* __restrict response) const {
        const float k = static_cast<float>(k_), scale = static_cast<float>(scale_);
        const int w = view_.width, whole = w & ~3;
        for (int x = 0; x < whole; ++x) {
            const float fa = static_cast<float>(a[x] + a[x + 1] + a[x + 2]);
            const float fb = static_cast<float>(b[x] + b[x + 1] + b[x + 2]);
            const float fc = static_cast<float>(c[x] + c[x + 1] + c[x + 2]);
            const float trace = fa + fc;
            response[x] = static_cast<int32_t>(((fa * fc - fb * fb) - k * (trace * trace)) * scale);
        }
        auto sum = [](const int32_t* s) { return s[0] + s[1] + s[2]; };
        for (int x = whole; x < w; ++x) response[x] = harrisTail(sum(a + x), sum(b + x), sum(c + x));
    }

    void anyWindow(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* response) const {
        const int w = view_.width, whole = w & ~3, side = 2 * radius_ + 1;
        const float k = static_cast<float>(k_), scale = static_cast<float>(scale_);
        int32_t sa = 0, sb = 0, sc = 0;
        for (int i = 0; i < side - 1; ++i) sa += a[i], sb += b[i], sc += c[i];
        for (int x = 0; x < w; ++x) {
            sa += a[x + side - 1], sb += b[x + side - 1], sc += c[x + side - 1];
            const float fa = static_cast<float>(sa), fb = static_cast<float>(sb), fc = static_cast<float>(sc);
            if (eigenvalue_) {
                const float ha = fa * 0.5f, hc = fc * 0.5f;
                response[x] = saturateToInt<int32_t>((ha + hc) - std::sqrt((ha - hc) * (ha - hc) + fb * fb));
            } else if (x < whole) {
                const float trace = fa + fc;
                response[x] = saturateToInt<int32_t>(((fa * fc - fb * fb) - k * (trace * trace)) * scale);
            } else {
                response[x] = harrisTail(sa, sb, sc);
            }
            sa -= a[x], sb -= b[x], sc -= c[x];
        }
    }

    const GrayView view_;
    const int radius_;
    const bool mirror_, eigenvalue_;
    const double k_, scale_;
    int y_ = 0, pitch_;
    std::vector<int16_t> gradients_;
    std::vector<int> held_;      // which row each slot of the ring holds
    std::vector<int32_t> sums_;  // column sums of dx*dx, dx*dy, dy*dy, each with a margin of the radius
    std::vector<int16_t> line_;
};

struct Candidate {
    int32_t response, x, y;
};

class LocalMaxima {
public:
    explicit LocalMaxima(int width) : width_(width), tallest_(width + kLanes) {}

    // Appends those of a row of strengths that exceed the threshold, from left to right. Rows are readable for a
    // vector beyond their end.
    void find(const int32_t* above, const int32_t* row, const int32_t* below, int y, int32_t threshold,
              const uint8_t* mask, std::vector<Candidate>& out) {
        int32_t* __restrict tallest = tallest_.data();
        for (int x = 0; x < width_; ++x) tallest[x] = std::max(row[x], std::max(above[x], below[x]));
        const auto least = hn::Set(kInts, threshold);
        for (int x = 1; x < width_ - 1; x += kLanes) {
            const auto value = hn::LoadU(kInts, row + x);
            const auto around = hn::Max(hn::Max(hn::LoadU(kInts, tallest + x - 1), hn::LoadU(kInts, tallest + x + 1)),
                                        hn::LoadU(kInts, tallest + x));
            const auto hit = hn::And(hn::Gt(value, least), hn::Eq(value, around));
            uint8_t bits[8] = {};
            hn::StoreMaskBits(kInts, hit, bits);
            for (int i = x; bits[0] && i < width_ - 1; ++i, bits[0] >>= 1)
                if ((bits[0] & 1) && (!mask || mask[i])) out.push_back({row[i], i, y});
        }
    }

private:
    int width_;
    std::vector<int32_t> tallest_;  // of three rows
};

int32_t largest(const int32_t* row, const uint8_t* mask, int width, int32_t most) {
    if (mask) {
        for (int x = 0; x < width; ++x)
            if (mask[x] && row[x] > most) most = row[x];
    } else {
        for (int x = 0; x < width; ++x) most = std::max(most, row[x]);
    }
    return most;
}

// All local maxima that are strong enough, in reading order.
std::vector<Candidate> findCandidates(const GrayView& view, const CornerDetectParams& params, const uint8_t* mask) {
    ResponseRows rows(view, params.blockSize, params.useHarris ? CORNER_HARRIS : CORNER_MIN_EIGENVALUE,
                      params.harrisK);
    const size_t pitch = view.width + kLanes;
    std::vector<int32_t> ring(3 * pitch);
    auto response = [&](int y) { return &ring[y % 3 * pitch]; };
    LocalMaxima maxima(view.width);
    auto maskRow = [&](int y) { return mask ? mask + static_cast<ptrdiff_t>(y) * view.stride : nullptr; };

    std::vector<Candidate> found;
    int32_t most = 0, threshold = 0;
    for (int y = 0; y < view.height; ++y) {
        rows.next(response(y));
        most = largest(response(y), maskRow(y), view.width, most);
        threshold = saturateToInt<int32_t>(params.qualityLevel * most);
        if (y >= 2)
            maxima.find(response(y - 2), response(y - 1), response(y), y - 1, threshold, maskRow(y - 1), found);
    }
    found.erase(std::remove_if(found.begin(), found.end(), [&](const Candidate& c) { return c.response <= threshold; }),
                found.end());
    return found;
}

// The points taken so far, in cells as wide as the smallest distance, so that only nine cells can hold a
// neighbour. No cell ever gets a fourth point.
class DistanceGrid {
public:
    DistanceGrid(int width, int height, double minDistance)
        : cell_(std::min(saturateToInt<int32_t>(minDistance + 0.5), std::max(width, height))),
          columns_((width + cell_ - 1) / cell_),
          rows_((height + cell_ - 1) / cell_),
          limit_(minDistance * minDistance),
          cells_(static_cast<size_t>(columns_) * rows_) {}

    // False when a point is too near.
    bool add(int x, int y) {
        const int cx = x / cell_, cy = y / cell_;
        for (int gy = std::max(cy - 1, 0); gy <= std::min(cy + 1, rows_ - 1); ++gy)
            for (int gx = std::max(cx - 1, 0); gx <= std::min(cx + 1, columns_ - 1); ++gx) {
                const Cell& near = cells_[static_cast<size_t>(gy) * columns_ + gx];
                for (int i = 0; i < near.count; ++i) {
                    const float dx = static_cast<float>(x - near.x[i]), dy = static_cast<float>(y - near.y[i]);
                    if (dx * dx + dy * dy < limit_) return false;
                }
            }
        Cell& own = cells_[static_cast<size_t>(cy) * columns_ + cx];
        own.x[own.count] = x;
        own.y[own.count++] = y;
        return true;
    }

private:
    struct Cell {
        int count = 0;
        int x[4], y[4];
    };
    int cell_, columns_, rows_;
    double limit_;
    std::vector<Cell> cells_;
};

}  // namespace

uint32_t caliCornerResponse(const uint8_t* image, int32_t stride, int32_t* response, int32_t responseStride,
                            int32_t height, int32_t width, int32_t blockSize, int32_t kind, double k) {
    if (kind != CORNER_HARRIS && kind != CORNER_MIN_EIGENVALUE) return QVX_OK;
    return guarded([&] {
        ResponseRows rows({image, stride, height, width}, blockSize, kind, k);
        for (int y = 0; y < height; ++y) rows.next(response + static_cast<ptrdiff_t>(y) * responseStride);
        return uint32_t{QVX_OK};
    });
}

uint32_t caliDetectCorners(const uint8_t* image, int32_t stride, int32_t height, int32_t width, CornerPoint* corners,
                           int32_t* count, const CornerDetectParams* params, const uint8_t* mask) {
    if (params->maxCorners < 1 || !(params->qualityLevel > 0) || !(params->minDistance >= 0) ||
        params->blockSize < 1 || params->blockSize > 45)
        return QVX_BAD_ARGUMENT;
    return guarded([&] {
        std::vector<Candidate> candidates = findCandidates({image, stride, height, width}, *params, mask);
        const bool apart = params->minDistance >= 1;
        DistanceGrid grid(width, height, apart ? params->minDistance : std::max(width, height));
        int32_t taken = 0;
        caliTakeByResponse(candidates.data(), static_cast<int32_t>(candidates.size()), [&](const Candidate& c) {
            if (!apart || grid.add(c.x, c.y))
                corners[taken++] = {static_cast<float>(c.x), static_cast<float>(c.y), static_cast<float>(c.response)};
            return taken < params->maxCorners;
        });
        *count = taken;
        return uint32_t{QVX_OK};
    });
}

int32_t caliCornerWorkSize(int32_t height, int32_t width, const CornerDetectParams* params) {
    // In unsigned arithmetic, which wraps like the 32-bit sums that callers have always been given.
    const auto h = static_cast<uint32_t>(height), w = static_cast<uint32_t>(width);
    const uint32_t pixels = h * w;
    uint32_t response = 24 * pixels;
    if (params->blockSize != 3) response += 12 * ((static_cast<uint32_t>(params->blockSize) | 1) + w);
    uint32_t selection = 4 * pixels + 4 * w + 8 * (h - 2) * (w - 2);
    if (params->minDistance >= 1.0) {
        const auto cell = saturateToInt<uint32_t>(params->minDistance + 0.5);
        selection = (selection & ~3u) + 41 * ((w + cell - 1) / cell) * ((h + cell - 1) / cell);
    }
    const int32_t larger = std::max(static_cast<int32_t>(response), static_cast<int32_t>(selection));
    return static_cast<int32_t>(4 * pixels + static_cast<uint32_t>(larger) + 1048576);
}
