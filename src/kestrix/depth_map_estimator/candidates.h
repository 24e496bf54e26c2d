// The candidates of a block in vectors, in their order, and the few moves that the matcher makes with them.
#pragma once

#include <hwy/highway.h>

#include <cstdint>

#include "kestrix/depth_context.h"

namespace candidates {

namespace hn = hwy::HWY_NAMESPACE;
using Narrow = hn::CappedTag<uint8_t, 16>;
using Wide = hn::CappedTag<uint8_t, 32>;

// The costs of a block's D = 16, 32, 48 or 64 candidates. The widest vectors that they fill completely.
template <class Lanes, int D>
struct Cell {
    static constexpr Lanes kTag{};
    static constexpr int kLanes = int(hn::MaxLanes(Lanes())), kVectors = D / kLanes, kCandidates = D;
    using Vector = hn::Vec<Lanes>;
    Vector v[kVectors];

    static Cell load(const uint8_t* p) {
        Cell c;
        for (int i = 0; i < kVectors; ++i) c.v[i] = hn::LoadU(kTag, p + i * kLanes);
        return c;
    }
    void store(uint8_t* p) const {
        for (int i = 0; i < kVectors; ++i) hn::StoreU(v[i], kTag, p + i * kLanes);
    }
    static Vector set(int value) { return hn::Set(kTag, static_cast<uint8_t>(value)); }

    // The smallest lane, in every lane.
    Vector least() const {
        Vector m = v[0];
        for (int i = 1; i < kVectors; ++i) m = hn::Min(m, v[i]);
        if constexpr (kLanes > 16) m = hn::Min(m, hn::ConcatLowerUpper(kTag, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<8>(kTag, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<4>(kTag, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<2>(kTag, m, m));
        return hn::Min(m, hn::CombineShiftRightBytes<1>(kTag, m, m));
    }

    // Candidate k - 1 or k + 1 in the place of k; 255 where there is none. Bytes shift within 16 lanes, so wide vectors
    // need what lies between two of them.
    Vector before(int i) const {
        const Vector last = i ? v[i - 1] : set(255);
        return hn::CombineShiftRightBytes<15>(kTag, v[i], kLanes == 16 ? last : hn::ConcatLowerUpper(kTag, v[i], last));
    }
    Vector after(int i) const {
        const Vector next = i + 1 < kVectors ? v[i + 1] : set(255);
        return hn::CombineShiftRightBytes<1>(kTag, kLanes == 16 ? next : hn::ConcatLowerUpper(kTag, next, v[i]), v[i]);
    }
};

constexpr bool fits(int D) { return D >= 16 && D <= kKxMostDisparities && D % 16 == 0; }

// Calls work with an empty cell of D candidates, so that their number is a constant there.
template <class Work>
void withCell(int D, const Work& work) {
    static_assert(kKxMostDisparities == 64, "every number that fits has a line here");
    if (D == 16) work(Cell<Narrow, 16>());
    if (D == 32) work(Cell<Wide, 32>());
    if (D == 48) work(Cell<Narrow, 48>());
    if (D == 64) work(Cell<Wide, 64>());
}

}  // namespace candidates
