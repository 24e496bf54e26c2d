// Works through the cells in tasks of one vector of disparities by one strip of columns. A task keeps the running
// column sums of the 68 rows that the arms of one row can reach.
#include "stereo/photo_costs.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "stereo/parallel_items.h"
#include "stereo/regions.h"

namespace {

using namespace stripes;

constexpr int kReach = kLongestArm;
constexpr int kRingRows = 2 * kReach + 2;  // sums up to row y - 34 .. y + 33
constexpr int kMaxCost = 24;

using Words = hn::Vec<hn::Repartition<uint16_t, Tag>>;
constexpr hn::Repartition<uint16_t, Tag> kWords;

// 16-bit sums of a vector's costs: those of the even lanes, then those of the odd ones.
struct Sums {
    Words even, odd;
};
constexpr int kSumsSize = kLanes;  // uint16_t elements

inline Sums load(const uint16_t* p) { return {hn::Load(kWords, p), hn::Load(kWords, p + kLanes / 2)}; }
inline void store(const Sums& s, uint16_t* p) {
    hn::Store(s.even, kWords, p);
    hn::Store(s.odd, kWords, p + kLanes / 2);
}
inline Sums operator+(const Sums& a, const Sums& b) { return {hn::Add(a.even, b.even), hn::Add(a.odd, b.odd)}; }
inline Sums operator-(const Sums& a, const Sums& b) { return {hn::Sub(a.even, b.even), hn::Sub(a.odd, b.odd)}; }

inline Sums split(Bytes costs) {
    const Words w = hn::BitCast(kWords, costs);
    return {hn::And(w, hn::Set(kWords, 0xFF)), hn::ShiftRight<8>(w)};
}
inline Bytes join(const Sums& s) { return hn::BitCast(kTag, hn::Or(s.even, hn::ShiftLeft<8>(s.odd))); }

// Division of a region's sum by its number of cells n, rounded to nearest, in 16 bits: the high half of
// (sum + add) * scale, shifted right.
struct Divisor {
    uint16_t scale, add, shift;
};

// Up to here sum + n / 2 + 1 fits 16 bits.
constexpr int kSmallRegion = 65535 / (2 * kMaxCost + 1) * 2 - 2;

std::vector<Divisor> divisors() {
    std::vector<Divisor> table(kSmallRegion + 1);
    for (uint32_t n = 1; n <= kSmallRegion; ++n) {
        uint16_t shift = 0;
        while ((n >> shift) > 1) ++shift;
        // One of the two scales around 2^(16 + shift) / n is exact for every 16-bit sum; the lower one needs a sum
        // that is larger by one.
        const uint32_t power = 1u << (16 + shift), low = (power - 1) / n, excess = (low + 1) * n - power;
        const bool upper = low + 1 < 65536 && excess < (1u << shift);
        table[n] = {static_cast<uint16_t>(upper ? low + 1 : low), static_cast<uint16_t>(n / 2 + !upper), shift};
    }
    return table;
}

// The second view's bits, each row dealt out like the entries of a cell: N phases of every N-th column.
class DealtView {
public:
    DealtView(ParallelEngine* pool, const ViewFeatures& view, int N)
        : phase_((view.bits[0].cols + N - 1) / N + kLanes), plane_(size_t(phase_) * N), place_(view.bits[0].cols + N),
          bytes_(plane_ * 3 * view.bits[0].rows) {
        const int rows = view.bits[0].rows, cols = view.bits[0].cols;
        for (size_t x = 0; x < place_.size(); ++x) place_[x] = static_cast<int32_t>(x % N * phase_ + x / N);
        runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
            for (int y = first; y < end; ++y) {
                for (int b = 0; b < 3; ++b) {
                    uint8_t* out = bytes_.data() + (size_t(y) * 3 + b) * plane_;
                    std::memset(out, 0, plane_);
                    withVectors(N, [&](auto phases) { deal<phases>(view.bits[b][y], cols, out); });
                }
            }
        });
    }
    const uint8_t* row(int y) const { return bytes_.data() + size_t(y) * 3 * plane_; }
    size_t plane() const { return plane_; }
    // Where the vector begins whose first lane is column x.
    const int32_t* places() const { return place_.data(); }

