// How the costs of one cell lie in vectors: dealt out like cards. With N vectors, entry j is lane j / N of vector
// j % N, so that the entries beside those of a vector are the same lanes of the vectors beside it: looking one
// disparity up or down needs no shuffling, but for the first and the last vector.
// Lanes beyond the last entry hold 255, which saturating sums keep and no minimum takes.
#pragma once

#include <hwy/cache_control.h>
#include <hwy/highway.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/memory.h"
#include "stereo/search_range.h"

namespace stripes {

namespace hn = hwy::HWY_NAMESPACE;
using Tag = hn::CappedTag<uint8_t, 32>;
using Bytes = hn::Vec<Tag>;
constexpr Tag kTag;
constexpr int kLanes = static_cast<int>(hn::MaxLanes(Tag()));

constexpr int vectorsFor(int D) { return (D + kLanes - 1) / kLanes; }
constexpr int kMostVectors = vectorsFor(kMostDisparities);

// Calls work with a number of vectors as a constant.
template <int N = 1, class Work>
void withVectors(int vectors, const Work& work) {
    if (vectors == N)
        work(std::integral_constant<int, N>());
    else if constexpr (N < kMostVectors)
        withVectors<N + 1>(vectors, work);
}

// Asks for memory that is needed soon. The processor foresees only what lies straight ahead, not the next piece.
inline void fetchAhead(const uint8_t* p, size_t bytes) {
    for (size_t i = 0; i < bytes; i += 64) hwy::Prefetch(p + i);
}

// 255 in the lanes of vector i that hold no entry.
inline Bytes unusedLanes(int i, int N, int D) {
    HWY_ALIGN uint8_t lanes[kLanes];
    for (int l = 0; l < kLanes; ++l) lanes[l] = l * N + i < D ? 0 : 255;
    return hn::Load(kTag, lanes);
}

// Entry numbers of vector i.
inline Bytes entryNumbers(int i, int N) {
    HWY_ALIGN uint8_t lanes[kLanes];
    for (int l = 0; l < kLanes; ++l) lanes[l] = static_cast<uint8_t>(l * N + i);
    return hn::Load(kTag, lanes);
}

// Lane l gets lane l - 1 (towards the last) or l + 1 (towards the first); the free lane gets 255.
inline Bytes slideTowardsLast(Bytes v) {
    const Bytes ones = hn::Set(kTag, 255);  // bytes shift within 16 lanes: bring the other half's edge beside them
    return hn::CombineShiftRightBytes<15>(kTag, v, kLanes == 16 ? ones : hn::ConcatLowerLower(kTag, v, ones));
}
inline Bytes slideTowardsFirst(Bytes v) {
    const Bytes ones = hn::Set(kTag, 255);
    return hn::CombineShiftRightBytes<1>(kTag, kLanes == 16 ? ones : hn::ConcatUpperUpper(kTag, ones, v), v);
}

// The smallest lanes of 16 vectors, in order, in each 16 lanes.
constexpr int kGroup = 16;
inline Bytes leastOfEach(const Bytes v[kGroup]) {
    // Each round puts the halves of two vectors' remaining candidates side by side.
    auto merge = [](auto lanes, Bytes a, Bytes b) {
        const auto x = hn::BitCast(lanes, a), y = hn::BitCast(lanes, b);
        return hn::Min(hn::BitCast(kTag, hn::InterleaveLower(lanes, x, y)),
                       hn::BitCast(kTag, hn::InterleaveUpper(lanes, x, y)));
    };
    Bytes pairs[8], fours[4];
    for (int i = 0; i < 8; ++i) pairs[i] = merge(kTag, v[2 * i], v[2 * i + 1]);
    for (int i = 0; i < 4; ++i) fours[i] = merge(hn::Repartition<uint16_t, Tag>(), pairs[2 * i], pairs[2 * i + 1]);
    const hn::Repartition<uint32_t, Tag> words;
    const Bytes all =
        merge(hn::Repartition<uint64_t, Tag>(), merge(words, fours[0], fours[1]), merge(words, fours[2], fours[3]));
    return kLanes == 16 ? all : hn::Min(all, hn::ConcatLowerUpper(kTag, all, all));
}

inline void storeGroup(Bytes v, uint8_t* to) {
    HWY_ALIGN uint8_t lanes[kLanes];
    hn::Store(v, kTag, lanes);
    std::memcpy(to, lanes, kGroup);
}

// Lane k of such a result, in every lane.
inline Bytes everywhere(Bytes v, int k) { return hn::TableLookupBytes(v, hn::Set(kTag, static_cast<uint8_t>(k))); }

// The costs of all cells, in strips of 16 columns. A strip holds row after row, and of a row vector 0 of its 16 cells,
// then vector 1 and so on: whoever walks down the columns reads straight ahead.
// Columns that fill up the last strip hold zeros.
constexpr size_t kNextVector = kGroup * kLanes;  // from vector i of a cell to vector i + 1

struct Volume {
    int rows, cols, D, N, strips;
    Buffer<uint8_t> bytes;
    Volume(int rows, int cols, int D)
        : rows(rows), cols(cols), D(D), N(vectorsFor(D)), strips((cols + kGroup - 1) / kGroup),
          bytes(size_t(rows) * strips * N * kNextVector) {}
    // Vector i of cell (y, x) lies at row(y) + column(x) + i * kNextVector, that of the strip's next column behind it.
    uint8_t* row(int y) const { return bytes.data() + size_t(y) * N * kNextVector; }
    size_t column(unsigned x) const { return x / kGroup * (rows * N * kNextVector) + x % kGroup * kLanes; }
    uint8_t* at(int y, int i, int x) const { return row(y) + column(static_cast<unsigned>(x)) + i * kNextVector; }
};

}  // namespace stripes
