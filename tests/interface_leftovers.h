// Whether handles that are gone have left threads or memory behind.
#pragma once

#include <gtest/gtest.h>
#include <malloc.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

inline size_t threads() {
    size_t count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string line;
        std::getline(std::ifstream(thread.path() / "stat"), line);
        // One that was joined still shows for a moment, with the flag of those that end.
        constexpr unsigned kEnds = 4;
        unsigned flags = kEnds;
        std::sscanf(line.c_str() + line.rfind(')') + 1, " %*c %*d %*d %*d %*d %*d %u", &flags);
        count += !(flags & kEnds);
    }
    return count;
}

// Runs a round so many times, which answers a status. They may leave so many bytes, and no thread. An earlier test of
// this process can have set off a trial of the GPU, which takes both: it gets some time to end.
template <class Round>
void expectNothingLeft(int rounds, size_t bytes, const Round& round) {
    const auto memory = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    int64_t moreThreads = 0, moreBytes = 0;
    for (int attempt = 0; attempt < 20; ++attempt) {
        const size_t threadsBefore = threads(), memoryBefore = memory();
        for (int i = 0; i < rounds; ++i) ASSERT_EQ(round(), 0u);
        moreThreads = int64_t(threads() - threadsBefore);
        moreBytes = int64_t(memory() - memoryBefore);
        if (moreThreads == 0 && moreBytes <= int64_t(bytes)) return;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    FAIL() << rounds << " rounds leave " << moreThreads << " threads and " << moreBytes << " bytes behind each time";
}