private:
    template <int N>
    void deal(const uint8_t* in, int cols, uint8_t* __restrict out) const {
        for (int p = 0; p < N; ++p, out += phase_)
            for (int i = 0; i < (cols - p + N - 1) / N; ++i) out[i] = in[p + N * i];
    }

    int phase_;
    size_t plane_;
    std::vector<int32_t> place_;
    Buffer<uint8_t> bytes_;
};

inline Bytes differingBits(Bytes a, Bytes b, Bytes c) {
    return hn::Add(hn::PopulationCount(a), hn::Add(hn::PopulationCount(b), hn::PopulationCount(c)));
}

struct Scratch {
    Buffer<uint16_t> ring;
    Buffer<uint16_t> before;           // of one row: sums of the columns left of each one; may wrap
    std::vector<int32_t> cellsBefore;  // and how many cells they are made of
    explicit Scratch(int width)
        : ring(size_t(width) * kSumsSize * kRingRows), before(size_t(width + 1) * kSumsSize), cellsBefore(width + 1) {}
};

class PhotoCosts {
public:
    PhotoCosts(ParallelEngine* pool, const MatchFeatures& f, const SupportArms& arms, const DisparityRange& range)
        : features_(f), arms_(arms), range_(range), volume_(arms.left.rows, arms.left.cols, range.D),
          second_(pool, f.second, volume_.N), divisors_(divisors()) {
        const int strips = std::max((volume_.cols + kWidest - 1) / kWidest, (kFewestTasks + volume_.N - 1) / volume_.N);
        const int width = (volume_.cols + strips - 1) / strips;
        forEachItem(
            pool, strips * volume_.N, [&] { return Scratch(width + 2 * kReach); },
            [&](Scratch& scratch, int item) {
                const int first = item / volume_.N * width, end = std::min(first + width, volume_.cols);
                if (first < end) strip(scratch, item % volume_.N, first, end);
            });
    }

    stripes::Volume&& takeVolume() { return std::move(volume_); }

private:
    // Wide strips have few columns that the next one sums again; too few tasks leave threads idle.
    static constexpr int kWidest = 512, kFewestTasks = 4;

    // Vector i of the columns [first, end), all rows.
    void strip(Scratch& scratch, int i, int first, int end) {
        const int rows = volume_.rows, from = std::max(first - kReach, 0), to = std::min(end + kReach, volume_.cols);
        const size_t rowSize = size_t(to - from) * kSumsSize;
        uint16_t* const ring = scratch.ring.data();
        auto ringRow = [&](int y) { return ring + (y + kRingRows) % kRingRows * rowSize; };
        std::memset(ringRow(-1), 0, rowSize * sizeof(uint16_t));
        const Bytes unused = unusedLanes(i, volume_.N, range_.D);
        int summed = 0;
        for (int y = 0; y < rows; ++y) {
            for (; summed < std::min(y + kReach + 1, rows); ++summed)
                addCosts(ringRow(summed - 1), ringRow(summed), summed, i, from, to);
            sumColumns(scratch, y, from, to, rowSize);
            means(scratch, y, i, first, end, from, unused);
        }
    }

    // next = sums + the costs of row y.
    void addCosts(const uint16_t* sums, uint16_t* next, int y, int i, int from, int to) const {
        const uint8_t *own0 = features_.main.bits[0][y], *own1 = features_.main.bits[1][y],
                      *own2 = features_.main.bits[2][y];
        const uint8_t* theirs = second_.row(y);
        const size_t plane = second_.plane();
        fetchAhead(second_.row(std::min(y + 1, volume_.rows - 1)), 3 * plane);
        const int32_t* place = second_.places() + features_.origin - range_.dmax() + i;
        for (int x = from; x < to; ++x, sums += kSumsSize, next += kSumsSize) {
            const uint8_t* other = theirs + place[x];
            const Bytes costs = differingBits(hn::Xor(hn::Set(kTag, own0[x]), hn::LoadU(kTag, other)),
                                              hn::Xor(hn::Set(kTag, own1[x]), hn::LoadU(kTag, other + plane)),
                                              hn::Xor(hn::Set(kTag, own2[x]), hn::LoadU(kTag, other + 2 * plane)));
            store(load(sums) + split(costs), next);
        }
    }

