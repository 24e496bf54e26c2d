// The task pool: ids and their limits, bands, the parallel loop and forced processors.
#include "platform/optional/forced_cpus.h"
#include "platform/optional/parallel_for.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <numeric>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace {

// A task that holds its worker until the gate opens.
class Gate {
public:
    // The pool takes a plain function and a pointer, so the gate itself travels as the argument
    // and has to outlive the task.
    static void task(void* gate) { static_cast<Gate*>(gate)->pass(); }
    void waitUntilHeld() {
        std::unique_lock<std::mutex> lock(mutex_);
        // The flag decides, not the notification: if the worker got here first, held_ is already
        // true and the wait returns at once.
        changed_.wait(lock, [&] { return held_; });
    }
    void open() {
        std::lock_guard<std::mutex> lock(mutex_);
        open_ = true;
        // One condition variable serves both directions, the test waiting for held_ and the worker
        // for open_, so both sides notify all waiters.
        changed_.notify_all();
    }

private:
    void pass() {
        std::unique_lock<std::mutex> lock(mutex_);
        held_ = true;
        changed_.notify_all();
        // Waiting gives up the mutex, which lets waitUntilHeld() and open() take it while the
        // worker stays blocked here.
        changed_.wait(lock, [&] { return open_; });
    }
    std::mutex mutex_;
    std::condition_variable changed_;
    // Both flags are guarded by mutex_ and go from false to true once, so a gate serves for a
    // single task.
    bool held_ = false, open_ = false;
};

void countUp(void* counter) { ++*static_cast<std::atomic<int>*>(counter); }

// A pool whose only worker is held and whose ring of pending tasks is full.
class FullPool : public testing::Test {
protected:
    FullPool() {
        // The gate goes first and must be taken up by the worker before the loop starts. Otherwise
        // it could still occupy one of the 32 pending places, and the last post would be refused.
        held = parallelEnginePostTask(pool.get(), Gate::task, &gate);
        gate.waitUntilHeld();
        for (int i = 0; i < 32; ++i) ids.push_back(parallelEnginePostTask(pool.get(), countUp, &ran));
    }
    ~FullPool() override {
        // The gate has to open before the waits, since the only worker is blocked in it and
        // nothing behind it could finish.
        gate.open();
        EXPECT_EQ(parallelEngineWaitTask(pool.get(), held), 0);
        for (int32_t id : ids) EXPECT_EQ(parallelEngineWaitTask(pool.get(), id), 0);
        // Exactly the 32 accepted tasks ran; a refused post that ran after all would make it 33.
        EXPECT_EQ(ran, 32);
    }

    // The pool is declared last and therefore destroyed first, while the gate and the counter its
    // tasks point to still exist.
    Gate gate;
    std::atomic<int> ran{0};
    int32_t held;
    std::vector<int32_t> ids;
    TaskPool pool{parallelEngineCreate(nullptr, 1)};
};

struct Band {
    int index, first, end;
    bool operator==(const Band& o) const { return index == o.index && first == o.first && end == o.end; }
};
// Lets a failed comparison print bands as "index: first..end" instead of raw bytes.
std::ostream& operator<<(std::ostream& out, const Band& b) {
    return out << b.index << ": " << b.first << ".." << b.end;
}

// Records which bands the body was called with. Bands may run on several threads at once, hence
// the mutex, and finish in any order, hence the sort by index before comparing.
std::vector<Band> bandsOf(ParallelEngine* pool, int count, int rows, int align) {
    std::mutex mutex;
    std::vector<Band> bands;
    runBands(pool, count, rows, align, [&](int index, int first, int end) {
        std::lock_guard<std::mutex> lock(mutex);
        bands.push_back({index, first, end});
    });
    std::sort(bands.begin(), bands.end(), [](const Band& a, const Band& b) { return a.index < b.index; });
    return bands;
}

}  // namespace

