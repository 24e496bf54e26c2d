// Ways to spread the matcher's work over a pool beside runBands.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <vector>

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

// What to do with the rows [first, end) of a plane.
struct RowPass {
    int rows;
    std::function<void(int first, int end)> run;
};

// Runs passes that don't need each other's results, whose planes may differ in height. On a busy machine waking the
// workers takes longer than a short pass: what can go together should.
inline void runTogether(ParallelEngine* pool, const std::vector<RowPass>& passes) {
    int parts = 1;
    for (const RowPass& pass : passes) parts = std::max(parts, freeBands(pool, pass.rows));
    const int items = parts * static_cast<int>(passes.size());
    runBands(pool, items, items, 1, [&](int, int firstItem, int endItem) {
        for (int item = firstItem; item < endItem; ++item) {
            const RowPass& pass = passes[item / parts];
            const int part = item % parts, first = pass.rows * part / parts, end = pass.rows * (part + 1) / parts;
            if (first < end) pass.run(first, end);
        }
    });
}
