// Averages discs over column sums, a tile at a time and eight pixels together.
#include "render/disc_blur.h"

#include <hwy/highway.h>

#include <algorithm>

#include "platform/memory.h"
#include "platform/mirrored.h"

namespace hn = hwy::HWY_NAMESPACE;

namespace {

// Sums are made for one tile at a time, so that they stay in the processor's second-level cache.
constexpr int kTileCols = 384, kTileRows = 96;
constexpr int kLanes = 8;  // pixels that are worked on together

using Ints = hn::CappedTag<int32_t, kLanes>;
using Floats = hn::Rebind<float, Ints>;
using IntVec = hn::Vec<Ints>;

// How a kernel treats what lies between two disc sizes, and flat blocks.
struct Rule {
    bool blends;               // mixes a disc size with the next
    bool blendsSharpBlocks;    // also in a flat block between sharp and the smallest disc
    bool exactBlocks;          // means of flat blocks: exact or estimated
    bool exactSharpBlocks;     // the same between sharp and the smallest disc
    int pixelBits, blockBits;  // precision of the mixing fraction
};

constexpr Rule kTable = {true, false, false, false, 14, 14};
constexpr Rule kTablePlain = {true, true, false, true, 14, 14};
constexpr Rule kAperture = {true, true, true, true, 16, 16};
constexpr Rule kAperturePlain = {true, true, false, false, 16, 14};
constexpr Rule kUnmixed = {false, false, false, false, 14, 14};

// For a tile and the border its largest disc reaches: the sums of the weights, and of the weighted values, of
// everything above an element. They wrap at 32 bits; the differences that are read from them don't.
template <int C>
class ColumnSums {
public:
    ColumnSums(MHandle memory, int reach, int rowElements)
        : reach_(reach), row_(size_t(rowElements)), plane_(row_ * size_t(kTileRows + 2 * reach + 1) + kLanes),
          sums_(plane_ * (1 + C), memory) {}

    // The tile's top left pixel is (x0, y0).
    void build(const cv::Mat& weights, const cv::Mat& values, int x0, int y0, int cols, int rows) {
        const int left = x0 - reach_, width = cols + 2 * reach_;
        const int first = std::max(0, -left), end = std::min(width, values.cols - left);  // inside the picture
        for (int c = 0; c <= C; ++c) std::fill_n(sums_.data() + plane_ * size_t(c), row_, 0);
        for (int i = 0; i < rows + 2 * reach_; ++i) {
            int y = y0 - reach_ + i;
            const bool inside = y >= 0 && y < values.rows;
            if (!inside) y = mirrored(y, values.rows);
            const uint32_t* above[1 + C];
            uint32_t* sum[1 + C];
            for (int c = 0; c <= C; ++c) {
                sum[c] = sums_.data() + plane_ * size_t(c) + row_ * size_t(i + 1);
                above[c] = sum[c] - row_;
            }
            if (C == 1 && !inside) {  // luma has no weight out there
                for (int c = 0; c <= C; ++c) std::copy_n(above[c], row_, sum[c]);
                continue;
            }
            const int16_t *w = weights.ptr<int16_t>(y * C) + (left + first) * C, *below = w;
            if (C == 2) below = weights.ptr<int16_t>(y * C + 1) + (left + first) * C;
            const uint8_t* v = values.ptr(y) + (left + first) * C;
            for (int x = 0; x < end - first; ++x) {
                const int weight = C == 1 ? w[x] : (w[2 * x] + w[2 * x + 1] + below[2 * x] + below[2 * x + 1] + 2) >> 2;
                sum[0][first + x] = above[0][first + x] + uint32_t(weight);
                for (int c = 0; c < C; ++c)
                    sum[1 + c][first + x] = above[1 + c][first + x] + uint32_t(weight * v[x * C + c]);
            }
            auto border = [&](int x) {
                const int from = C == 1 ? -1 : mirrored(left + x, values.cols) - left;
                for (int c = 0; c <= C; ++c) sum[c][x] = C == 1 ? 0 : sum[c][from];
            };
            for (int x = 0; x < first; ++x) border(x);
            for (int x = end; x < width; ++x) border(x);
        }
    }