TEST(Pool, LeavesSignalsToTheApp) {
    sigset_t before, after, worker;
    // With a null set pthread_sigmask changes nothing and just reports the calling thread's mask.
    // The same call inside the task reports the worker's mask.
    pthread_sigmask(SIG_BLOCK, nullptr, &before);
    const TaskPool pool(parallelEngineCreate(nullptr, 1));
    pthread_sigmask(SIG_BLOCK, nullptr, &after);
    const int32_t id = parallelEnginePostTask(
        pool.get(), [](void* set) { pthread_sigmask(SIG_BLOCK, nullptr, static_cast<sigset_t*>(set)); }, &worker);
    // The worker writes into a local variable of this thread, so it may be read only after the
    // wait.
    parallelEngineWaitTask(pool.get(), id);
    // A signal blocked in the worker is delivered to a thread of the app instead. The creating
    // thread must have the same mask after the call as before it.
    for (int signal : {SIGTERM, SIGINT, SIGUSR1, SIGCHLD}) {
        EXPECT_EQ(sigismember(&worker, signal), 1) << signal;
        EXPECT_EQ(sigismember(&after, signal), sigismember(&before, signal)) << signal;
    }
    EXPECT_EQ(sigismember(&worker, SIGSEGV), 0) << "crash reports need it";
}

TEST_F(FullPool, RefusesTheNextTask) {
    // Ids count up by one for each accepted post: if the gate's task got id h, the pending ones
    // have h + 1 to h + 32.
    std::vector<int32_t> expected(32);
    std::iota(expected.begin(), expected.end(), held + 1);
    EXPECT_EQ(ids, expected);
    EXPECT_EQ(parallelEnginePostTask(pool.get(), countUp, &ran), -4);
}

TEST_F(FullPool, StillRunsBands) {
    // No worker is free, so the calling thread has to run the eight bands itself; waiting for a
    // worker would hang here.
    EXPECT_EQ(bandsOf(pool.get(), 8, 8, 1).size(), 8u);
    // While helping itself, the caller must not pick up the pending tasks of others.
    EXPECT_EQ(ran, 0);
}

TEST(TaskPool, SeveralThreadsWaitForTheirOwnTasksInAnyOrder) {
    TaskPool pool(parallelEngineCreate(nullptr, 4));
    std::atomic<int> sum{0};
    std::vector<std::thread> posters;
    for (int t = 0; t < 4; ++t)
        posters.emplace_back([&] {
            // Each of the four threads has at most five tasks under way, 20 together, which stays
            // below the 32 pending places. So no post is refused for lack of room.
            for (int round = 0; round < 250; ++round) {
                int32_t ids[5];
                for (int32_t& id : ids) id = parallelEnginePostTask(pool.get(), countUp, &sum);
                // Waiting from the last id to the first means that results of tasks finished
                // earlier must be kept until asked for.
                for (int i = 4; i >= 0; --i) ASSERT_EQ(parallelEngineWaitTask(pool.get(), ids[i]), 0);
            }
        });
    for (std::thread& t : posters) t.join();
    EXPECT_EQ(sum, 4 * 250 * 5);
}

TEST(TaskPool, KeepsAnyNumberOfFinishedTasksForTheirPosters) {
    TaskPool pool(parallelEngineCreate(nullptr, 2));
    std::atomic<int> ran{0};
    std::vector<int32_t> ids;
    // Nothing is waited for in this loop, so finished tasks pile up well beyond the 32 pending
    // places. A post refused for a full ring gives a negative id and is tried again.
    while (ids.size() < 100) {
        const int32_t id = parallelEnginePostTask(pool.get(), countUp, &ran);
        if (id >= 0) ids.push_back(id);
    }
    for (int32_t id : ids) EXPECT_EQ(parallelEngineWaitTask(pool.get(), id), 0);
    EXPECT_EQ(ran, 100);
}

TEST(TaskPool, AnswersForAMissingPool) {
    EXPECT_EQ(parallelEnginePostTask(nullptr, countUp, nullptr), -1);
    EXPECT_EQ(parallelEngineWaitTask(nullptr, 0), -1);
    EXPECT_EQ(parallelEngineDestroy(nullptr), -1);
}

