// Memory that runs out anywhere between a photograph and its lit person: an answer, a photograph that is lit or as it
// was, and nothing left behind.
#include <gtest/gtest.h>

#include "refused_memory.h"

#ifdef CAN_REFUSE_MEMORY
#include "nn/opencl/api.h"
#include "portrait/mask_pipeline.h"
#include "portrait/optional/lighting/light_engine.h"
#include "support/scene.h"

namespace {

cv::Mat copyOf(const ImageDesc& gray) {
    return cv::Mat(gray.height, gray.width, CV_8U, gray.plane[0], size_t(gray.pitch[0])).clone();
}

// Runs work() with the first, second, third ... allocation refused, in growing steps, until it needs fewer.
template <class Work>
int starve(const Work& work) {
    int times = 0;
    for (int64_t n = 1;; n += 1 + n / 12) {
        refused = false;
        allocationsLeft = n;
        work();
        allocationsLeft = INT64_MAX;
        if (!refused) return times;
        ++times;
    }
}

}  // namespace

TEST(PortraitMemory, RunningOutAnywhereIsAnswered) {
    cv::Mat picture(240, 320, CV_8UC3);
    cv::randu(picture, 40, 200);
    picture.colRange(100, 200) = cv::Scalar(90, 120, 200);
    const scene::Image photo = scene::fromBgr(picture, PIXFMT_NV21);
    scene::Image mask(PIXFMT_GRAY, 320, 240), lit(PIXFMT_NV21, 320, 240);
    FaceRect face = {120, 20, 180, 80};
    const PortraitFaceInfo faces = {1, &face};
    const auto find = [&] {
        PortraitMask context;
        return findPerson(context, photo.desc, 3, faces, &mask.desc);
    };
    replaceClApi(nullptr);  // a network that moves to the GPU answers a little differently, and takes memory
    for (int i = 0; i < 3; ++i) ASSERT_EQ(find(), 0u);  // the GPU's trial has begun, which takes memory, too
    const cv::Mat good = copyOf(mask.desc);

    const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
    EXPECT_GT(starve([&] {
                  if (find() == QVX_OK) {
                      EXPECT_EQ(cv::norm(copyOf(mask.desc), good, cv::NORM_INF), 0);
                  }
              }),
              20);
    EXPECT_LT(mallinfo2().uordblks + mallinfo2().hblkhd, before + 100000);
    ASSERT_EQ(find(), 0u);

    ShelumaContext* light = nullptr;
    EXPECT_GT(starve([&] {
                  Sheluma_Destroy(light);
                  light = nullptr;
                  Sheluma_Create(nullptr, 0, &light);
              }),
              0);
    ASSERT_TRUE(light);
    Sheluma_SetLightMode(light, kBackdropLight);
    const cv::Mat untouched = copyOf(lit.desc);
    EXPECT_GT(starve([&] {
                  Sheluma_SetSourceImage(light, &photo.desc);
                  Sheluma_SetMaskImage(light, &mask.desc);
                  if (Sheluma_Process(light, &lit.desc) != QVX_OK) {
                      EXPECT_EQ(cv::norm(copyOf(lit.desc), untouched, cv::NORM_INF), 0);
                  }
              }),
              0);
    // The same photograph again needs no memory.
    refused = false;
    allocationsLeft = 1;
    EXPECT_EQ(Sheluma_Process(light, &lit.desc), 0u);
    allocationsLeft = INT64_MAX;
    EXPECT_FALSE(refused);
    Sheluma_Destroy(light);
}
#endif
