/*
 * Cuts a range into nearly equal stripes and gives each to runBands as one item; without a pool,
 * or with a single stripe, body runs directly on the calling thread.
 */
#include "platform/optional/parallel_for.h"

#include <algorithm>
#include <cmath>

constexpr int kMostStripes = 16;

void parallelEngineFor(ParallelEngine* pool, const cv::Range& range, const cv::ParallelLoopBody& body,
                       double nstripes) {
    if (!pool) {
        body(range);
        return;
    }
    const int64_t length = int64_t(range.end) - range.start;
    if (length < 1) return;
    const double wanted = nstripes > 0 ? std::min(std::max(nstripes, 1.0), double(length)) : double(length);
    const int stripes = static_cast<int>(std::min<long>(std::lrint(wanted), kMostStripes));
    if (stripes == 1) {
        body(range);
        return;
    }
    // Rounded boundaries, in 64 bits so that i * length can't overflow: 0 .. 10 in 3 stripes is
    // cut at 3 and 7.
    auto start = [&](int i) { return static_cast<int>(range.start + (i * length + stripes / 2) / stripes); };
    runBands(pool, stripes, stripes, 1, [&](int i, int, int) {
        body(cv::Range(i == 0 ? range.start : start(i), i == stripes - 1 ? range.end : start(i + 1)));
    });
}
