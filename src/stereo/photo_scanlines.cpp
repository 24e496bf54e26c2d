// Semi-global matching on vectors that hold all disparities of a cell.
//
// Cells are worked on in groups whose paths don't depend on each other: 16 columns on the way down and up, four rows
// in both directions along them. A group finds its minima together, which takes a third of the work.
#include "stereo/photo_scanlines.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "stereo/parallel_items.h"

namespace {

using namespace stripes;

// The costs of one cell, or of the paths that reach it.
template <int N>
struct Cell {
    Bytes v[N];
};

template <int N>
inline Cell<N> load(const uint8_t* p, size_t nextVector = kLanes) {
    Cell<N> c;
    for (int i = 0; i < N; ++i) c.v[i] = hn::Load(kTag, p + i * nextVector);
    return c;
}
template <int N>
inline void store(const Cell<N>& c, uint8_t* p) {
    for (int i = 0; i < N; ++i) hn::Store(c.v[i], kTag, p + i * kLanes);
}
template <int N>
inline void add(const Cell<N>& c, uint8_t* p) {
    for (int i = 0; i < N; ++i)
        hn::Store(hn::SaturatedAdd(hn::Load(kTag, p + i * kLanes), c.v[i]), kTag, p + i * kLanes);
}
template <int N>
inline Bytes minimum(const Cell<N>& c) {
    Bytes least = c.v[0];
    for (int i = 1; i < N; ++i) least = hn::Min(least, c.v[i]);
    return least;
}

// One step of a path: from the path costs of the cell before, whose minimum is `least`, to those of a cell with these
// costs.
template <int N>
inline Cell<N> step(const Cell<N>& path, Bytes least, Bytes jump, const Cell<N>& costs, Bytes smallStep) {
    Cell<N> beside, reached;
    for (int i = 0; i < N; ++i) beside.v[i] = hn::SaturatedAdd(path.v[i], smallStep);
    const Bytes before = slideTowardsLast(beside.v[N - 1]), after = slideTowardsFirst(beside.v[0]);
    const Bytes anywhere = hn::Add(least, jump);
    for (int i = 0; i < N; ++i) {
        const Bytes neighbour = hn::Min(i ? beside.v[i - 1] : before, i + 1 < N ? beside.v[i + 1] : after);
        const Bytes best = hn::Min(hn::Min(path.v[i], anywhere), neighbour);
        reached.v[i] = hn::SaturatedAdd(costs.v[i], hn::Sub(best, least));
    }
    return reached;
}

template <int N>
class Scanlines {
public:
    Scanlines(ParallelEngine* pool, const Volume& costs, const cv::Mat_<uint8_t>& gray, const StereoGrid& grid,
              const DisparityRange& range, const ScanlinePrices& prices, DisparityPlanes* out)
        : pool_(pool), costs_(costs), grid_(grid), range_(range), rows_(costs.rows), cols_(costs.cols),
          width_(costs.strips * kGroup), rowSize_(size_t(width_) * kCell), gray_(gray), prices_(prices),
          smallStep_(hn::Set(kTag, static_cast<uint8_t>(prices.smallStep))), jumpDown_(rows_ + 1, width_, uint8_t(0)),
          bands_((rows_ + kBandRows - 1) / kBandRows), fromAbove_(rowSize_ * bands_), fromBelow_(rowSize_ * bands_),
          out_(out) {
        for (int i = 0; i < N; ++i) numbers_.v[i] = entryNumbers(i, N);
    }

    void run() {
        runBands(pool_, costs_.strips, costs_.strips, 1, [&](int, int first, int end) {
            for (int s = first; s < end; ++s) keepEdges(s * kGroup);
        });
        forEachItem(
            pool_, bands_, [&] { return Scratch(*this); }, [&](Scratch& scratch, int b) { band(scratch, b); });
    }

private:
    static constexpr int kBandRows = 16, kRowsTogether = 4;
    static constexpr int kEntries = N * kLanes;  // of a cell, unused ones included
    static constexpr size_t kCell = kEntries;    // bytes
    static constexpr size_t kGroupSize = kGroup * kCell;

