// The task pool: a ring of pending tasks, a ring of finished ids, and the workers between them.
#include "platform/task_pool.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <mutex>
#include <new>
#include <string>

const char* parallelEngineCpuFolder = "/sys/devices/system/cpu";

namespace {

constexpr uint32_t kRing = 32;
constexpr uint32_t kMaxWorkers = 16;
constexpr uint32_t kLastId = 0x7FFFFFFF;  // never given
constexpr uint32_t kBandTask = 0xFFFFFFFF;  // counted by its BandJob instead of the done ring
constexpr auto kSpin = std::chrono::microseconds(20);

void* parallelEngineAlloc(MHandle memory, size_t size) {
    return memory ? MMemAlloc(memory, size) : std::malloc(size);
}

void parallelEngineFree(MHandle memory, void* block) {
    if (memory)
        MMemFree(memory, block);
    else
        std::free(block);
}

inline void relax() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("yield");
#endif
}

// Sleeping and waking costs more than most bands take: look around for a moment first.
template <class Ready>
void spinUntil(Ready ready) {
    const auto end = std::chrono::steady_clock::now() + kSpin;
    do {
        for (int i = 0; i < 32; ++i) {
            if (ready()) return;
            relax();
        }
    } while (std::chrono::steady_clock::now() < end);
}

struct ParallelEngineTask {
    ParallelEngineFn fn;
    void* arg;
    uint32_t id;
};

struct WorkerArg {
    uint32_t index;
    ParallelEngine* pool;
};

// One runBands call. Workers and the caller take bands from it until none is left.
struct BandJob {
    void (*band)(void*, int);
    void* body;
    int count;
    std::atomic<int> next{0};
    std::atomic<int> helpers{0};  // tasks of this job that have not ended
    std::mutex errorMutex;
    std::exception_ptr error;

    void work() {
        for (int i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
            try {
                band(body, i);
            } catch (...) {
                std::lock_guard<std::mutex> lock(errorMutex);
                if (!error) error = std::current_exception();
            }
        }
    }
};

uint32_t cpus(int which) {
    const long n = sysconf(which);
    return n > 0 ? static_cast<uint32_t>(n) : 1;
}

}  // namespace

struct ParallelEngine {
    std::mutex taskMutex, doneMutex;
    std::condition_variable taskAvailable, taskDone;
    ParallelEngineTask tasks[kRing];
    uint32_t taskHead = 0;
    std::atomic<uint32_t> pending{0};  // written under taskMutex
    uint32_t done[kRing];
    uint32_t doneHead = 0, doneCount = 0;
    std::atomic<bool> stop{false};
    pthread_t threads[kMaxWorkers];
    uint32_t threadCount = 0;
    WorkerArg workerArgs[kMaxWorkers];
    MHandle memory = nullptr;
    uint32_t cpuSlots = 0;
    bool cpusForced = false;
    uint32_t savedOnline[kMaxWorkers] = {};
    uint32_t nextId = 0;
};

