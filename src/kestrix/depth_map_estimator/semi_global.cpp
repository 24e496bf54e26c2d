// The four paths, walked together: a step has to wait for the one before it, and four of them fill that time.
#include "kestrix/depth_map_estimator/semi_global.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kestrix/depth_map_estimator/candidates.h"
#include "platform/status.h"

namespace {

using namespace candidates;

constexpr int kSmallStep = 20, kJump = 100, kMostRelief = 90;

// The way of a path: a line of blocks, over to the next line, and back.
struct Route {
    ptrdiff_t start, along, across;  // blocks
    int length, lines;
    const uint8_t *gradientAlong, *gradientAcross;
};

Route routeOf(const KxSgmPassJob& job, int pass) {
    const int width = job.gridWidth, height = job.gridHeight, rows = height & ~1, columns = width & ~1;
    switch (pass) {
        case 0: return {0, 1, width, width, rows, job.horizontal, job.vertical};
        case 1: return {0, width, 1, height, columns, job.vertical, job.horizontal};
        case 2: return {ptrdiff_t(rows - 1) * width, 1, -width, width, rows, job.horizontal, job.vertical};
        default: return {columns - 1, width, -1, height, columns, job.vertical, job.horizontal};
    }
}

template <class Block>
class Walker {
public:
    Walker(const KxSgmPassJob& job, int pass) : Walker(job, routeOf(job, pass)) {}

    bool isDone() const { return lines_ == 0; }
    int leftInLine() const { return left_; }

    HWY_INLINE void step() { move(along_, gradientAlong_); }
    // After so many steps.
    HWY_INLINE void moveAlong(int steps) {
        left_ -= steps;
        if (left_ == 0) endLine();
    }

private:
    HWY_INLINE void endLine() {
        if (--lines_ == 0) {
            for (auto& v : path_.v) v = hn::Add(v, least_);
            path_.store(out_ + at_);
            return;
        }
        move(across_, gradientAcross_);
        along_ = -along_;
        left_ = length_ - 1;
    }

    Walker(const KxSgmPassJob& job, const Route& r)
        : costs_(job.costs), out_(job.path), at_(r.start * Block::kCandidates), block_(r.start), along_(r.along),
          across_(r.across), gradientAlong_(r.gradientAlong), gradientAcross_(r.gradientAcross), length_(r.length),
          lines_(r.length > 0 ? r.lines : 0), left_(r.length - 1) {
        if (lines_ > 0) arrive(Block::load(costs_ + at_));
    }

    // Between two blocks the gradient is that of the upper or left one.
    HWY_INLINE void move(ptrdiff_t by, const uint8_t* gradient) {
        const int change = gradient[by > 0 ? block_ : block_ + by];
        block_ += by;
        at_ += by * Block::kCandidates;
        const auto jump = Block::set(kJump - std::min(change, kMostRelief)), smallStep = Block::set(kSmallStep);
        Block next = Block::load(costs_ + at_);
        for (int i = 0; i < Block::kVectors; ++i) {
            const auto beside = hn::SaturatedAdd(hn::Min(path_.before(i), path_.after(i)), smallStep);
            next.v[i] = hn::Add(next.v[i], hn::Min(hn::Min(path_.v[i], jump), beside));
        }
        arrive(next);
    }
    HWY_INLINE void arrive(Block next) {
        least_ = next.least();
        for (int i = 0; i < Block::kVectors; ++i) path_.v[i] = hn::Sub(next.v[i], least_);
        path_.store(out_ + at_);
    }

