// The task pool: a ring of pending tasks, and the workers that empty it. A task has finished when it is neither
// pending nor with a worker.
//
// Waking a thread takes longer than most bands do. So whoever brings work wakes one sleeping worker, and each worker
// that leaves work behind wakes the next. Nobody falls asleep while something is pending.
#include "platform/task_pool.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <exception>
#include <iterator>
#include <mutex>
#include <new>

#include "platform/signals_blocked.h"

namespace {

constexpr uint32_t kRing = 32;
constexpr uint32_t kMaxWorkers = 16;
constexpr uint32_t kLastId = 0x7FFFFFFF;  // never given
constexpr uint32_t kNoId = 0xFFFFFFFF;    // of tasks that nobody waits for by id
constexpr auto kSpin = std::chrono::microseconds(20);

void* parallelEngineAlloc(MHandle memory, size_t size) { return memory ? MMemAlloc(memory, size) : std::malloc(size); }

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

struct Worker {
    ParallelEngine* pool = nullptr;
    pthread_t thread;
    uint32_t task = kNoId;  // the id of the one it is at
    bool asleep = false;
    std::condition_variable wakeUp;  // its own: glibc before 2.41 can lose a single wake-up among several sleepers
};

// One runBands call. Workers and the caller take bands from it until none is left.
struct BandJob {
    void (*band)(void*, int);
    void* body;
    int count;
    std::atomic<int> next{0};
    std::atomic<int> helpers{0};  // workers that may still be at it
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
    std::mutex mutex;  // guards the ring, the flags and the workers
    std::condition_variable taskDone;
    ParallelEngineTask tasks[kRing];
    uint32_t taskHead = 0;
    std::atomic<uint32_t> pending{0};
    std::atomic<bool> stop{false};
    Worker workers[kMaxWorkers];
    uint32_t threadCount = 0;
    MHandle memory = nullptr;
    ForcedCpus forcedCpus;
    uint32_t nextId = 0;
    const pid_t process = getpid();

    // A forked child has the pool, but none of its threads: there it takes no work.
    bool inChild() const { return getpid() != process; }

    bool hasNews() const { return pending || stop; }

