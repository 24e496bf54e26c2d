// The parallel loop, on a lent pool or on OpenMP's threads.
#include "tv/parallel.h"

#include <omp.h>

#include <atomic>
#include <climits>
#include <cstdlib>
#include <exception>

namespace tv {

namespace {

#if defined(__ANDROID__)
// There, OpenMP is a part of this library. An app with another library that brings its own would be ended by the second
// of them to start, unless it is told not to.
[[maybe_unused]] const int besideOthers = setenv("KMP_DUPLICATE_LIB_OK", "TRUE", 0);
#endif

std::atomic<bool> loopBusy{false};
thread_local ParallelEngine* lentPool = nullptr;

void runOnOpenMP(int begin, int count, void (*body)(int index, void* arg), void* arg) {
    std::atomic<bool> failed{false};
    std::exception_ptr error;
#pragma omp parallel for schedule(dynamic, 1)
    for (int i = 0; i < count; ++i) {
        if (failed) continue;
        try {
            body(begin + i, arg);
        } catch (...) {
            if (!failed.exchange(true)) error = std::current_exception();
        }
    }
    if (error) std::rethrow_exception(error);
}

}  // namespace

PoolForLoops::PoolForLoops(ParallelEngine* pool) : before_(lentPool) { lentPool = pool; }
PoolForLoops::~PoolForLoops() { lentPool = before_; }

void parallel_for(int begin, int end, void (*body)(int index, void* arg), void* arg) {
    const long long count = (long long)end - begin;
    if (count < 2 || count > INT_MAX || loopBusy.exchange(true)) {
        for (int i = begin; i < end; ++i) body(i, arg);
        return;
    }
    struct Busy {
        ~Busy() { loopBusy = false; }
    } busy;
    if (lentPool)
        runBands(lentPool, int(count), int(count), 1, [&](int i, int, int) { body(begin + i, arg); });
    else
        runOnOpenMP(begin, int(count), body, arg);
}

int getNumThreads() {
    if (loopBusy) return 1;
    return lentPool ? int(parallelEngineThreadCount(lentPool)) + 1 : omp_get_max_threads();
}

}  // namespace tv
