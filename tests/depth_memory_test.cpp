// A disparity call answers 4 when an allocation fails that it can't do without, and the next one works again.
#include "depth_camera.h"

// The tests' own allocator functions stand before the C library's, for every library in the process. Sanitizers
// bring theirs.
#if defined(__GLIBC__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#include <atomic>
#include <cerrno>

extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
}

namespace {

constexpr size_t kSmall = 256;                    // below this even the messages of a failure need memory
std::atomic<int64_t> allocationsLeft{INT64_MAX};  // until one fails
std::atomic<int64_t> failures{0};

bool fails(size_t size) {
    if (size < kSmall || allocationsLeft.load(std::memory_order_relaxed) == INT64_MAX) return false;
    if (allocationsLeft.fetch_sub(1) != 1) return false;
    ++failures;
    errno = ENOMEM;
    return true;
}

}  // namespace

extern "C" {
void* malloc(size_t size) { return fails(size) ? nullptr : __libc_malloc(size); }
void* calloc(size_t n, size_t size) { return fails(n * size) ? nullptr : __libc_calloc(n, size); }
void* realloc(void* p, size_t size) { return fails(size) ? nullptr : __libc_realloc(p, size); }
void* memalign(size_t align, size_t size) { return fails(size) ? nullptr : __libc_memalign(align, size); }
void* aligned_alloc(size_t align, size_t size) { return memalign(align, size); }
int posix_memalign(void** out, size_t align, size_t size) {
    void* p = memalign(align, size);
    if (p) *out = p;
    return p ? 0 : ENOMEM;
}
}

TEST(DepthMemory, RunningOutAnywhereIsAnswered) {
    const Pair pair(scene::wallAndSquare(672, 504, 5, 25));
    for (int orientation : {0, 10}) {
        Camera camera(672, 504, 252, 189);
        ASSERT_EQ(camera.take(pair.main, pair.aux, orientation), 0u);
        const cv::Mat good = camera.map().clone();
        camera.engine->maps.mapsReady = false;

        allocationsLeft = INT64_MAX - 1;
        ASSERT_EQ(camera.take(pair.main, pair.aux, orientation), 0u);
        const int64_t needed = INT64_MAX - 1 - allocationsLeft;
        for (int64_t n = 1; n <= needed; n += 1 + needed / 60) {
            camera.engine->maps.mapsReady = false;
            failures = 0;
            allocationsLeft = n;
            const uint32_t status = camera.take(pair.main, pair.aux, orientation);
            allocationsLeft = INT64_MAX;
            if (!failures) continue;  // threads share memory differently each time
            // Only the refinement can do without: its map is a little rougher.
            if (status == QVX_OK)
                EXPECT_LT(cv::norm(camera.map(), good, cv::NORM_L1), 4.0 * double(good.total())) << n;
            else
                EXPECT_EQ(status, unsigned(QVX_NO_MEMORY)) << n << " of " << needed << " at " << orientation;
            ASSERT_TRUE(camera.engine->capture.disparityReady);
        }
        ASSERT_EQ(camera.take(pair.main, pair.aux, orientation), 0u);
        EXPECT_TRUE(sameMap(camera.map(), good));
    }
}
#endif