    // Plane 0 holds the weights. The element of the tile's pixel (x, y).
    const int32_t* at(int plane, int x, int y) const {
        return reinterpret_cast<const int32_t*>(sums_.data()) + plane_ * size_t(plane) + row_ * size_t(y + reach_) +
               size_t(x + reach_);
    }

private:
    int reach_;
    size_t row_, plane_;
    Buffer<uint32_t> sums_;
};

// sum / weight, rounded down; 0 without weight. Sums are below 2^31 and means below 256.
inline IntVec exactMean(IntVec sum, IntVec weight) {
    const Ints d;
    const Floats f;
    const IntVec zero = hn::Zero(d), one = hn::Set(d, 1);
    const auto none = hn::Eq(weight, zero);
    const IntVec divisor = hn::IfThenElse(none, one, weight);
    IntVec q = hn::ConvertTo(d, hn::Div(hn::ConvertTo(f, sum), hn::ConvertTo(f, divisor)));
    const IntVec rest = hn::Sub(sum, hn::Mul(q, divisor));  // the quotient is off by one at most
    q = hn::IfThenElse(hn::Lt(rest, zero), hn::Sub(q, one), q);
    q = hn::IfThenElse(hn::Lt(rest, divisor), q, hn::Add(q, one));
    return hn::IfThenElse(none, zero, q);
}

// The same through an 8-bit estimate of the reciprocal, the one that Arm processors have an instruction for.
inline IntVec estimatedMean(IntVec sum, IntVec weight) {
    const Ints d;
    const Floats f;
    const IntVec bits = hn::BitCast(d, hn::ConvertTo(f, weight));
    const IntVec exponent = hn::ShiftRight<23>(bits);
    const IntVec mantissa = hn::And(hn::ShiftRight<15>(bits), hn::Set(d, 255));
    const IntVec a = hn::Add(hn::ShiftLeft<1>(mantissa), hn::Set(d, 513));
    const IntVec quotient = hn::ConvertTo(d, hn::Div(hn::Set(f, 524288.0f), hn::ConvertTo(f, a)));
    const IntVec r = hn::ShiftRight<1>(hn::Add(quotient, hn::Set(d, 1)));
    const IntVec estimate =
        hn::Or(hn::ShiftLeft<23>(hn::Sub(hn::Set(d, 253), exponent)), hn::ShiftLeft<15>(hn::Sub(r, hn::Set(d, 256))));
    const IntVec mean = hn::ConvertTo(d, hn::Mul(hn::ConvertTo(f, sum), hn::BitCast(f, estimate)));
    return hn::IfThenZeroElse(hn::Eq(weight, hn::Zero(d)), mean);
}

// The means of kLanes neighbouring pixels under one disc. at: the elements of the first, for each plane. exact: of
// luma; chroma is always.
template <int C>
inline void discMeans(const int32_t* const (&at)[1 + C], const ApertureKernel& disc, bool exact, uint8_t* out) {
    const Ints d;
    const int32_t* offset = disc.cornerOffsets.data();
    const int32_t* const end = offset + disc.cornerOffsets.size();
    for (size_t lane = 0; lane < kLanes; lane += hn::Lanes(d)) {
        IntVec sum[1 + C];
        for (int c = 0; c <= C; ++c) sum[c] = hn::Zero(d);
        for (const int32_t* o = offset; o < end; o += 2)
            for (int c = 0; c <= C; ++c)
                sum[c] = hn::Add(sum[c], hn::Sub(hn::LoadU(d, at[c] + lane + o[1]), hn::LoadU(d, at[c] + lane + o[0])));
        if constexpr (C == 1) {
            const IntVec means = exact ? exactMean(sum[1], sum[0]) : estimatedMean(sum[1], sum[0]);
            hn::StoreU(hn::DemoteTo(hn::Rebind<uint8_t, Ints>(), means), hn::Rebind<uint8_t, Ints>(), out + lane);
        } else {  // to the nearest level: a little too low, U and V turn gray walls and night skies green
            const IntVec half = hn::ShiftRight<1>(sum[0]);
            const IntVec first = exactMean(hn::Add(sum[1], half), sum[0]);
            const IntVec second = exactMean(hn::Add(sum[2], half), sum[0]);
            const hn::Rebind<uint16_t, Ints> pairs;
            hn::StoreU(hn::DemoteTo(pairs, hn::Or(first, hn::ShiftLeft<8>(second))), pairs,
                       reinterpret_cast<uint16_t*>(out) + lane);
        }
    }
}

template <int C>
class TileBlur {
public:
    TileBlur(const DiscBlurArgs& args, const Rule& rule)
        : a_(args), rule_(rule), top_(int(args.apertures.size()) - 1), reach_(int(args.apertures.back().radius)),
          firstBlurred_(firstLevel(args.levels, rule.blends ? -1 : 0)),
          sums_(args.memory, reach_, discRowElements(2 * reach_ + 1)) {}