    struct Scratch {
        Buffer<uint8_t> sums;
        std::vector<uint8_t> best, entry, second;    // of each column
        std::vector<uint8_t> rightCost, rightEntry;  // of each column of the second view, from -dmax on
        std::vector<int16_t> right;
        cv::Mat_<uint8_t> jumpRight;
        explicit Scratch(const Scanlines& s)
            : sums(s.rowSize_ * kBandRows), best(s.width_), entry(s.width_), second(s.width_),
              rightCost(s.width_ + kEntries), rightEntry(rightCost.size()), right(s.cols_),
              jumpRight(kRowsTogether, s.cols_ + 1, uint8_t(0)) {}
    };

    // The prices of jumps between cells of these gray values.
    void findJumps(const uint8_t* here, const uint8_t* before, uint8_t* __restrict prices, int count) const {
        const ScanlinePrices rule = prices_;
        for (int x = 0; x < count; ++x)
            prices[x] = static_cast<uint8_t>(rule.jumpAcross(std::abs(here[x] - before[x])));
    }

    // Moves the paths of a group of columns into a row: from the cells `before` to the cells `after`, which may be the
    // same. least: the minima of the path costs, one a column. reached(path costs, column of the group) sees each cell.
    template <class Reached>
    void stepGroup(const uint8_t* before, uint8_t* after, uint8_t* least, const uint8_t* costs, const uint8_t* jump,
                   const Reached& reached) const {
        Bytes minima[kGroup];
        for (int k = 0; k < kGroup; ++k) {
            const Cell<N> cell = step(load<N>(before + k * kCell), hn::Set(kTag, least[k]), hn::Set(kTag, jump[k]),
                                      load<N>(costs + k * kLanes, kNextVector), smallStep_);
            store(cell, after + k * kCell);
            minima[k] = minimum(cell);
            reached(cell, k);
        }
        storeGroup(leastOfEach(minima), least);
    }

    // Walks a strip of columns down and up, and keeps the path costs that enter each band, less their minimum.
    void keepEdges(int x) {
        HWY_ALIGN uint8_t paths[kGroupSize];
        uint8_t least[kGroup];
        auto start = [&] {
            std::memset(paths, 0, sizeof paths);
            std::memset(least, 0, sizeof least);
        };
        auto move = [&](int y, const uint8_t* jump, int ahead) {
            fetchAhead(costs_.at(std::clamp(y + ahead, 0, rows_ - 1), 0, x), N * kNextVector);
            stepGroup(paths, paths, least, costs_.at(y, 0, x), jump + x, [](const Cell<N>&, int) {});
        };
        auto keep = [&](const Buffer<uint8_t>& edges, int y) {
            uint8_t* edge = edges.data() + y / kBandRows * rowSize_ + x * kCell;
            for (int k = 0; k < kGroup; ++k) {
                Cell<N> path = load<N>(paths + k * kCell);
                for (Bytes& v : path.v) v = hn::Sub(v, hn::Set(kTag, least[k]));
                store(path, edge + k * kCell);
            }
        };
        for (int y = 1; y < rows_; ++y)
            findJumps(gray_[y] + x, gray_[y - 1] + x, jumpDown_[y] + x, std::min(kGroup, cols_ - x));
        start();
        for (int y = 0; y < rows_; ++y) {
            if (y % kBandRows == 0) keep(fromAbove_, y);
            move(y, jumpDown_[y], 4);
        }
        start();
        for (int y = rows_ - 1; y >= 0; --y) {
            if (y % kBandRows == kBandRows - 1 || y == rows_ - 1) keep(fromBelow_, y);
            move(y, jumpDown_[y + 1], -4);
        }
    }

    // The sums of a band lie like the costs, but with the vectors of a cell side by side.
    static size_t sumColumn(unsigned x) { return x / kGroup * (kBandRows * kGroupSize) + x % kGroup * kCell; }

    void band(Scratch& scratch, int b) const {
        const int first = b * kBandRows, end = std::min(first + kBandRows, rows_);
        uint8_t* const sums = scratch.sums.data();
        for (int x = 0; x < width_; x += kGroup) sumColumns(sums + sumColumn(x), b, first, end, x);
        for (int y = first; y < end; y += kRowsTogether)
            addRows(scratch, sums + (y - first) * kGroupSize, y, std::min(kRowsTogether, end - y));
        for (int y = first; y < end; ++y) select(scratch, y, sums + (y - first) * kGroupSize);
    }

