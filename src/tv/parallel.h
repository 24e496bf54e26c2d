// The tv library's parallel loop. Only one runs in parallel at a time: whatever starts meanwhile, inside its bodies or
// on other threads, runs on the thread that started it.
#pragma once

#include <algorithm>
#include <type_traits>

#include "platform/task_pool.h"

namespace tv {

// While it lives, loops that this thread starts run on the pool; otherwise they run on OpenMP's threads. Those keep
// spinning when they have nothing to do, which on a busy phone takes longer than the work itself.
class PoolForLoops {
public:
    explicit PoolForLoops(ParallelEngine* pool);
    ~PoolForLoops();

private:
    ParallelEngine* before_;
};

// Calls body(i, arg) for every i from begin to end - 1, in any order. What a body throws reaches the caller once all
// threads have stopped; bodies that have not begun may be left out.
void parallel_for(int begin, int end, void (*body)(int index, void* arg), void* arg);
// How many threads a loop would get now.
int getNumThreads();

// body(i) for every i below count.
template <class Body>
void forEach(int count, Body&& body) {
    using Function = std::remove_reference_t<Body>;
    parallel_for(
        0, count, [](int i, void* b) { (*static_cast<Function*>(b))(i); }, &body);
}

// body(first, end) for stripes of the rows, each worth a thread: about grain pixels.
template <class Body>
void inStripes(int rows, int cols, Body&& body, double grain = 65536) {
    const int threads = getNumThreads();
    const double worth = double(rows) * cols / grain + 0.5;
    const int stripes = worth < 2 ? 1 : int(std::min(worth, double(std::min(rows, threads))));
    if (stripes < 2) return body(0, rows);
    const auto cut = [=](int i) { return int(((long long)rows * i + stripes / 2) / stripes); };
    forEach(stripes, [&](int i) { body(cut(i), cut(i + 1)); });
}

}  // namespace tv