    Block path_;  // less their minimum
    typename Block::Vector least_ = Block::set(0);
    const uint8_t* costs_;
    uint8_t* out_;
    ptrdiff_t at_, block_, along_, across_;
    const uint8_t *gradientAlong_, *gradientAcross_;
    int length_, lines_, left_;
};

template <class Block>
void finish(Walker<Block> walker) {
    while (!walker.isDone()) {
        const int steps = walker.leftInLine();
        for (int i = 0; i < steps; ++i) walker.step();
        walker.moveAlong(steps);
    }
}

// What the passes leave out.
void copyOddLine(const KxSgmPassJob& job, int pass) {
    const size_t block = job.D, row = job.gridWidth * block;
    if (pass % 2 == 0 && job.gridHeight % 2)
        std::memcpy(job.path + (job.gridHeight - 1) * row, job.costs + (job.gridHeight - 1) * row, row);
    if (pass % 2 == 1 && job.gridWidth % 2)
        for (size_t at = row - block; at < row * job.gridHeight; at += row)
            std::memcpy(job.path + at, job.costs + at, block);
}

void runPass(const KxSgmPassJob* job, int pass) {
    withCell(job->D, [&](auto cell) { finish(Walker<decltype(cell)>(*job, pass)); });
    copyOddLine(*job, pass);
}

void runAllPasses(const KxSgmPassJob (&jobs)[4]) {
    withCell(jobs[0].D, [&](auto cell) {
        using Path = Walker<decltype(cell)>;
        Path a(jobs[0], 0), b(jobs[1], 1), c(jobs[2], 2), d(jobs[3], 3);
        while (!a.isDone() && !b.isDone() && !c.isDone() && !d.isDone()) {
            const int steps = std::min({a.leftInLine(), b.leftInLine(), c.leftInLine(), d.leftInLine()});
            for (int i = 0; i < steps; ++i) {
                a.step();
                b.step();
                c.step();
                d.step();
            }
            a.moveAlong(steps);
            b.moveAlong(steps);
            c.moveAlong(steps);
            d.moveAlong(steps);
        }
        for (const Path& path : {a, b, c, d}) finish(path);
    });
    for (int pass = 0; pass < 4; ++pass) copyOddLine(jobs[pass], pass);
}

// The two cheapest candidates of the summed paths. Sums stay below 1024, so that the candidate's number fits beside
// them: then all 16-bit values differ, and the smaller candidate wins among equal sums.
template <class Block>
void cheapestTwo(const uint8_t* const paths[4], size_t at, uint16_t* first, uint16_t* second) {
    const hn::Repartition<uint16_t, decltype(Block::kTag)> pairs;
    constexpr int kHalves = 2 * Block::kVectors;
    hn::Vec<decltype(pairs)> sums[kHalves];
    const auto evenBytes = hn::Set(pairs, 255);
    const auto numbers = hn::ShiftLeft<1>(hn::Iota(pairs, 0));
    for (int i = 0; i < Block::kVectors; ++i) {
        auto even = hn::Zero(pairs), odd = even;
        for (int p = 0; p < 4; ++p) {
            const auto both = hn::BitCast(pairs, hn::LoadU(Block::kTag, paths[p] + at + i * Block::kLanes));
            even = hn::Add(even, hn::And(both, evenBytes));
            odd = hn::Add(odd, hn::ShiftRight<8>(both));
        }
        const auto number = hn::Add(numbers, hn::Set(pairs, uint16_t(i * Block::kLanes)));
        sums[2 * i] = hn::Or(hn::ShiftLeft<6>(even), number);
        sums[2 * i + 1] = hn::Or(hn::ShiftLeft<6>(odd), hn::Add(number, hn::Set(pairs, 1)));
    }
    auto least = [&] {
        auto m = sums[0];
        for (int i = 1; i < kHalves; ++i) m = hn::Min(m, sums[i]);
        if constexpr (Block::kLanes > 16) m = hn::Min(m, hn::ConcatLowerUpper(pairs, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<8>(pairs, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<4>(pairs, m, m));
        return hn::Min(m, hn::CombineShiftRightBytes<2>(pairs, m, m));
    };
    const auto best = least();
    for (auto& s : sums) s = hn::Or(s, hn::VecFromMask(pairs, hn::Eq(s, best)));
    *first = hn::GetLane(best);
    *second = hn::GetLane(least());
}

}  // namespace

void kxGradientPlanes(const uint8_t* guide, uint8_t* horizontal, uint8_t* vertical, int32_t gridWidth,
                      int32_t gridHeight) {
    auto differences = [](const uint8_t* a, const uint8_t* b, uint8_t* __restrict out, int count) {
        for (int i = 0; i < count; ++i) out[i] = uint8_t(std::max(a[i], b[i]) - std::min(a[i], b[i]));
    };
    for (int y = 0; y < gridHeight; ++y) {
        const size_t row = size_t(y) * gridWidth;
        differences(guide + row, guide + row + 1, horizontal + row, gridWidth - 1);
        if (y + 1 < gridHeight) differences(guide + row, guide + row + gridWidth, vertical + row, gridWidth);
    }
}

void kxSgmPathStep(uint8_t* previous, const uint8_t* costs, uint8_t* next, int32_t D, int32_t p1, int32_t p2) {
    const uint8_t least = *std::min_element(previous, previous + D);
    for (int k = 0; k < D; ++k) previous[k] = uint8_t(previous[k] - least);
    for (int k = 0; k < D; ++k) {
        int best = std::min<int>(p2, previous[k]);
        if (k > 0) best = std::min(best, previous[k - 1] + p1);
        if (k + 1 < D) best = std::min(best, previous[k + 1] + p1);
        next[k] = uint8_t(costs[k] + best);
    }
}

void kxSgmPass0(const KxSgmPassJob* job) { runPass(job, 0); }
void kxSgmPass1(const KxSgmPassJob* job) { runPass(job, 1); }
void kxSgmPass2(const KxSgmPassJob* job) { runPass(job, 2); }
void kxSgmPass3(const KxSgmPassJob* job) { runPass(job, 3); }

void kxSgmSelectDisparity(KxSgmSelectJob* job) {
    uint32_t sum = 0;
    withCell(job->D, [&](auto cell) {
        for (int y = job->firstRow; y < job->endRow; ++y)
            for (int x = 0; x < job->gridWidth; ++x) {
                const size_t block = size_t(y) * job->gridWidth + x;
                uint16_t first, second;
                cheapestTwo<decltype(cell)>(job->paths, block * job->D, &first, &second);
                const int best = first >> 6;
                const float lead = float((second >> 6) - best) / (float(best) + 0.0001f);
                job->disparity[block] = uint8_t(job->D - 1 - (first & 63));
                job->confidence[block] = lead > 0.8f ? 255 : uint8_t(lead * 255.0f / 0.8f);
                sum += uint32_t(best);
            }
    });
    job->sum = sum;
}

int32_t kxSgmMatch(MHandle memory, const uint8_t* costs, int32_t gridWidth, int32_t gridHeight, int32_t D,
                   const uint8_t* guide, uint8_t* disparity, uint8_t* confidence) {
    int32_t score = kKxSgmNoMemory;
    guarded([&] {
        const size_t blocks = size_t(gridWidth) * gridHeight, volume = blocks * D;
        const Buffer<uint8_t> paths(volume * 4, memory), horizontal(blocks, memory), vertical(blocks, memory);
        kxGradientPlanes(guide, horizontal.data(), vertical.data(), gridWidth, gridHeight);
        KxSgmPassJob jobs[4];
        KxSgmSelectJob select = {{}, gridWidth, gridHeight, D, disparity, confidence, 0, 0, gridHeight};
        for (int i = 0; i < 4; ++i) {
            uint8_t* path = paths.data() + i * volume;
            jobs[i] = {costs, path, horizontal.data(), vertical.data(), gridWidth, gridHeight, D};
            select.paths[i] = path;
        }
        runAllPasses(jobs);
        kxSgmSelectDisparity(&select);
        if (blocks > 0) score = int32_t(2 * select.sum) / int32_t(blocks);
        return QVX_OK;
    });
    return score;
}