    // Path costs from above and from below, for a strip of columns of a band.
    void sumColumns(uint8_t* sums, int b, int first, int end, int x) const {
        const size_t from = b * rowSize_ + x * kCell;
        uint8_t least[kGroup] = {};
        const uint8_t* before = fromAbove_.data() + from;
        for (int y = first; y < end; ++y) {
            uint8_t* row = sums + (y - first) * kGroupSize;
            fetchAhead(costs_.at(y, 0, std::min(x + kGroup, width_ - kGroup)), N * kNextVector);
            stepGroup(before, row, least, costs_.at(y, 0, x), jumpDown_[y] + x, [](const Cell<N>&, int) {});
            before = row;
        }
        HWY_ALIGN uint8_t paths[kGroupSize];
        std::memset(least, 0, sizeof least);
        before = fromBelow_.data() + from;
        for (int y = end - 1; y >= first; --y) {
            uint8_t* row = sums + (y - first) * kGroupSize;
            stepGroup(before, paths, least, costs_.at(y, 0, x), jumpDown_[y + 1] + x,
                      [&](const Cell<N>& cell, int k) { add(cell, row + k * kCell); });
            before = paths;
        }
    }

    // Adds the path costs from the left and from the right of up to four rows. Each path waits for its own last step
    // only, so that eight of them keep the processor busy.
    void addRows(Scratch& scratch, uint8_t* sums, int y, int rows) const {
        Cell<N> path[2 * kRowsTogether];
        Bytes minima[kGroup], least = hn::Zero(kTag);
        for (Cell<N>& p : path)
            for (Bytes& v : p.v) v = hn::Zero(kTag);
        for (Bytes& m : minima) m = hn::Zero(kTag);
        const uint8_t *costs[kRowsTogether], *jumps[kRowsTogether];
        for (int r = 0; r < rows; ++r) {
            costs[r] = costs_.row(y + r);
            const uint8_t* gray = gray_[y + r];
            uint8_t* prices = scratch.jumpRight[r];  // from the column before
            findJumps(gray + 1, gray, prices + 1, cols_ - 1);
            jumps[r] = prices;
        }
        for (int x = 0, back = cols_ - 1; x < cols_; ++x, --back) {
            for (int r = 0; r < rows; ++r) {
                auto move = [&](int k, int column, int price) {
                    path[k] = step(path[k], everywhere(least, k), hn::Set(kTag, jumps[r][price]),
                                   load<N>(costs[r] + costs_.column(column), kNextVector), smallStep_);
                    minima[k] = minimum(path[k]);
                    add(path[k], sums + r * kGroupSize + sumColumn(column));
                };
                move(2 * r, x, x);
                move(2 * r + 1, back, back + 1);
            }
            least = leastOfEach(minima);
        }
    }

    // The winner of each column, its cost and the best one beyond its neighbours.
    void selectBest(Scratch& s, const uint8_t* sums) const {
        for (int x = 0; x < width_; x += kGroup, sums += kBandRows * kGroupSize) {
            Bytes minima[kGroup];
            for (int k = 0; k < kGroup; ++k) minima[k] = minimum(load<N>(sums + k * kCell));
            storeGroup(leastOfEach(minima), &s.best[x]);
            for (int k = 0; k < kGroup; ++k) {
                const Bytes best = hn::Set(kTag, s.best[x + k]);
                Cell<N> sum = load<N>(sums + k * kCell);
                for (int i = 0; i < N; ++i)
                    sum.v[i] = hn::IfThenElse(hn::Eq(sum.v[i], best), numbers_.v[i], hn::Set(kTag, 255));
                minima[k] = minimum(sum);
            }
            storeGroup(leastOfEach(minima), &s.entry[x]);
            for (int k = 0; k < kGroup; ++k) {
                const Bytes before = hn::Set(kTag, static_cast<uint8_t>(s.entry[x + k] - 1));
                Cell<N> sum = load<N>(sums + k * kCell);
                for (int i = 0; i < N; ++i) {
                    const Bytes away = hn::Sub(numbers_.v[i], before);  // 0 to 2: the winner and its neighbours
                    sum.v[i] = hn::Or(sum.v[i], hn::VecFromMask(kTag, hn::Eq(hn::Min(away, hn::Set(kTag, 2)), away)));
                }
                minima[k] = minimum(sum);
            }
            storeGroup(leastOfEach(minima), &s.second[x]);
        }
    }