    // Adds up what the up and down arms of row y cover, column by column.
    void sumColumns(Scratch& scratch, int y, int from, int to, size_t rowSize) const {
        const uint8_t *up = arms_.up[y], *down = arms_.down[y];
        const uint16_t* ringRows[kRingRows];
        for (int r = 0; r < kRingRows; ++r)
            ringRows[r] = scratch.ring.data() + (y + r - kReach - 1 + kRingRows) % kRingRows * rowSize;
        uint16_t* before = scratch.before.data();
        Sums total = {hn::Zero(kWords), hn::Zero(kWords)};
        store(total, before);
        int32_t* cells = scratch.cellsBefore.data();
        size_t at = 0;
        for (int x = from; x < to; ++x, ++cells, at += kSumsSize) {
            cells[1] = cells[0] + up[x] + down[x] + 1;
            total = total + (load(ringRows[kReach + 1 + down[x]] + at) - load(ringRows[kReach - up[x]] + at));
            before += kSumsSize;
            store(total, before);
        }
    }

    void means(const Scratch& scratch, int y, int i, int first, int end, int from, Bytes unused) const {
        const uint8_t *left = arms_.left[y], *right = arms_.right[y];
        const int32_t* cells = scratch.cellsBefore.data() - from;
        uint8_t* const out = volume_.row(y) + i * kNextVector;
        for (int x = first; x < end; ++x) {
            const uint16_t* here = scratch.before.data() + size_t(x - from) * kSumsSize;
            const Sums low = load(here - left[x] * kSumsSize), high = load(here + (right[x] + 1) * kSumsSize);
            const int n = cells[x + right[x] + 1] - cells[x - left[x]];
            const Bytes mean = n <= kSmallRegion ? smallMean(high - low, divisors_[n])
                                                 : largeMean(high - load(here), load(here) - low, n);
            hn::Store(hn::Or(mean, unused), kTag, out + volume_.column(x));
        }
        if (end == volume_.cols)
            for (int x = end; x < volume_.strips * kGroup; ++x) hn::Store(hn::Zero(kTag), kTag, volume_.at(y, i, x));
    }

    static Bytes smallMean(const Sums& sum, const Divisor& by) {
        const Words add = hn::Set(kWords, by.add), scale = hn::Set(kWords, by.scale);
        return join({hn::ShiftRightSame(hn::MulHigh(hn::Add(sum.even, add), scale), by.shift),
                     hn::ShiftRightSame(hn::MulHigh(hn::Add(sum.odd, add), scale), by.shift)});
    }

    // The sum of a large region doesn't fit 16 bits, but those of its halves do.
    static Bytes largeMean(const Sums& right, const Sums& left, int n) {
        const Words scale = hn::Set(kWords, static_cast<uint16_t>((1u << 27) / n));
        const Words cells = hn::Set(kWords, static_cast<uint16_t>(n)),
                    half = hn::Set(kWords, static_cast<uint16_t>(n / 2));
        const Words most = hn::Set(kWords, static_cast<uint16_t>(n - 1));
        auto mean = [&](Words a, Words b) {
            // Too small by one at most, which the remainder shows.
            const Words about =
                hn::ShiftRight<10>(hn::MulHigh(hn::Add(hn::ShiftRight<1>(a), hn::ShiftRight<1>(b)), scale));
            const Words rest = hn::Sub(hn::Add(hn::Add(a, b), half), hn::Mul(about, cells));
            return hn::Sub(about, hn::VecFromMask(kWords, hn::Gt(rest, most)));
        };
        return join({mean(right.even, left.even), mean(right.odd, left.odd)});
    }

    const MatchFeatures& features_;
    const SupportArms& arms_;
    DisparityRange range_;
    Volume volume_;
    DealtView second_;
    std::vector<Divisor> divisors_;
};

}  // namespace

stripes::Volume stereoPhotoCosts(ParallelEngine* pool, const MatchFeatures& features, const SupportArms& arms,
                                 const DisparityRange& range) {
    return PhotoCosts(pool, features, arms, range).takeVolume();
}