    void run(int x0, int y0, int cols, int rows) {
        if (isSharp(x0, y0, cols, rows)) {
            for (int y = y0; y < y0 + rows; ++y)
                MMemCpy(a_.destination.ptr(y) + x0 * C, a_.source.ptr(y) + x0 * C, size_t(cols) * C);
            return;
        }
        sums_.build(a_.weights, a_.values, x0, y0, cols, rows);
        for (int y = 0; y < rows; ++y) {
            blur_ = a_.blurMap.ptr((y0 + y) * C);
            a_.flatBlocks(blur_ + x0 * C, std::min(cols * C, a_.blurMap.cols - x0 * C) / 4, flags_);
            mask_ = a_.blendMask ? a_.blendMask->ptr(y0 + y) : nullptr;
            source_ = a_.source.ptr(y0 + y);
            out_ = a_.destination.ptr(y0 + y);
            for (int x = 0; x < cols; x += kLanes) {
                const int32_t* at[1 + C];
                for (int c = 0; c <= C; ++c) at[c] = sums_.at(c, x, y);
                if (x + kLanes <= cols && allAlike(x0 + x, flags_ + x * C / 4, at)) continue;
                for (int i = 0; i < std::min(kLanes, cols - x); i += kGroup) {
                    const int count = std::min(kGroup, cols - x - i);
                    group(x0 + x + i, count, count == kGroup && isFlat(flags_ + (x + i) * C / 4), at);
                    for (int c = 0; c <= C; ++c) at[c] += kGroup;
                }
            }
        }
    }

private:
    // Pixels that share their flatness, and the blocks in them that share a level when they are flat.
    static constexpr int kGroup = 8 / C, kBlock = 4 / C;

    bool isSharp(int x0, int y0, int cols, int rows) const {
        uint8_t most = 0;
        for (int y = y0; y < y0 + rows; ++y) {
            const uint8_t* d = a_.blurMap.ptr(y * C);
            for (int x = x0 * C; x < (x0 + cols) * C; ++x) most = std::max(most, d[x]);
        }
        return most < firstBlurred_;
    }

    // The lowest blur value of at least this level. Higher values can have a lower one: the second of two passes
    // goes on with other discs.
    static int firstLevel(const BlurLevelTable& levels, int least) {
        const auto reaches = [&](int level) { return level >= least; };
        return int(std::find_if(levels.level.begin(), levels.level.end(), reaches) - levels.level.begin());
    }

    static bool isFlat(const uint8_t* flags) { return !flags[0] && !flags[1]; }  // of a group

    // The pixel at x is mixed with the next disc size, if the kernel does that at its level.
    bool masked(int x, bool flat) const { return !mask_ || mask_[x] || (flat && mask_[x + 3]); }

    bool blends(int level, bool flat) const {
        return rule_.blends && level >= -1 && level < top_ && (!flat || level >= 0 || rule_.blendsSharpBlocks);
    }

    // The usual case: kLanes flat pixels of one level, without mixing. False when it is another.
    bool allAlike(int x, const uint8_t* flags, const int32_t* const (&at)[1 + C]) {
        const int level = a_.levels.level[blur_[x * C]];
        for (int i = 0; i < kLanes; i += kGroup)
            if (!isFlat(flags + i * C / 4)) return false;
        for (int i = 0; i < kLanes; i += kBlock)
            if (a_.levels.level[blur_[(x + i) * C]] != level || (blends(level, true) && masked(x + i, true)))
                return false;
        if (level < 0)
            MMemCpy(out_ + x * C, source_ + x * C, kLanes * C);
        else
            discMeans<C>(at, a_.apertures[size_t(level)], rule_.exactBlocks, out_ + x * C);
        return true;
    }

    // Means of pixels under the discs they name; those below 0 have none. exactSmallest: for the smallest disc.
    void groupMeans(const int32_t* const (&at)[1 + C], const int* discs, int count, bool exactSmallest, bool exact,
                    uint8_t* out) const {
        for (int open = 0; open < count; ++open) {
            if (discs[open] < 0 || std::find(discs, discs + open, discs[open]) != discs + open) continue;
            uint8_t means[kLanes * C];
            discMeans<C>(at, a_.apertures[size_t(discs[open])], discs[open] ? exact : exactSmallest, means);
            for (int i = open; i < count; ++i)
                if (discs[i] == discs[open]) std::copy_n(means + i * C, C, out + i * C);
        }
    }

