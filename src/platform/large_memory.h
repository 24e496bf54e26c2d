// Images and lists in the memory that MMemAlloc has for large blocks, and its way back to the system.
#pragma once

#include <new>
#include <opencv2/core.hpp>

#include "platform/memory.h"

// Makes an image whose pixels come from MMemAlloc. They are not cleared.
cv::Mat newImage(cv::Size size, int type);

// Lets a std::vector that grows large do the same.
template <class T>
struct LargeMemory {
    using value_type = T;
    T* allocate(size_t count) {
        void* block = MMemAlloc(nullptr, count * sizeof(T));
        if (!block) throw std::bad_alloc();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, size_t) { MMemFree(nullptr, block); }
    bool operator==(const LargeMemory&) const { return true; }
    bool operator!=(const LargeMemory&) const { return false; }
};

// Large blocks keep their pages when they are freed, for the next call. This gives them back to the system.
void MMemTrim();