// An app may fork with a handle open. The child has the pool without its workers, and must not wait for them.
TEST(TaskPool, IsUsableInAForkedChild) {
    TaskPool pool(parallelEngineCreate(nullptr, 2));
    // fork() copies just the calling thread; the workers exist in the parent alone.
    const pid_t child = fork();
    if (child == 0) {
        // If the child hangs, the alarm kills it and waitpid() reports a non-zero status, instead
        // of the test hanging too.
        alarm(20);
        std::atomic<int> ran{0};
        const bool refused = parallelEnginePostTask(pool.get(), countUp, &ran) == -1;
        // Posting is refused, but bands still run: the caller does all four, which makes ran 4.
        runBands(pool.get(), 4, 8, 1, [&](int, int, int) { ++ran; });
        pool.reset();
        // The result travels as the exit code because a failed expectation in the child would not
        // reach the parent. _exit() skips the exit handlers copied from the parent.
        _exit(refused && ran == 4 ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

TEST(TaskPool, HasAtMostSixteenWorkers) {
    for (uint32_t wanted : {0u, 1u, 1000u}) {
        TaskPool pool(parallelEngineCreate(nullptr, wanted));
        ASSERT_TRUE(pool);
        EXPECT_GE(parallelEngineThreadCount(pool.get()), 1u);
        // 0 and 1000 may give anything from 1 to 16 workers, while a request for one is met
        // exactly.
        EXPECT_LE(parallelEngineThreadCount(pool.get()), wanted == 1 ? 1u : 16u);
    }
}

// An exception leaving a thread's function would end the process, so the worker has to catch it.
// The waiter gets the ordinary 0 and learns nothing of the exception.
TEST(TaskPool, ATaskThatThrowsEndsLikeAnyOther) {
    TaskPool pool(parallelEngineCreate(nullptr, 1));
    const int32_t id = parallelEnginePostTask(
        pool.get(), [](void*) { throw std::runtime_error("lost"); }, nullptr);
    EXPECT_EQ(parallelEngineWaitTask(pool.get(), id), 0);
}

TEST(PoolBands, CutsRowsEvenlyAndGivesTheRestToTheLast) {
    TaskPool pool(parallelEngineCreate(nullptr, 3));
    // 103 / 4 gives 25 rows a band and the last takes 28. With an alignment of 4 the 25 is rounded
    // down to 24 and the last takes 31.
    EXPECT_EQ(bandsOf(pool.get(), 4, 103, 1), (std::vector<Band>{{0, 0, 25}, {1, 25, 50}, {2, 50, 75}, {3, 75, 103}}));
    EXPECT_EQ(bandsOf(pool.get(), 4, 103, 4), (std::vector<Band>{{0, 0, 24}, {1, 24, 48}, {2, 48, 72}, {3, 72, 103}}));
    // 5 / 8 gives bands of no rows; these are skipped, and the last, index 7, gets all five.
    // Without a pool there is one band with index 0.
    EXPECT_EQ(bandsOf(pool.get(), 8, 5, 1), (std::vector<Band>{{7, 0, 5}}));
    EXPECT_EQ(bandsOf(nullptr, 4, 103, 4), (std::vector<Band>{{0, 0, 103}}));
    EXPECT_TRUE(bandsOf(pool.get(), 4, 0, 1).empty());
}

TEST(PoolBands, RethrowsAfterEveryBandHasEnded) {
    TaskPool pool(parallelEngineCreate(nullptr, 4));
    std::atomic<int> ended{0};
    EXPECT_THROW(runBands(pool.get(), 16, 16, 1,
                          [&](int i, int, int) {
                              // Counted before throwing, so that bands 0, 5, 10 and 15 are
                              // included. The caller gets one exception, and the pool must work
                              // afterwards.
                              ++ended;
                              if (i % 5 == 0) throw std::runtime_error("band");
                          }),
                 std::runtime_error);
    EXPECT_EQ(ended, 16);
    EXPECT_EQ(bandsOf(pool.get(), 2, 2, 1).size(), 2u);
}

TEST(PoolBands, SeveralThreadsShareAPool) {
    TaskPool pool(parallelEngineCreate(nullptr, 4));
    std::vector<std::thread> callers;
    for (int t = 0; t < 3; ++t)
        callers.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                std::vector<int> rows(64, 0);  // each written by one band only
                // The vector lives for one round, so runBands() may return only when its own bands
                // have ended, whatever other callers have running.
                runBands(pool.get(), 8, 64, 1, [&](int, int first, int end) {
                    for (int y = first; y < end; ++y) ++rows[y];
                });
                ASSERT_EQ(rows, std::vector<int>(64, 1));
            }
        });
    for (std::thread& t : callers) t.join();
}

