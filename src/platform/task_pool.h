// The worker threads that all image work runs on, and the ways to spread work over them.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/memory.h"

struct ParallelEngine;
using ParallelEngineFn = void (*)(void*);

// A pool of so many workers, but no more than 16 or than there are CPUs; threads = 0 starts one for each online CPU.
// Null on failure.
ParallelEngine* parallelEngineCreate(MHandle memory, uint32_t threads);

// Joins the workers; tasks still pending are dropped. 0; -1 for a null pool, -3 when already stopping.
int32_t parallelEngineDestroy(ParallelEngine* pool);

// Queues fn(arg) and returns its id; -4 while 32 tasks are pending, -1 for a null pool and in a forked
// child, which has no workers. Every id is waited for exactly once, and arg stays valid until then. An
// exception ends in the worker.
int32_t parallelEnginePostTask(ParallelEngine* pool, ParallelEngineFn fn, void* arg);

// Returns when the task has finished: 0; -1 for a null pool and in a forked child.
int32_t parallelEngineWaitTask(ParallelEngine* pool, uint32_t id);

uint32_t parallelEngineThreadCount(ParallelEngine* pool);

// What optional/forced_cpus.h remembers in the pool.
struct ForcedCpus {
    bool forced = false;
    bool wereOnline[16] = {};
};
ForcedCpus& parallelEngineForcedCpus(ParallelEngine* pool);

struct TaskPoolDeleter {
    void operator()(ParallelEngine* pool) const { parallelEngineDestroy(pool); }
};
using TaskPool = std::unique_ptr<ParallelEngine, TaskPoolDeleter>;

namespace detail {
void runBandsOn(ParallelEngine* pool, int count, void (*band)(void* body, int index), void* body);
}

// Splits rows 0 .. rows-1 into `count` bands of equal height (a multiple of align; the last band takes
// the rest) and runs body(int band, int first, int end) for each, on the pool's workers and the calling
// thread together. Without a pool: one band over all rows. Returns, or rethrows what a band threw, only
// after every band has ended. Bands without rows are not run.
// Never call it from a task of the same pool.
template <class Body>
void runBands(ParallelEngine* pool, int count, int rows, int align, Body&& body) {
    if (rows <= 0) return;
    if (!pool || count <= 1) {
        body(0, 0, rows);
        return;
    }
    const int height = rows / count / align * align;
    auto band = [&](int i) {
        const int first = i * height, end = i == count - 1 ? rows : first + height;
        if (first < end) body(i, first, end);
    };
    using Band = decltype(band);
    detail::runBandsOn(
        pool, count, [](void* b, int i) { (*static_cast<Band*>(b))(i); }, &band);
}

// For work whose cut can't be seen in the result: enough bands to keep every worker busy to the end,
// none below minRows.
inline int freeBands(ParallelEngine* pool, int rows, int minRows = 8) {
    if (!pool) return 1;
    const int most = static_cast<int>(parallelEngineThreadCount(pool) + 1) * 4;
    const int fit = rows / (minRows > 0 ? minRows : 1);
    return fit < 1 ? 1 : fit < most ? fit : most;
}

// Runs body(int row) for every row, spread over the pool.
template <class Body>
void forRows(ParallelEngine* pool, int rows, Body&& body) {
    runBands(pool, freeBands(pool, rows, 16), rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) body(y);
    });
}
