// Heap blocks with the alignment that vector code and huge pages want, and managers that hand out
// pieces of a caller's block.
#include "platform/memory.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#if defined(__linux__)
#include <sys/mman.h>
#endif

namespace {

constexpr size_t kAlign = 64;
constexpr size_t kHugePage = size_t(2) << 20;
constexpr size_t kHugeFrom = size_t(4) << 20;

void* heapAlloc(size_t size) {
    if (size > SIZE_MAX / 2) return nullptr;
    const bool huge = size >= kHugeFrom;
    void* block = nullptr;
    if (posix_memalign(&block, huge ? kHugePage : kAlign, size ? size : 1) != 0) return nullptr;
#if defined(MADV_HUGEPAGE)
    // First touch of 4 KB pages costs more than most filters that run over them.
    if (huge) madvise(block, size & ~(kHugePage - 1), MADV_HUGEPAGE);
#endif
    return block;
}

class Manager {
public:
    Manager(void* block, size_t size) {
        const uintptr_t start = reinterpret_cast<uintptr_t>(block);
        const uintptr_t first = (start + kAlign - 1) & ~uintptr_t(kAlign - 1);
        begin_ = start;
        end_ = start + size;
        if (block && first < end_) free_[first] = end_ - first;
    }

    ~Manager() {
        for (const auto& piece : used_)
            if (!inside(piece.first)) std::free(reinterpret_cast<void*>(piece.first));
    }

    void* alloc(size_t size) {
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
        void* block = heapAlloc(size);
        if (!block) return nullptr;
        try {
            used_.emplace(reinterpret_cast<uintptr_t>(block), size);
        } catch (...) {
            std::free(block);
            throw;
        }
        return block;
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

private:
    bool inside(uintptr_t at) const { return at >= begin_ && at < end_; }

    std::mutex mutex_;
    uintptr_t begin_ = 0, end_ = 0;
    std::map<uintptr_t, size_t> free_, used_;
};

}  // namespace

void* MMemAlloc(MHandle manager, size_t size) {
    if (!manager) return heapAlloc(size);
    try {
        return static_cast<Manager*>(manager)->alloc(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void MMemFree(MHandle manager, void* block) {
    if (!block) return;
    if (manager)
        static_cast<Manager*>(manager)->release(block);
    else
        std::free(block);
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

void MMemMgrDestroy(MHandle manager) {
    delete static_cast<Manager*>(manager);
}