TEST(PoolLoop, StartsItsStripesWhereTheyBelong) {
    struct Starts : cv::ParallelLoopBody {
        // OpenCV declares the call operator const, so what the body records has to be mutable.
        mutable std::mutex mutex;
        mutable std::vector<int> starts;
        mutable int covered = 0;
        void operator()(const cv::Range& r) const override {
            std::lock_guard<std::mutex> lock(mutex);
            starts.push_back(r.start);
            covered += r.size();
        }
    };
    TaskPool pool(parallelEngineCreate(nullptr, 4));
    // With 0 stripes this pool makes 16, starting at i * 100 / 16 with halves rounded up: 6.25
    // gives 6, 12.5 gives 13. A request for 100 stripes over three indices is cut to three, and
    // empty or reversed ranges never call the body.
    const struct {
        cv::Range range;
        double stripes;
        std::vector<int> starts;
    } cases[] = {
        {{0, 100}, 0, {0, 6, 13, 19, 25, 31, 38, 44, 50, 56, 63, 69, 75, 81, 88, 94}},
        {{0, 100}, 1, {0}},
        {{5, 8}, 100, {5, 6, 7}},
        {{10, 10}, 0, {}},
        {{10, 4}, 0, {}},
    };
    for (const auto& c : cases) {
        Starts body;
        parallelEngineFor(pool.get(), c.range, body, c.stripes);
        std::sort(body.starts.begin(), body.starts.end());
        EXPECT_EQ(body.starts, c.starts);
        // A reversed range has a negative size, -6 for 10 to 4, but covers nothing.
        EXPECT_EQ(body.covered, std::max(c.range.size(), 0));
    }
}

TEST(PoolCpus, AreLeftAsTheyWereFound) {
    const auto folder = std::filesystem::temp_directory_path() / ("qvx_cpus_" + std::to_string(::getpid()));
    for (int i = 0; i < 16; ++i) {
        const auto cpu = folder / ("cpu" + std::to_string(i));
        std::filesystem::create_directories(cpu);
        // The temporary stream closes at the end of the statement, so the state is on disk before
        // the pool reads it. Numbers 0, 3, 6, 9, 12 and 15 start offline.
        std::ofstream(cpu / "online") << (i % 3 ? '1' : '0');
    }
    const char* system = parallelEngineCpuFolder;
    // The global holds a bare pointer, so the string needs a name and must live until the old
    // folder is put back.
    const std::string name = folder.string();
    parallelEngineCpuFolder = name.c_str();
    TaskPool pool(parallelEngineCreate(nullptr, 1));
    parallelEngineForceCpusOnline(pool.get());
    EXPECT_EQ(std::ifstream(folder / "cpu0" / "online").get(), '1');
    parallelEngineRestoreCpus(pool.get());
    parallelEngineCpuFolder = system;
    for (int i = 0; i < 16; ++i) {
        std::string state;
        std::ifstream(folder / ("cpu" + std::to_string(i)) / "online") >> state;
        EXPECT_EQ(state, i % 3 ? "1" : "0") << "cpu" << i;
    }
    std::filesystem::remove_all(folder);
}
