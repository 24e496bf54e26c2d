// Every call with memory that runs out on the way: it answers, and the handle goes on to work.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <vector>

#include "interface_video.h"
#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

// While this is false the allocator below grants requests and leaves the counter alone, so that
// setup and checks use up nothing.
std::atomic<bool> limited{false};
std::atomic<int> allocationsLeft{0};  // below 0 once one was refused

}  // namespace

// Images and large buffers come from here.
extern "C" int posix_memalign(void** block, size_t alignment, size_t size) {
    // fetch_sub answers the value from before. With 2 left, two calls see 2 and 1 and get their
    // memory; the third sees 0, is refused and leaves -1. The size is rounded up because
    // aligned_alloc wants a multiple of the alignment: 100 bytes at 64 become 128.
    const bool granted = !limited || allocationsLeft.fetch_sub(1) > 0;
    *block = granted ? std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment) : nullptr;
    return *block ? 0 : ENOMEM;
}

namespace {

// Runs the call with ever more memory until it has enough. Returns how often it didn't.
template <class Call>
int starve(Call call) {
    // The budgets go 0, 1, 2, 4, 7, 11, 17, so early allocations are refused nearly one by one and
    // later ones in wider steps. The loop ends only with a call to which nothing was refused.
    for (int failures = 0, allocations = 0;; ++failures, allocations += 1 + allocations / 2) {
        allocationsLeft = allocations;
        limited = true;
        const uint32_t status = call();
        limited = false;
        // 0 still counts as enough: the budget was used up exactly and no request was turned down.
        // Only then is success demanded.
        if (allocationsLeft >= 0) {
            EXPECT_EQ(status, 0u);
            return failures;
        }
        // Once an allocation was refused, the call must say so. A status of 0 would fail here as
        // well.
        EXPECT_TRUE(status >= 1 && status <= 5) << status << " with " << allocations << " allocations";
    }
}

}  // namespace

TEST(OutOfMemory, EveryCallAnswersAndTheHandleGoesOn) {
    constexpr int width = 320, height = 240;
    const scene::Capture c = scene::render(scene::wallAndSquare(width, height, 2, 12));
    const scene::Image main = scene::fromBgr(c.main, PIXFMT_NV21), aux = scene::fromBgr(c.aux, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, width, height);
    std::vector<uint8_t> calibration = scene::levelCalibration(width, height);
    CaliData data = {calibration.data(), static_cast<uint32_t>(calibration.size())};
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    const RenderParam render = {width / 2, height / 2, 60};

    StillContext* handle = nullptr;
    ASSERT_EQ(QVX_BKIM_Init(&handle, QVX_FULL), 0u);
    ASSERT_EQ(QVX_BKIM_SetCaliData(handle, &data), 0u);

    // A first portrait that fails at once: its picture comes back as it is.
    FaceRect face = {120, 60, 200, 140};
    int32_t upright = 1;
    DisparityParam portrait = {0, 60, &face, &upright, 1};
    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_PORTRAIT), 0u);
    // With a budget of 0 the very first request is refused.
    allocationsLeft = 0;
    limited = true;
    EXPECT_EQ(QVX_BKIM_CalcDisparityData(handle, &main.desc, &aux.desc, &portrait), 4u);
    limited = false;
    EXPECT_EQ(QVX_BKIM_Process(handle, calibration.data(), 1, &main.desc, &render, &result.desc), 0u);

    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS), 0u);
    // starve returns only after a call that succeeded, so the handle holds a depth for the calls
    // that follow. Asking for more than 0 failures proves that the call gets memory through the
    // allocator above; without it the test could pass while refusing nothing.
    EXPECT_GT(starve([&] { return QVX_BKIM_CalcDisparityData(handle, &main.desc, &aux.desc, &param); }), 0);
    DepthImage depth = {};
    EXPECT_GT(starve([&] { return QVX_BKIM_GetGDepthData(handle, &depth); }), 0);
    EXPECT_GT(starve([&] { return QVX_BKIM_GProcess(handle, &depth, &main.desc, &render, &result.desc); }), 0);
    ImageDesc matte = {};
    EXPECT_GT(starve([&] { return QVX_BKIM_GetAlphaMatte(handle, &matte); }), 0);

    // A person's mask, and the light.
    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_PORTRAIT), 0u);
    EXPECT_GT(starve([&] { return QVX_BKIM_CalcDisparityData(handle, &main.desc, &aux.desc, &portrait); }), 0);
    EXPECT_GT(starve([&] { return QVX_BKIM_GetGDepthData(handle, &depth); }), 0);
    EXPECT_GT(starve([&] { return QVX_BKIM_GProcess(handle, &depth, &main.desc, &render, &result.desc); }), 0);
    QVX_BKIM_Uninit(&handle);
}

TEST(OutOfMemory, AVideoStaysSharpAndBlursAgainLater) {
    auto sharp = [](const TestVideo& video) {
        // The comparison runs over whole rows with their padding and uses the pitch of the input
        // for both, so the two images must have the same pitch.
        const ImageDesc &in = video.main().desc, &out = video.result.desc;
        return std::equal(in.plane[0], in.plane[0] + in.pitch[0] * in.height, out.plane[0]);
    };
    // Fifteen budgets: 0, 1, 2, 3, 4, 6, 8, 11 and on to 59.
    for (int allocations = 0; allocations < 60; allocations += 1 + allocations / 4) {
        SCOPED_TRACE(allocations);
        // A new video for each budget, so that no depth from an earlier round can hide a failure.
        TestVideo video;
        ASSERT_EQ(video.calibrate(), 0u);
        allocationsLeft = allocations;
        limited = true;
        for (int i = 0; i < 3; ++i) EXPECT_EQ(video.frame(), 0u);
        // Only without any memory is a sharp picture certain. With a few allocations the blur may
        // or may not come about, and both are accepted.
        EXPECT_TRUE(allocations > 0 || sharp(video));
        limited = false;
        for (int i = 0; i < 3; ++i) {
            video.finishDepth();
            EXPECT_EQ(video.frame(), 0u);
        }
        // The blur has to be back by the last of the three frames, not at the first.
        EXPECT_FALSE(sharp(video));
    }
}
