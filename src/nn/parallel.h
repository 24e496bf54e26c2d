// Spreads the work of one layer over threads.
#pragma once

#include <omp.h>
#include <cstdint>

#include "nn/tensor.h"

// Runs body(i, worker) for i = 0 .. count-1 on up to `threads` threads; worker is below threads, and no
// two calls at a time share one. `cost` is about how many multiplications, or values copied, an item takes:
// a network has a hundred layers, and waking threads for a few microseconds of work is a loss. All loops of a run
// take the same number of threads, because a team that changes its size is built anew.
// body must not throw. What it computes may not depend on the cut.
template <class Body>
void parallelFor(int threads, int64_t count, int64_t cost, Body&& body) {
    constexpr double kWorthAThread = 32768;
    if (threads <= 1 || count < 2 || double(count) * double(cost) < 2 * kWorthAThread) {
        for (int64_t i = 0; i < count; ++i) body(i, 0);
        return;
    }
#pragma omp parallel for schedule(static) num_threads(threads)
    for (int64_t i = 0; i < count; ++i) body(i, omp_get_thread_num());
}

// For layers that treat every channel by itself: body(channel, worker). `cost` is that of one value.
template <class Body>
void forChannels(int threads, const McnnTensorSlot& map, int64_t cost, Body&& body) {
    parallelFor(threads, map.iImgChnl, map.planeSize() * cost,
                [&](int64_t c, int worker) { body(int32_t(c), worker); });
}
