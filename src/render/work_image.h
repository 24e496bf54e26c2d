// Images that live for one render, and the loops that run over them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <opencv2/core.hpp>

#include "platform/memory.h"
#include "platform/task_pool.h"

// One block of memory that a render's images share: what a step gives back, the next one takes warm.
// When the block is full they come from the heap.
class WorkMemory {
public:
    explicit WorkMemory(size_t bytes);
    ~WorkMemory() { MMemMgrDestroy(manager_); }
    WorkMemory(const WorkMemory&) = delete;
    WorkMemory& operator=(const WorkMemory&) = delete;
    operator MHandle() const { return manager_; }

private:
    Buffer<uint8_t> block_;
    MHandle manager_;
};

// An uncleared image that owns its memory: other headers for the same pixels don't keep it alive. Rows start at
// multiples of 64 bytes. Throws std::bad_alloc.
class WorkImage : public cv::Mat {
public:
    WorkImage() = default;
    WorkImage(MHandle memory, int rows, int cols, int type);
    WorkImage(WorkImage&&) = default;
    WorkImage& operator=(WorkImage&&) = default;

private:
    Buffer<uint8_t> memory_;
};

// For steps that look at neighbouring rows and follow each other: runs steps(wide, own) for bands of rows, where
// `wide` reaches `margin` rows beyond the band's own ones as far as there are any. What the steps make of the wide
// rows is right in the own ones, and stays in the cache from one step to the next. Bands start at even rows.
template <class Steps>
void forOverlappingBands(ParallelEngine* pool, int rows, int margin, Steps&& steps) {
    runBands(pool, freeBands(pool, rows, 4 * margin), rows, 2, [&](int, int first, int end) {
        steps(cv::Range(std::max(first - margin, 0), std::min(end + margin, rows)), cv::Range(first, end));
    });
}

// Puts a band's own rows into the whole image.
inline void keepOwnRows(const cv::Mat& band, const cv::Range& wide, const cv::Range& own, cv::Mat& whole) {
    for (int y = own.start; y < own.end; ++y)
        MMemCpy(whole.ptr(y), band.ptr(y - wide.start), size_t(band.cols) * band.elemSize());
}

// The first position from x on where the mask is set, or end. Masks are mostly empty: eight bytes at a time.
inline int nextSet(const uint8_t* mask, int x, int end) {
    for (uint64_t eight; x + 8 <= end; x += 8) {
        std::memcpy(&eight, mask + x, 8);
        if (eight) break;
    }
    while (x < end && !mask[x]) ++x;
    return x;
}

void copyImage(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);

// Brings an 8-bit map to dst's size: a copy, the exact 2x enlargement, or bilinear. Throws std::bad_alloc.
void fitMap(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
