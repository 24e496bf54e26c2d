// The parallel loop, on a lent pool or on OpenMP's threads.
#include "tv/parallel.h"

#include <omp.h>

#include <atomic>
#include <climits>
#include <cstdio>
#include <cstring>
#include <exception>

namespace tv {

namespace {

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

int countCpus(const char* list) {
    int cpus = 0;
    for (const char* piece = list; piece; piece = std::strchr(piece, ',')) {
        if (*piece == ',') ++piece;
        const size_t length = std::strcspn(piece, ",");
        int first = 0, last = 0;
        if (!std::memchr(piece, '-', length))
            ++cpus;
        else if (std::sscanf(piece, "%d-%d", &first, &last) == 2)
            cpus += last - first + 1;
        else
            ++cpus;
    }
    return std::max(cpus, 1);
}

int getNumberOfCPUs() {
    static const int cpus = [] {
        char line[2000] = "";
        if (std::FILE* file = std::fopen("/sys/devices/system/cpu/possible", "r")) {
            if (!std::fgets(line, sizeof line, file)) line[0] = 0;
            std::fclose(file);
        }
        return countCpus(line);
    }();
    return cpus;
}

}  // namespace tv