    // The second view's own choice. Entry j of column x is a candidate of column x - dmax + j there: going left, the
    // candidates of one column move up by an entry, and the larger disparity comes first and wins among equals.
    void selectRight(Scratch& s, const uint8_t* sums) const {
        Cell<N> cost, entry;
        for (int i = 0; i < N; ++i) cost.v[i] = entry.v[i] = hn::Set(kTag, 255);
        auto moveUp = [](Cell<N>& c) {
            const Bytes last = c.v[N - 1];
            for (int i = N - 1; i > 0; --i) c.v[i] = c.v[i - 1];
            c.v[0] = slideTowardsLast(last);
        };
        for (int x = cols_ - 1; x >= 0; --x) {
            // The last lane is final; the lanes before it are overwritten by the next columns.
            hn::StoreU(cost.v[N - 1], kTag, &s.rightCost[x + kEntries - kLanes + 1]);
            hn::StoreU(entry.v[N - 1], kTag, &s.rightEntry[x + kEntries - kLanes + 1]);
            moveUp(cost);
            moveUp(entry);
            const Cell<N> sum = load<N>(sums + sumColumn(x));
            for (int i = 0; i < N; ++i) {
                const Bytes lower = hn::Min(cost.v[i], sum.v[i]);
                entry.v[i] = hn::IfThenElse(hn::Eq(lower, cost.v[i]), entry.v[i], numbers_.v[i]);
                cost.v[i] = lower;
            }
        }
        HWY_ALIGN uint8_t costs[kCell], entries[kCell];
        store(cost, costs);
        store(entry, entries);
        for (int j = 0; j < kEntries; ++j) {
            s.rightCost[j] = costs[j % N * kLanes + j / N];
            s.rightEntry[j] = entries[j % N * kLanes + j / N];
        }
    }

    void select(Scratch& s, int y, const uint8_t* sums) const {
        selectBest(s, sums);
        selectRight(s, sums);
        const int dmax = range_.dmax();
        int16_t *raw = out_->raw[y], *checked = out_->checked[y];
        uint16_t* confidence = out_->confidence[y];
        for (int x = 0; x < cols_; ++x) {
            raw[x] = checked[x] = static_cast<int16_t>(16 * (dmax - s.entry[x]));
            confidence[x] = stereoConfidence(s.best[x], s.second[x]);
        }
        const int16_t noMatch = markOf(kNoMatch, range_.dmin);
        for (int x = 0; x < cols_; ++x) {
            const int column = x + dmax;
            const bool seen = column >= 0 && column < cols_ + kEntries && s.rightCost[column] < 255;
            s.right[x] = seen ? static_cast<int16_t>(16 * (dmax - s.rightEntry[column])) : noMatch;
        }
        stereoMarkLeftRightRow(raw, s.right.data(), checked, grid_, range_, grid_.columnStep);
        const uint8_t* costs = costs_.row(y);
        for (int x = 0; x < cols_; ++x) {
            const uint8_t* cell = costs + costs_.column(x);
            auto cost = [&](unsigned entry) { return int(cell[entry % N * kNextVector + entry / N]); };
            raw[x] = stereoDisparityBetween(cost, s.entry[x], range_);
        }
    }

    ParallelEngine* pool_;
    const Volume& costs_;
    const StereoGrid& grid_;
    DisparityRange range_;
    int rows_, cols_, width_;  // width_: columns with those that fill up the last group
    size_t rowSize_;           // bytes of one row of cells, vectors of a cell side by side
    const cv::Mat_<uint8_t>& gray_;
    ScanlinePrices prices_;
    Bytes smallStep_;
    Cell<N> numbers_;
    cv::Mat_<uint8_t> jumpDown_;  // prices from the row above
    int bands_;
    Buffer<uint8_t> fromAbove_, fromBelow_;  // path costs that enter each band
    DisparityPlanes* out_;
};

}  // namespace

void stereoScanline4(ParallelEngine* pool, const stripes::Volume& costs, const cv::Mat_<uint8_t>& gray,
                     const StereoGrid& grid, const DisparityRange& range, const ScanlinePrices& prices,
                     DisparityPlanes* out) {
    withVectors(costs.N, [&](auto vectors) {
        Scanlines<decltype(vectors)::value>(pool, costs, gray, grid, range, prices, out).run();
    });
}
