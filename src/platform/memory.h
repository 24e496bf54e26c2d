// The allocator behind every buffer that outlives a function or is too big for std::vector's
// clearing: plain heap memory, or a piece of one block under a memory manager.
#pragma once

#include <cstddef>
#include <new>
#include <utility>

using MHandle = void*;

// A null handle means the heap. Size 0 gives a valid block; null means out of memory.
// Blocks are aligned to 64 bytes and not cleared.
void* MMemAlloc(MHandle manager, size_t size);
void MMemFree(MHandle manager, void* block);
void MMemSet(void* block, int value, size_t size);
void MMemCpy(void* to, const void* from, size_t size);

// A manager serves allocations from the caller's block, and from the heap once that is full. It
// never touches the block itself, and destroying it frees only what still lies on the heap.
// Safe from several threads. Null when out of memory.
MHandle MMemMgrCreate(void* block, size_t size);
void MMemMgrDestroy(MHandle manager);

// Owns an uncleared array of plain values. Throws std::bad_alloc.
template <class T>
class Buffer {
public:
    Buffer() = default;
    explicit Buffer(size_t count, MHandle manager = nullptr) : manager_(manager), count_(count) {
        if (count > static_cast<size_t>(-1) / 2 / sizeof(T)) throw std::bad_alloc();
        data_ = static_cast<T*>(MMemAlloc(manager, count * sizeof(T)));
        if (!data_) throw std::bad_alloc();
    }
    Buffer(Buffer&& other) noexcept { swap(other); }
    Buffer& operator=(Buffer&& other) noexcept {
        Buffer(std::move(other)).swap(*this);
        return *this;
    }
    ~Buffer() {
        if (data_) MMemFree(manager_, data_);
    }
    void swap(Buffer& other) noexcept {
        std::swap(manager_, other.manager_);
        std::swap(data_, other.data_);
        std::swap(count_, other.count_);
    }
    T* data() const { return data_; }
    size_t size() const { return count_; }
    bool empty() const { return count_ == 0; }
    T* begin() const { return data_; }
    T* end() const { return data_ + count_; }
    T& operator[](size_t i) const { return data_[i]; }

private:
    MHandle manager_ = nullptr;
    T* data_ = nullptr;
    size_t count_ = 0;
};
