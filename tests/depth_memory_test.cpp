// A disparity call answers 4 when an allocation fails that it can't do without, and the next one works again.
#include "depth_camera.h"
#include "refused_memory.h"

#ifdef CAN_REFUSE_MEMORY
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
            refused = false;
            allocationsLeft = n;
            const uint32_t status = camera.take(pair.main, pair.aux, orientation);
            allocationsLeft = INT64_MAX;
            if (!refused) continue;  // threads share memory differently each time
            // Only the refinement can do without: its map is a little rougher.
            if (status == QVX_OK)
                EXPECT_LT(cv::norm(camera.map(), good, cv::NORM_L1), 4.0 * double(good.total())) << n;
            else
                EXPECT_EQ(status, unsigned(QVX_NO_MEMORY)) << n << " of " << needed << " at " << orientation;
            ASSERT_TRUE(camera.engine->capture.disparityReady);
        }
        // Where there is no memory for a flat map either, none is left behind, and no size without pixels.
        noneLeftAfterIt = true;
        allocationsLeft = needed / 2;
        EXPECT_EQ(camera.take(pair.main, pair.aux, orientation), unsigned(QVX_NO_MEMORY));
        allocationsLeft = INT64_MAX;
        noneLeftAfterIt = false;
        EXPECT_EQ(camera.map().total(), 0u);

        ASSERT_EQ(camera.take(pair.main, pair.aux, orientation), 0u);
        EXPECT_TRUE(sameMap(camera.map(), good));
    }
}
#endif
