// Threads that go through many short stages together. Handing each stage to the task pool would take longer than the
// stage itself.
#pragma once

#include <atomic>
#include <thread>
#include <type_traits>

#include "platform/task_pool.h"

class Team {
public:
    // Runs lead(team) on one thread, while what the pool has of idle workers helps with the team's stages.
    template <class Lead>
    static void run(ParallelEngine* pool, Lead&& lead) {
        Team team;
        const int members = static_cast<int>(parallelEngineThreadCount(pool)) + 1;
        runBands(pool, members, members, 1, [&](int member, int, int) {
            if (member != 0) return team.help();
            struct End {
                Team& team;
                ~End() { team.stage_.store(kEnd, std::memory_order_release); }
            } end{team};
            lead(team);
        });
    }

    // One stage: part(i) for every i below parts, in any order, on any member. part must not throw.
    template <class Part>
    void stage(uint32_t parts, Part&& part) {
        part_ = [](void* p, int i) { (*static_cast<std::remove_reference_t<Part>*>(p))(i); };
        context_ = &part;
        done_.store(0, std::memory_order_relaxed);
        const uint64_t last = stage_.load(std::memory_order_relaxed) >> 32;
        stage_.store((last + 1) << 32 | parts, std::memory_order_release);
        work();
        for (int i = 0; done_.load(std::memory_order_acquire) != parts; ++i) relax(i);
    }

private:
    static constexpr uint64_t kEnd = ~uint64_t(0) << 32;

    // Takes parts until the current stage has none left. The stage can't end before a part that was taken.
    void work() {
        for (uint64_t stage = stage_.load(std::memory_order_acquire); uint32_t(stage) > 0;
             stage = stage_.load(std::memory_order_acquire)) {
            if (!stage_.compare_exchange_weak(stage, stage - 1, std::memory_order_acquire)) continue;
            part_(context_, static_cast<int>(uint32_t(stage) - 1));
            done_.fetch_add(1, std::memory_order_release);
        }
    }
    void help() {
        for (int idle = 0; stage_.load(std::memory_order_acquire) != kEnd; ++idle) {
            if (uint32_t(stage_.load(std::memory_order_acquire)) > 0) {
                work();
                idle = 0;
            }
            relax(idle);
        }
    }
    static void relax(int idle) {
        if (idle > 4000) std::this_thread::yield();
    }

    std::atomic<uint64_t> stage_{0};  // the stage's number, and how many of its parts are left to take
    std::atomic<uint32_t> done_{0};
    void (*part_)(void*, int) = nullptr;
    void* context_ = nullptr;
};
