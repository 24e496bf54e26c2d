// Spreads items over a pool's threads when every thread needs working memory of its own.
#pragma once

#include <algorithm>
#include <atomic>

#include "platform/task_pool.h"

// Calls work(Scratch&, int item) for each item. Each thread makes one Scratch with makeScratch().
template <class MakeScratch, class Work>
void forEachItem(ParallelEngine* pool, int items, const MakeScratch& makeScratch, const Work& work) {
    std::atomic<int> next{0};
    const int threads = std::min(items, static_cast<int>(parallelEngineThreadCount(pool)) + 1);
    runBands(pool, threads, threads, 1, [&](int, int, int) {
        auto scratch = makeScratch();
        for (int item; (item = next.fetch_add(1)) < items;) work(scratch, item);
    });
}