    void group(int x, int count, bool flat, const int32_t* const (&at)[1 + C]) {
        int level[kGroup], next[kGroup], fraction[kGroup];
        bool sharp = false, mixed = false;
        for (int i = 0; i < count; ++i) {
            const int from = flat ? x + i / kBlock * kBlock : x + i;
            const uint8_t blur = blur_[from * C];
            level[i] = a_.levels.level[blur];
            fraction[i] = a_.levels.fraction[blur];
            next[i] = blends(level[i], flat) && masked(from, flat) ? level[i] + 1 : -1;
            sharp |= level[i] < 0;
            mixed |= next[i] >= 0;
        }
        uint8_t* out = out_ + x * C;
        if (sharp) std::copy_n(source_ + x * C, count * C, out);
        const bool exact = !flat || rule_.exactBlocks;
        groupMeans(at, level, count, exact, exact, out);
        if (!mixed) return;

        uint8_t far[kGroup * C];
        groupMeans(at, next, count, !flat || rule_.exactSharpBlocks, exact, far);
        const int bits = flat ? rule_.blockBits : rule_.pixelBits;
        for (int i = 0; i < count; ++i) {
            const int f = fraction[i] >> (16 - bits);
            for (int c = 0; c < C && next[i] >= 0; ++c)
                out[i * C + c] = uint8_t(
                    (uint32_t((1 << bits) - f) * out[i * C + c] + uint32_t(f) * far[i * C + c] + (1u << (bits - 1))) >>
                    bits);
        }
    }

    const DiscBlurArgs& a_;
    const Rule& rule_;
    const int top_;  // the largest disc
    const int reach_;
    const int firstBlurred_;  // of the blur values
    ColumnSums<C> sums_;
    // The row that is being blurred.
    const uint8_t *blur_ = nullptr, *mask_ = nullptr, *source_ = nullptr;
    uint8_t* out_ = nullptr;
    uint8_t flags_[kTileCols * C / 4];
};

template <class IsFlat>
void reduceBlocks(const uint8_t* p, int blocks, uint8_t* flags, IsFlat isFlat) {
    for (int i = 0; i < blocks; ++i, p += 4) {
        const int low = std::min(std::min(p[0], p[1]), std::min(p[2], p[3]));
        const int high = std::max(std::max(p[0], p[1]), std::max(p[2], p[3]));
        flags[i] = isFlat(low, high, (p[0] + p[1] + p[2] + p[3] + 2) >> 2) ? 0 : 255;
    }
}

template <int C>
void discBlur(const DiscBlurArgs& args, const Rule& rule) {
    const int rows = args.destination.rows, cols = args.destination.cols;
    runBands(args.pool, std::max(rows / kTileRows, 1), rows, 1, [&](int, int first, int end) {
        TileBlur<C> tile(args, rule);
        for (int y = first; y < end; y += kTileRows)
            for (int x = 0; x < cols; x += kTileCols)
                tile.run(x, y, std::min(kTileCols, cols - x), std::min(kTileRows, end - y));
    });
}

}  // namespace

void nearlyEqualBlocks(const uint8_t* blur, int blocks, uint8_t* flags) {
    reduceBlocks(blur, blocks, flags, [](int low, int high, int mean) { return high - mean < 2 && mean - low < 2; });
}

void equalBlocks(const uint8_t* blur, int blocks, uint8_t* flags) {
    reduceBlocks(blur, blocks, flags, [](int low, int high, int) { return low == high; });
}

int32_t discRowElements(int32_t diameter) { return (kTileCols + diameter + 2 * kLanes) / kLanes * kLanes; }

void bokehTableBlur(const DiscBlurArgs& args) { discBlur<1>(args, kTable); }
void bokehTableBlurPlain(const DiscBlurArgs& args) { discBlur<1>(args, kTablePlain); }
void bokehTableBlurChroma(const DiscBlurArgs& args) { discBlur<2>(args, kUnmixed); }
void bokehApertureBlur(const DiscBlurArgs& args) { discBlur<1>(args, kAperture); }
void bokehApertureBlurPlain(const DiscBlurArgs& args) { discBlur<1>(args, kAperturePlain); }
void bokehTableBlurType2(const DiscBlurArgs& args) { discBlur<1>(args, kUnmixed); }
