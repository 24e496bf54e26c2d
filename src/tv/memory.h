// Where the tv library's memory comes from: the heap, or a pair of hooks that a caller registers for all of it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

namespace tv {

// Aligned to 16 bytes; fails with kInsufficientMemory instead of returning null.
void* fastMalloc(size_t size);
void fastFree(void* block);

using AllocHook = void* (*)(void* user, size_t size);
using FreeHook = void (*)(void* user, void* block);

// While a registration is open, others must name the same three values. Null hooks mean the heap. A block is
// released while the hooks that it came from are still registered.
void setMemoryManager(AllocHook alloc, FreeHook free, void* user);
void releaseMemoryManager();

// A shared handle on an object whose class has a virtual destructor.
template <class T>
class Ptr {
public:
    Ptr() = default;
    Ptr(const Ptr& other) : count_(other.count_), object_(other.object_) {
        if (count_) count_->fetch_add(1, std::memory_order_relaxed);
    }
    Ptr(Ptr&& other) noexcept { swap(other); }
    Ptr& operator=(Ptr other) noexcept {
        swap(other);
        return *this;
    }
    ~Ptr() {
        if (!count_ || count_->fetch_sub(1, std::memory_order_acq_rel) != 1) return;
        object_->~T();
        fastFree(object_);
        fastFree(count_);
    }

    template <class Object, class... Args>
    static Ptr make(Args&&... args) {
        struct Block {
            void* memory;
            ~Block() { fastFree(memory); }
        } count{fastMalloc(sizeof(std::atomic<int32_t>))}, object{fastMalloc(sizeof(Object))};
        Ptr ptr;
        ptr.object_ = new (object.memory) Object(std::forward<Args>(args)...);
        ptr.count_ = new (count.memory) std::atomic<int32_t>(1);
        count.memory = object.memory = nullptr;
        return ptr;
    }

    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

private:
    void swap(Ptr& other) {
        std::swap(count_, other.count_);
        std::swap(object_, other.object_);
    }
    std::atomic<int32_t>* count_ = nullptr;
    T* object_ = nullptr;
};

}  // namespace tv