namespace {

void* parallelEngineWorker(void* argument) {
    ParallelEngine* pool = static_cast<WorkerArg*>(argument)->pool;
    for (;;) {
        spinUntil([&] { return pool->pending.load(std::memory_order_relaxed) || pool->stop; });
        ParallelEngineTask task;
        {
            std::unique_lock<std::mutex> lock(pool->taskMutex);
            pool->taskAvailable.wait(lock, [&] { return pool->pending || pool->stop; });
            if (pool->stop) return nullptr;
            task = pool->tasks[pool->taskHead];
            pool->taskHead = (pool->taskHead + 1) % kRing;
            --pool->pending;
        }
        try {
            task.fn(task.arg);
        } catch (...) {
            // A task reports its own failures; one that doesn't must not take the camera app down.
        }
        {
            std::lock_guard<std::mutex> lock(pool->doneMutex);
            if (task.id == kBandTask)
                static_cast<BandJob*>(task.arg)->helpers.fetch_sub(1, std::memory_order_release);
            else if (pool->doneCount < kRing)
                pool->done[(pool->doneHead + pool->doneCount++) % kRing] = task.id;
            else
                std::puts("Task lost");
        }
        pool->taskDone.notify_all();
    }
}

void stopAndFree(ParallelEngine* pool) {
    {
        std::lock_guard<std::mutex> lock(pool->taskMutex);
        pool->stop = true;
    }
    pool->taskAvailable.notify_all();
    for (uint32_t i = 0; i < pool->threadCount; ++i) pthread_join(pool->threads[i], nullptr);
    const MHandle memory = pool->memory;
    pool->~ParallelEngine();
    parallelEngineFree(memory, pool);
}

std::string onlineFile(uint32_t cpu) {
    return std::string(parallelEngineCpuFolder) + "/cpu" + std::to_string(cpu) + "/online";
}

bool writeOnline(uint32_t cpu, bool online) {
    std::FILE* file = std::fopen(onlineFile(cpu).c_str(), "wt");
    if (!file) return false;
    const bool written = std::fputc(online ? '1' : '0', file) != EOF;
    return std::fclose(file) == 0 && written;
}

}  // namespace

ParallelEngine* parallelEngineCreate(MHandle memory, uint32_t threads) {
    void* block = parallelEngineAlloc(memory, sizeof(ParallelEngine));
    if (!block) return nullptr;
    ParallelEngine* pool = new (block) ParallelEngine;
    pool->memory = memory;
    pool->cpuSlots = std::min(cpus(_SC_NPROCESSORS_CONF), kMaxWorkers);
    const uint32_t wanted =
        std::min(threads ? std::min(threads, pool->cpuSlots) : cpus(_SC_NPROCESSORS_ONLN), kMaxWorkers);
    for (uint32_t i = 0; i < wanted; ++i) {
        pool->workerArgs[i] = {i, pool};
        if (pthread_create(&pool->threads[i], nullptr, parallelEngineWorker, &pool->workerArgs[i]) != 0) {
            stopAndFree(pool);
            return nullptr;
        }
        ++pool->threadCount;
    }
    return pool;
}

int32_t parallelEngineDestroy(ParallelEngine* pool) {
    if (!pool) return -1;
    if (pool->stop) return -3;
    stopAndFree(pool);
    return 0;
}

int32_t parallelEnginePostTask(ParallelEngine* pool, ParallelEngineFn fn, void* arg) {
    if (!pool) return -1;
    uint32_t id;
    {
        std::lock_guard<std::mutex> lock(pool->taskMutex);
        if (pool->pending == kRing) return -4;
        id = pool->nextId == kLastId ? 0 : pool->nextId;
        pool->nextId = id + 1;
        pool->tasks[(pool->taskHead + pool->pending) % kRing] = {fn, arg, id};
        ++pool->pending;
    }
    pool->taskAvailable.notify_one();
    return static_cast<int32_t>(id);
}

int32_t parallelEngineWaitTask(ParallelEngine* pool, uint32_t id) {
    if (!pool) return -1;
    std::unique_lock<std::mutex> lock(pool->doneMutex);
    for (;;) {
        for (uint32_t i = 0; i < pool->doneCount; ++i) {
            if (pool->done[(pool->doneHead + i) % kRing] != id) continue;
            for (; i + 1 < pool->doneCount; ++i)
                pool->done[(pool->doneHead + i) % kRing] = pool->done[(pool->doneHead + i + 1) % kRing];
            --pool->doneCount;
            return 0;
        }
        pool->taskDone.wait(lock);
    }
}

uint32_t parallelEngineThreadCount(ParallelEngine* pool) {
    return pool ? pool->threadCount : 0;
}

