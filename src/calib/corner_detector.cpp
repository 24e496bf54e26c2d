// The corner detector: the strongest local maxima of the pixels' strengths that keep their distance from each other.
//
// Everything runs row by row. A local maximum needs three rows of strengths, so the working memory stays in the
// first-level cache. The weakest strength that counts depends on the strongest, which is known only at the end: until
// then the strongest so far serves.
#include "calib/corner_detector.h"

#include <hwy/highway.h>

#include <vector>

#include "calib/corner_strength.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace hn = hwy::HWY_NAMESPACE;

namespace {

using Ints = hn::CappedTag<int32_t, 8>;
constexpr Ints kInts;
constexpr int kLanes = static_cast<int>(hn::MaxLanes(kInts));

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
    ResponseRows rows(view, params.blockSize, params.useHarris ? CORNER_HARRIS : CORNER_MIN_EIGENVALUE, params.harrisK);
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
        if (y >= 2) maxima.find(response(y - 2), response(y - 1), response(y), y - 1, threshold, maskRow(y - 1), found);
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
          columns_((width + cell_ - 1) / cell_), rows_((height + cell_ - 1) / cell_), limit_(minDistance * minDistance),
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

uint32_t caliDetectCorners(const uint8_t* image, int32_t stride, int32_t height, int32_t width, CornerPoint* corners,
                           int32_t* count, const CornerDetectParams* params, const uint8_t* mask) {
    if (params->maxCorners < 1 || !(params->qualityLevel > 0) || !(params->minDistance >= 0) || params->blockSize < 1 ||
        params->blockSize > 45)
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
