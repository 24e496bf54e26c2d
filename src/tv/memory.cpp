// Aligned blocks from the heap or from registered hooks.
#include "tv/memory.h"

#include <algorithm>
#include <climits>
#include <mutex>

#include "platform/memory.h"
#include "tv/error.h"

namespace tv {

namespace {

// Registrations are counted: the first set fixes the three values, later ones with the same values
// only raise count, and the hooks are dropped when release brings it back to zero.
struct MemoryManager {
    std::atomic<AllocHook> alloc{nullptr};
    std::atomic<FreeHook> free{nullptr};
    void* user = nullptr;
    std::mutex lock;  // held during every hook call and registration
    int32_t count = 0;

    static MemoryManager& instance() {
        static MemoryManager manager;
        return manager;
    }

    void set(AllocHook newAlloc, FreeHook newFree, void* newUser) {
        std::lock_guard<std::mutex> guard(lock);
        if (count > 0 && (newAlloc != alloc || newFree != free || newUser != user))
            fail(67, kBadInvokeLogic, "    Please use same custom memory manager for multiple instances");
        alloc = newAlloc;
        free = newFree;
        user = newUser;
        ++count;
    }
    void release() {
        std::lock_guard<std::mutex> guard(lock);
        if (count > 0) --count;
        if (count > 0) return;
        alloc = nullptr;
        free = nullptr;
        user = nullptr;
    }

    void* get(size_t size) {
        // This first look takes no lock, so the plain heap path never waits on the mutex. The hook
        // is read again under the lock because a release may have cleared it in between; the
        // request then goes to the heap.
        if (alloc) {
            std::lock_guard<std::mutex> guard(lock);
            if (const AllocHook hook = alloc) return hook(user, size);
        }
        return MMemAlloc(nullptr, size);
    }
    void putBack(void* block) {
        if (free) {
            std::lock_guard<std::mutex> guard(lock);
            if (const FreeHook hook = free) return hook(user, block);
        }
        MMemFree(nullptr, block);
    }
};

constexpr size_t kExtra = 24;  // room to align, and for the address that the block really starts at

}  // namespace

void* fastMalloc(size_t size) {
    // The sum may wrap for a huge size, but the limit on the next line keeps such a request from
    // ever being made.
    const size_t asked = size + kExtra;
    void* raw = size < SIZE_MAX / 2 ? MemoryManager::instance().get(asked) : nullptr;
    if (!raw)
        fail(47, kInsufficientMemory, "    Failed to allocate %d buffer",
             static_cast<int>(std::min<size_t>(asked, INT_MAX)));
    // Adding 23 and rounding down to a multiple of 16 puts the block 8 to 23 bytes past raw: for
    // raw at 32 it is 48, for raw at 41 it is 64. At least 8 bytes stay free in front for the
    // address that fastFree hands back.
    auto** block = reinterpret_cast<void**>((reinterpret_cast<uintptr_t>(raw) + kExtra - 1) & ~uintptr_t(15));
    block[-1] = raw;
    return block;
}

void fastFree(void* block) {
    if (block) MemoryManager::instance().putBack(static_cast<void**>(block)[-1]);
}

void setMemoryManager(AllocHook alloc, FreeHook free, void* user) { MemoryManager::instance().set(alloc, free, user); }

void releaseMemoryManager() { MemoryManager::instance().release(); }

}  // namespace tv
