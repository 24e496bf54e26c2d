// How many threads the process has: a handle that is gone has left none.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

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
