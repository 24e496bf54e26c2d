// A render whose memory runs out on the way answers 4 and leaves the photograph as it was, wherever that happens.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <new>

#include "render/render.h"
#include "still/refocus_engine.h"
#include "support/scene.h"

namespace {

std::atomic<int> allocations{0}, refusedOne{0};  // counted from 1; 0: none is refused

bool refused() { return ++allocations == refusedOne; }

}  // namespace

// Images come from here,
extern "C" int posix_memalign(void** block, size_t alignment, size_t size) {
    *block = refused() ? nullptr : std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    return *block ? 0 : ENOMEM;
}

// and lists from here. OpenCV leaks a little when it can't have its smallest records.
void* operator new(size_t size) {
    void* block = size >= 256 && refused() ? nullptr : std::malloc(size ? size : 1);
    if (!block) throw std::bad_alloc();
    return block;
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size ? size : 1); }
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace {

bool equal(const ImageDesc& a, const ImageDesc& b) {
    return cv::norm(scene::toBgr(a), scene::toBgr(b), cv::NORM_INF) == 0;
}

TEST(RenderMemory, RunningOutLeavesThePhotograph) {
    std::unique_ptr<RefocusEngine> engine;
    ASSERT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u);
    engine->capture.disparity = cv::Mat(48, 64, CV_8U, cv::Scalar(200));
    engine->capture.disparity.colRange(0, 32).setTo(60);
    engine->capture.disparityReady = true;

    cv::Mat picture(120, 160, CV_8UC3);
    cv::randu(picture, 0, 256);
    const RenderParam param = {10, 10, 64};
    for (const uint32_t format : {PIXFMT_NV21, PIXFMT_BGR24}) {
        const scene::Image src = scene::fromBgr(picture, format);
        scene::Image dst(format, picture.cols, picture.rows);
        auto renderWithout = [&](int allocation) {
            allocations = 0;
            refusedOne = allocation;
            const uint32_t status = bokehRender(engine.get(), nullptr, 0, &src.desc, &param, &dst.desc);
            refusedOne = 0;
            return status;
        };
        renderWithout(0);  // the first one also sets up what lasts
        ASSERT_EQ(renderWithout(0), 0u);
        const int needed = allocations;
        ASSERT_FALSE(equal(src.desc, dst.desc));
        ASSERT_GT(needed, 50);
        for (int n = 1; n <= needed; n += 1 + needed / 100) {
            EXPECT_EQ(renderWithout(n), unsigned(QVX_NO_MEMORY)) << n << " of " << needed;
            EXPECT_TRUE(equal(src.desc, dst.desc)) << n << " of " << needed;
        }
    }
}

}  // namespace
