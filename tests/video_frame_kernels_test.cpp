// The fused kernels of a video frame against the plain ones.
#include <gtest/gtest.h>

#include "video/blur_map.h"
#include "video/frame_kernels.h"
#include "video_plain_kernels.h"

namespace {

// Runs the engine's stages on a frame in the order pyramid, background blur, threshold, output,
// and compares each result byte for byte with plain::Frame, which computes the same with simple
// loops. The stages hand their pictures on inside the engine, so each needs the ones before it.
// Images are checked as soon as they exist, which lets a failure name the first stage that
// differs, with plane, row and byte.
testing::AssertionResult holds(const VideoImage& image, int plane, const Plane& expected) {
    for (int y = 0; y < expected.height; ++y)
        for (int i = 0; i < expected.width * expected.bytes; ++i)
            if (image.row(y, plane)[i] != expected.at(i / expected.bytes, y, i % expected.bytes))
                return testing::AssertionFailure() << "byte " << i << " of row " << y << " in plane " << plane;
    return testing::AssertionSuccess();
}

// A blur map with sharp, blurred and mixed areas.
Plane blurMap(int width, int height) {
    // Areas of 5 x 3 alternate in diagonal stripes. At (12, 4) the sum is 2 + 1 = 3, which gives
    // noise from 0 to 15: values on both sides of the threshold of 7 used below.
    Plane noise = Plane::noise(width, height, 1, 5);
    return plain::make(width, height, 1, [&](int x, int y, int) {
        const int area = (x / 5 + y / 3) % 4;
        return area == 0 ? 0 : area == 1 ? 255 : area == 2 ? noise.at(x, y) : noise.at(x, y) % 16;
    });
}

void compare(uint32_t format, int width, int height, uint32_t mode, bool pool, bool inPlace, uint8_t share = 255) {
    SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << ", " << width << " x " << height << ", blur "
                                    << mode << (pool ? ", pool" : "") << (inPlace ? ", in place" : "") << ", share "
                                    << int(share));
    std::unique_ptr<VideoEngine> engine;
    ASSERT_EQ(bkvdEngineCreate(&engine), 0u);
    // Without the pool the kernels have to do with the calling thread, and the result must not
    // change.
    if (!pool) engine->stripePool.reset();
    engine->blurSettings.mode = mode;
    bkvdAllocFrameImages(engine.get(), width, height);
    const Plane map = blurMap(width / 2, height / 2);
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) engine->halfBlurMap.row(y)[x] = uint8_t(map.at(x, y));
    constexpr int kThreshold = 7;
    Picture main(format, width, height, true, true), other(format, width, height, false, true);
    // Must be computed before the engine runs: in place, the output overwrites main.
    const plain::Frame expected(main, map, kThreshold, int(mode), share);
    Picture& out = inPlace ? main : other;

    bkvdBuildFramePyramid(engine.get(), &main.desc);
    EXPECT_TRUE(holds(engine->halfSharp, 0, expected.half));
    EXPECT_TRUE(holds(engine->halfSharp, 1, expected.halfChroma));
    EXPECT_TRUE(holds(engine->quarterSharp, 0, expected.quarter));
    EXPECT_TRUE(holds(engine->quarterSharp, 1, expected.quarterChroma));
    bkvdBlurBackground(engine.get());
    EXPECT_TRUE(holds(engine->quarterBlurred, 0, expected.blurred));
    EXPECT_TRUE(holds(engine->quarterBlurred, 1, expected.blurredChroma));
    // bkvdUpsampleToOutput takes neither threshold nor share as an argument, so this has to come
    // first.
    bkvdFollowThreshold(&engine->halfBlurMap.desc, kThreshold, share, &engine->refocusedShare.desc);
    bkvdUpsampleToOutput(engine.get(), &main.desc, &out.desc);
    EXPECT_TRUE(expected.is(out));
}

}  // namespace

TEST(VideoFrameKernels, EqualThePlainOnes) {
    // The smallest frames, every remainder of 4, and enough rows for several bands.
    const cv::Size sizes[] = {{9, 9},   {16, 16}, {17, 19}, {18, 33},   {31, 18},   {34, 35},
                              {70, 45}, {69, 70}, {64, 64}, {854, 480}, {427, 1083}};
    for (const cv::Size& size : sizes)
        for (uint32_t format : {PIXFMT_NV21, PIXFMT_YV12})
            for (bool inPlace : {false, true}) compare(format, size.width, size.height, 0, true, inPlace);
    // Shares on both sides of 128, where mixShare starts to add one, and 0, which must give back
    // the frame's own values. The height is odd, and 100 also runs in place.
    for (uint32_t format : {PIXFMT_NV21, PIXFMT_YV12})
        for (uint8_t share : {0, 100, 200}) compare(format, 854, 483, 0, true, share == 100, share);
    compare(PIXFMT_NV12, 70, 45, 0, false, false);
    // Modes 1 and 2 use wider luma kernels than mode 0, and mode 2 another one for chroma as well.
    compare(PIXFMT_NV12, 99, 130, 1, true, false);
    compare(PIXFMT_NV12, 99, 130, 2, true, false);
}