void detail::runBandsOn(ParallelEngine* pool, int count, void (*band)(void*, int), void* body) {
    BandJob job;
    job.band = band;
    job.body = body;
    job.count = count;
    auto help = [](void* j) { static_cast<BandJob*>(j)->work(); };
    const ParallelEngineTask task = {help, &job, kBandTask};
    {
        std::lock_guard<std::mutex> lock(pool->taskMutex);
        const uint32_t helpers =
            std::min({static_cast<uint32_t>(count - 1), pool->threadCount, kRing - pool->pending.load()});
        job.helpers.store(static_cast<int>(helpers), std::memory_order_relaxed);
        for (uint32_t i = 0; i < helpers; ++i)
            pool->tasks[(pool->taskHead + pool->pending + i) % kRing] = task;
        pool->pending += helpers;
    }
    pool->taskAvailable.notify_all();
    job.work();

    // Every band is taken. Helpers that no worker has begun have nothing left to do: take them back, so
    // that a worker busy with something else doesn't hold this call up.
    {
        std::lock_guard<std::mutex> lock(pool->taskMutex);
        uint32_t kept = 0, taken = 0;
        for (uint32_t i = 0; i < pool->pending; ++i) {
            const ParallelEngineTask& t = pool->tasks[(pool->taskHead + i) % kRing];
            if (t.id == kBandTask && t.arg == &job)
                ++taken;
            else
                pool->tasks[(pool->taskHead + kept++) % kRing] = t;
        }
        pool->pending = kept;
        job.helpers.fetch_sub(static_cast<int>(taken), std::memory_order_relaxed);
    }
    auto ended = [&] { return job.helpers.load(std::memory_order_acquire) == 0; };
    spinUntil(ended);
    if (!ended()) {
        std::unique_lock<std::mutex> lock(pool->doneMutex);
        pool->taskDone.wait(lock, ended);
    }
    if (job.error) std::rethrow_exception(job.error);
}

void parallelEngineFor(ParallelEngine* pool, const cv::Range& range, const cv::ParallelLoopBody& body,
                       double nstripes) {
    if (!pool) {
        body(range);
        return;
    }
    const int64_t length = int64_t(range.end) - range.start;
    if (length < 1) return;
    const double wanted = nstripes > 0 ? std::min(std::max(nstripes, 1.0), double(length)) : double(length);
    const int stripes = static_cast<int>(std::min<long>(std::lrint(wanted), kMaxWorkers));
    if (stripes == 1) {
        body(range);
        return;
    }
    auto start = [&](int i) { return static_cast<int>(range.start + (i * length + stripes / 2) / stripes); };
    runBands(pool, stripes, stripes, 1, [&](int i, int, int) {
        body(cv::Range(i == 0 ? range.start : start(i), i == stripes - 1 ? range.end : start(i + 1)));
    });
}

void parallelEngineForceCpusOnline(ParallelEngine* pool) {
    const uint32_t configured = cpus(_SC_NPROCESSORS_CONF), online = cpus(_SC_NPROCESSORS_ONLN);
    const uint32_t slots = std::min(configured, kMaxWorkers);
    uint32_t states[kMaxWorkers] = {};
    for (uint32_t i = 0; i < slots; ++i) {
        std::FILE* file = std::fopen(onlineFile(i).c_str(), "rt");
        if (!file) return;
        const int state = std::fgetc(file);
        std::fclose(file);
        if (state == EOF) return;
        states[i] = state != '0';
    }
    std::memcpy(pool->savedOnline, states, sizeof states);
    if (online >= configured) return;
    pool->cpusForced = true;
    for (uint32_t i = 0; i < slots; ++i)
        if (!states[i] && !writeOnline(i, true)) return;
}

void parallelEngineRestoreCpus(ParallelEngine* pool) {
    if (!pool->cpusForced) return;
    pool->cpusForced = false;
    for (uint32_t i = 0; i < pool->cpuSlots; ++i)
        if (!writeOnline(i, pool->savedOnline[i])) return;
}
