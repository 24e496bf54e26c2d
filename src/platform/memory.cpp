// Heap blocks with the alignment that vector code and huge pages want, and managers that hand out
// pieces of a caller's block.
//
// A first capture touches a hundred megabytes, and meeting them 4 KB at a time takes longer than all its filters. So
// the heap's larger blocks are pieces of one range of huge pages, which the library keeps from call to call.
#include "platform/memory.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/large_memory.h"

#if defined(__linux__)
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#endif
#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#define QVX_CLANG_GUARDS
#endif
#endif

namespace {

constexpr size_t kAlign = 64;
constexpr size_t kHugePage = size_t(2) << 20;
constexpr size_t kHugeFrom = size_t(4) << 20;
constexpr size_t kReservedFrom = size_t(256) << 10;  // smaller ones come from the C library
#if defined(__SANITIZE_ADDRESS__) || defined(QVX_CLANG_GUARDS)
constexpr size_t kReserve = 0;  // each block has guards of its own
#else
constexpr size_t kReserve = size_t(512) << 20;  // addresses; their pages come when they are needed
#endif

void* heapAlloc(size_t size) {
    if (size > SIZE_MAX / 2) return nullptr;
    const bool huge = size >= kHugeFrom;
    if (huge) size = (size + kHugePage - 1) & ~(kHugePage - 1);
    void* block = nullptr;
    if (posix_memalign(&block, huge ? kHugePage : kAlign, size ? size : 1) != 0) return nullptr;
#if defined(MADV_HUGEPAGE)
    // First touch of 4 KB pages costs more than most filters that run over them.
    if (huge) madvise(block, size, MADV_HUGEPAGE);
#endif
    return block;
}

class Manager {
public:
    Manager(void* block, size_t size) {
        const uintptr_t start = reinterpret_cast<uintptr_t>(block);
        const uintptr_t first = (start + kAlign - 1) & ~uintptr_t(kAlign - 1);
        begin_ = start;
        end_ = block ? start + size : start;
        if (first < end_) free_[first] = end_ - first;
    }

    ~Manager() {
        for (const auto& piece : used_)
            if (!inside(piece.first)) std::free(reinterpret_cast<void*>(piece.first));
    }

    void* alloc(size_t size) {
        if (void* piece = take(size)) return piece;
        void* block = heapAlloc(size);
        if (!block) return nullptr;
        try {
            std::lock_guard<std::mutex> lock(mutex_);
            used_.emplace(reinterpret_cast<uintptr_t>(block), size);
        } catch (...) {
            std::free(block);
            throw;
        }
        return block;
    }

    // A piece of the block; null when none is large enough.
    void* take(size_t size) {
        if (size > SIZE_MAX / 2) return nullptr;
        const size_t need = size ? (size + kAlign - 1) & ~(kAlign - 1) : kAlign;
        std::lock_guard<std::mutex> lock(mutex_);
        for (auto it = free_.begin(); it != free_.end(); ++it) {
            // The block's last piece may end unaligned: it still serves a request that fits it.
            if (it->second < size || (it->second < need && it->first + it->second != end_)) continue;
            const uintptr_t at = it->first;
            const size_t rest = it->second > need ? it->second - need : 0;
            used_.emplace(at, it->second - rest);
            auto piece = free_.extract(it);
            if (rest) {
                piece.key() = at + need;
                piece.mapped() = rest;
                free_.insert(std::move(piece));
            }
            return reinterpret_cast<void*>(at);
        }
        return nullptr;
    }

    // Destructors call this: it moves the books' entries and never needs memory itself.
    void release(void* block) {
        const uintptr_t at = reinterpret_cast<uintptr_t>(block);
        std::lock_guard<std::mutex> lock(mutex_);
        auto piece = used_.extract(at);
        if (piece.empty()) return;
        if (!inside(at)) {
            std::free(block);
            return;
        }
        auto next = free_.lower_bound(at);
        if (next != free_.end() && at + piece.mapped() == next->first) {
            piece.mapped() += next->second;
            next = free_.erase(next);
        }
        if (next != free_.begin()) {
            auto before = std::prev(next);
            if (before->first + before->second == at) {
                before->second += piece.mapped();
                return;
            }
        }
        free_.insert(std::move(piece));
    }

    bool inside(uintptr_t at) const { return at >= begin_ && at < end_; }

    // What lies in the free pieces is lost; the system gets their pages.
    void trim() {
        std::lock_guard<std::mutex> lock(mutex_);
#if defined(MADV_DONTNEED)
        for (const auto& [at, size] : free_) {
            const uintptr_t first = (at + kHugePage - 1) & ~(kHugePage - 1), end = (at + size) & ~(kHugePage - 1);
            if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_DONTNEED);
        }
#endif
    }

    void lock() { mutex_.lock(); }
    void unlock() { mutex_.unlock(); }

private:
    std::mutex mutex_;
    uintptr_t begin_ = 0, end_ = 0;
    std::map<uintptr_t, size_t> free_, used_;
};

// At most a quarter of the process's addresses: it needs them for the rest of its memory.
size_t reserveSize() {
#if defined(__linux__)
    rlimit addresses;
    if (getrlimit(RLIMIT_AS, &addresses) == 0) return size_t(std::min<rlim_t>(addresses.rlim_cur / 4, kReserve));
#endif
    return kReserve;
}

// Where the heap's larger blocks lie. It lasts as long as the process: threads may still be at work when that ends.
Manager& reserve() {
    static Manager* const made = [] {
        const size_t size = reserveSize();
        auto* manager = new Manager(size ? heapAlloc(size) : nullptr, size);
#if defined(__linux__)
        // A child that is forked in the middle of a capture may go on to use the library.
        pthread_atfork([] { reserve().lock(); }, [] { reserve().unlock(); }, [] { reserve().unlock(); });
#endif
        return manager;
    }();
    return *made;
}

}  // namespace

void* MMemAlloc(MHandle manager, size_t size) {
    try {
        if (manager) return static_cast<Manager*>(manager)->alloc(size);
        Manager& large = reserve();
        void* piece = size >= kReservedFrom ? large.take(size) : nullptr;
        return piece ? piece : heapAlloc(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void MMemFree(MHandle manager, void* block) {
    if (!block) return;
    if (manager)
        static_cast<Manager*>(manager)->release(block);
    else if (reserve().inside(reinterpret_cast<uintptr_t>(block)))
        reserve().release(block);
    else
        std::free(block);
}

void MMemTrim() {
    try {
        reserve().trim();
    } catch (const std::bad_alloc&) {  // there was never memory for one
    }
}

void MMemSet(void* block, int value, size_t size) {
    if (size) std::memset(block, value, size);
}

void MMemCpy(void* to, const void* from, size_t size) {
    if (size) std::memcpy(to, from, size);
}

MHandle MMemMgrCreate(void* block, size_t size) {
    try {
        return new Manager(block, size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void MMemMgrDestroy(MHandle manager) { delete static_cast<Manager*>(manager); }
