// Lets a test refuse any single allocation of the process, or that and all after it. For one source of a test program,
// since it defines the allocator functions: they stand before the C library's, for every library in the process.
// Sanitizers bring theirs; CAN_REFUSE_MEMORY is not defined then.
#pragma once

#if defined(__GLIBC__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define CAN_REFUSE_MEMORY

#include <malloc.h>

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>

extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
}

namespace {

constexpr size_t kSmall = 256;                    // below this even the messages of a failure need memory
std::atomic<int64_t> allocationsLeft{INT64_MAX};  // until one is refused; INT64_MAX: none is
std::atomic<bool> refused{false};
std::atomic<bool> noneLeftAfterIt{false};

bool refuses(size_t size) {
    if (size < kSmall || allocationsLeft.load(std::memory_order_relaxed) == INT64_MAX) return false;
    const int64_t left = allocationsLeft.fetch_sub(1);
    if (noneLeftAfterIt ? left > 1 : left != 1) return false;
    errno = ENOMEM;
    return refused = true;
}

}  // namespace

extern "C" {
void* malloc(size_t size) noexcept { return refuses(size) ? nullptr : __libc_malloc(size); }
void* calloc(size_t n, size_t size) noexcept { return refuses(n * size) ? nullptr : __libc_calloc(n, size); }
void* realloc(void* p, size_t size) noexcept { return refuses(size) ? nullptr : __libc_realloc(p, size); }
void* memalign(size_t align, size_t size) noexcept { return refuses(size) ? nullptr : __libc_memalign(align, size); }
void* aligned_alloc(size_t align, size_t size) noexcept { return memalign(align, size); }
int posix_memalign(void** out, size_t align, size_t size) noexcept {
    void* p = memalign(align, size);
    if (p) *out = p;
    return p ? 0 : ENOMEM;
}
}
#endif
