// How many threads the process has: a handle that is gone has left none.
#pragma once

#include <filesystem>
#include <iterator>

inline size_t threads() { return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {})); }