    // The sleeping worker to wake once the mutex is free; null when nothing is pending or nobody sleeps.
    Worker* nextSleeper() {
        if (pending == 0) return nullptr;
        Worker* end = workers + kMaxWorkers;
        Worker* sleeper = std::find_if(workers, end, [](const Worker& w) { return w.asleep; });
        if (sleeper == end) return nullptr;
        sleeper->asleep = false;
        return sleeper;
    }
};

namespace {

void wake(Worker* worker) {
    if (worker) worker->wakeUp.notify_one();
}

void* parallelEngineWorker(void* argument) {
    Worker* self = static_cast<Worker*>(argument);
    ParallelEngine* pool = self->pool;
    for (;;) {
        spinUntil([pool] { return pool->hasNews(); });
        ParallelEngineTask task;
        Worker* next;
        {
            std::unique_lock<std::mutex> lock(pool->mutex);
            while (!pool->hasNews()) {
                self->asleep = true;
                self->wakeUp.wait(lock, [self] { return !self->asleep; });
            }
            if (pool->stop) return nullptr;
            task = pool->tasks[pool->taskHead];
            pool->taskHead = (pool->taskHead + 1) % kRing;
            --pool->pending;
            self->task = task.id;
            next = pool->nextSleeper();
        }
        wake(next);
        try {
            task.fn(task.arg);
        } catch (...) {
            // A task reports its own failures; one that doesn't must not take the camera app down.
        }
        {
            std::lock_guard<std::mutex> lock(pool->mutex);
            self->task = kNoId;
        }
        pool->taskDone.notify_all();
    }
}

void stopAndFree(ParallelEngine* pool) {
    if (pool->inChild()) return;  // threads that are gone may still hold its locks
    {
        std::lock_guard<std::mutex> lock(pool->mutex);
        pool->stop = true;
        for (Worker& w : pool->workers) {
            w.asleep = false;
            w.wakeUp.notify_one();
        }
    }
    for (uint32_t i = 0; i < pool->threadCount; ++i) pthread_join(pool->workers[i].thread, nullptr);
    const MHandle memory = pool->memory;
    pool->~ParallelEngine();
    parallelEngineFree(memory, pool);
}

}  // namespace

ParallelEngine* parallelEngineCreate(MHandle memory, uint32_t threads) {
    void* block = parallelEngineAlloc(memory, sizeof(ParallelEngine));
    if (!block) return nullptr;
    ParallelEngine* pool = new (block) ParallelEngine;
    pool->memory = memory;
    const uint32_t wanted =
        std::min(threads ? std::min(threads, cpus(_SC_NPROCESSORS_CONF)) : cpus(_SC_NPROCESSORS_ONLN), kMaxWorkers);
    const SignalsBlocked inWorkers;
    for (uint32_t i = 0; i < wanted; ++i) {
        Worker& worker = pool->workers[i];
        worker.pool = pool;
        if (pthread_create(&worker.thread, nullptr, parallelEngineWorker, &worker) != 0) {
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
    if (!pool || pool->inChild()) return -1;
    uint32_t id;
    Worker* sleeper;
    {
        std::lock_guard<std::mutex> lock(pool->mutex);
        if (pool->pending == kRing) return -4;
        id = pool->nextId == kLastId ? 0 : pool->nextId;
        pool->nextId = id + 1;
        pool->tasks[(pool->taskHead + pool->pending) % kRing] = {fn, arg, id};
        ++pool->pending;
        sleeper = pool->nextSleeper();
    }
    wake(sleeper);
    return static_cast<int32_t>(id);
}

int32_t parallelEngineWaitTask(ParallelEngine* pool, uint32_t id) {
    if (!pool || pool->inChild()) return -1;
    std::unique_lock<std::mutex> lock(pool->mutex);
    pool->taskDone.wait(lock, [&] {
        for (uint32_t i = 0; i < pool->pending; ++i)
            if (pool->tasks[(pool->taskHead + i) % kRing].id == id) return false;
        return std::none_of(std::begin(pool->workers), std::end(pool->workers),
                            [id](const Worker& w) { return w.task == id; });
    });
    return 0;
}

uint32_t parallelEngineThreadCount(ParallelEngine* pool) { return pool ? pool->threadCount : 0; }

ForcedCpus& parallelEngineForcedCpus(ParallelEngine* pool) { return pool->forcedCpus; }

void detail::runBandsOn(ParallelEngine* pool, int count, void (*band)(void*, int), void* body) {
    if (pool->inChild()) {
        for (int i = 0; i < count; ++i) band(body, i);
        return;
    }
    BandJob job;
    job.band = band;
    job.body = body;
    job.count = count;
    auto help = [](void* argument) {
        auto* job = static_cast<BandJob*>(argument);
        job->work();
        job->helpers.fetch_sub(1, std::memory_order_release);  // the last touch: the caller may return now
    };
    const ParallelEngineTask task = {help, &job, kNoId};
    Worker* sleeper;
    {
        std::lock_guard<std::mutex> lock(pool->mutex);
        const uint32_t helpers =
            std::min({static_cast<uint32_t>(count - 1), pool->threadCount, kRing - pool->pending.load()});
        job.helpers.store(static_cast<int>(helpers), std::memory_order_relaxed);
        for (uint32_t i = 0; i < helpers; ++i) pool->tasks[(pool->taskHead + pool->pending + i) % kRing] = task;
        pool->pending += helpers;
        sleeper = pool->nextSleeper();
    }
    wake(sleeper);
    job.work();

    // Every band is taken. Helpers that no worker has begun have nothing left to do: take them back, so
    // that a worker busy with something else doesn't hold this call up.
    {
        std::lock_guard<std::mutex> lock(pool->mutex);
        uint32_t kept = 0, taken = 0;
        for (uint32_t i = 0; i < pool->pending; ++i) {
            const ParallelEngineTask& t = pool->tasks[(pool->taskHead + i) % kRing];
            if (t.arg == &job)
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
        std::unique_lock<std::mutex> lock(pool->mutex);
        pool->taskDone.wait(lock, ended);
    }
    if (job.error) std::rethrow_exception(job.error);
}
