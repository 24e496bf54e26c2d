// One path of the semi-global matcher on its way through the grid.
#pragma once

#include <algorithm>
#include <cstring>

#include "kestrix/depth_map_estimator/candidates.h"

struct KxSgmPassJob {
    const uint8_t* costs;
    uint8_t* path;                         // the path's costs, laid out like costs
    const uint8_t *horizontal, *vertical;  // of kxGradientPlanes
    int32_t gridWidth, gridHeight, D;
};

namespace semi_global {

using namespace candidates;

constexpr int kSmallStep = 20, kJump = 100, kMostRelief = 90;

// Where a path starts, and along what it goes.
enum Pass { RowsFromTop, ColumnsFromLeft, RowsFromBottom, ColumnsFromRight };

// The way of a path: a line of blocks, over to the next line, and back.
struct Route {
    ptrdiff_t start, along, across;  // blocks
    int length, lines;
    const uint8_t *gradientAlong, *gradientAcross;
};

inline Route routeOf(const KxSgmPassJob& job, Pass pass) {
    const int width = job.gridWidth, height = job.gridHeight, rows = height & ~1, columns = width & ~1;
    switch (pass) {
        case RowsFromTop: return {0, 1, width, width, rows, job.horizontal, job.vertical};
        case ColumnsFromLeft: return {0, width, 1, height, columns, job.vertical, job.horizontal};
        case RowsFromBottom: return {ptrdiff_t(rows - 1) * width, 1, -width, width, rows, job.horizontal, job.vertical};
        default: return {columns - 1, width, -1, height, columns, job.vertical, job.horizontal};
    }
}

template <class Block>
class Walker {
public:
    Walker(const KxSgmPassJob& job, Pass pass) : Walker(job, routeOf(job, pass)) {}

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
inline void copyOddLine(const KxSgmPassJob& job, Pass pass) {
    const bool alongRows = pass == RowsFromTop || pass == RowsFromBottom;
    const size_t block = job.D, row = job.gridWidth * block;
    if (alongRows && job.gridHeight % 2)
        std::memcpy(job.path + (job.gridHeight - 1) * row, job.costs + (job.gridHeight - 1) * row, row);
    if (!alongRows && job.gridWidth % 2)
        for (size_t at = row - block; at < row * job.gridHeight; at += row)
            std::memcpy(job.path + at, job.costs + at, block);
}

}  // namespace semi_global
