// The engine's settings, and what a reset leaves.
#include "still/optional/blur_look.h"

#include <gtest/gtest.h>

#include <cmath>

#include "still/optional/engine_names.h"

namespace {

class Engine : public testing::Test {
protected:
    // The ASSERT macros return from the function and so cannot stand in a constructor; a failure
    // here is recorded, but the test body still runs.
    Engine() { EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u); }

    std::unique_ptr<RefocusEngine> engine;
};

}  // namespace

TEST_F(Engine, ResetDropsTheCaptureAndKeepsTheMaps) {
    CaptureResult& capture = engine->capture;
    capture.disparity.create(4, 4, CV_8UC1);
    capture.disparityReady = true;
    capture.faceCount = 1;
    engine->maps.rectMaps[0].create(4, 4, CV_32FC1);
    engine->maps.mapsReady = true;
    // The end of a call leaves the depth image in place; it takes the reset below to drop it.
    EXPECT_EQ(bkimEngineEndCall(engine.get()), 0u);
    EXPECT_FALSE(capture.disparity.empty());
    EXPECT_EQ(bkimEngineReset(engine.get()), 0u);
    EXPECT_TRUE(capture.disparity.empty());
    // The reset frees the image but leaves the flag and the face count, so disparityReady can be
    // true over an empty image.
    EXPECT_TRUE(capture.disparityReady);
    EXPECT_EQ(capture.faceCount, 1);
    EXPECT_TRUE(engine->maps.mapsReady);
    EXPECT_FALSE(engine->maps.rectMaps[0].empty());
}

TEST_F(Engine, KeepsSettingsInTheirRange) {
    RefocusEngine* e = engine.get();
    // Values too large are cut to the top of their range: 9 to 5 and 300 to 255.
    EXPECT_EQ(bkimEngineSetBlurLevel(e, 9, 300), 0u);
    EXPECT_EQ(e->blurLook.highlightBand, 5);
    EXPECT_EQ(e->blurLook.highlightGain, 255);
    // A band of -1 does not become 0: it still reads 5, while the gain of the same call is taken
    // over.
    EXPECT_EQ(bkimEngineSetBlurLevel(e, -1, 10), 0u);
    EXPECT_EQ(e->blurLook.highlightBand, 5);
    EXPECT_EQ(e->blurLook.highlightGain, 10);

    const float nan = std::nanf("");
    // NaN fails every ordered comparison, so a check for "too small or too large" alone would let
    // it through. Both ends of the range are allowed.
    for (float bad : {0.9f, 2.6f, nan}) EXPECT_EQ(bkimEngineSetStrength(e, bad), 2u);
    for (float good : {1.0f, 2.5f}) EXPECT_EQ(bkimEngineSetStrength(e, good), 0u);
    for (float bad : {-0.1f, 3.1f, nan}) EXPECT_EQ(bkimEngineSetScale(e, bad), 2u);
    for (float good : {0.0f, 3.0f}) EXPECT_EQ(bkimEngineSetScale(e, good), 0u);
    EXPECT_EQ(e->blurLook.blurExponent, 2.5f);
    EXPECT_EQ(e->blurLook.portraitReach, 3.0f);

    // Both sizes are 4:3 here. In the next call 4000 x 2250 is 16:9 against 4:3, which is refused,
    // as is an empty working size.
    EXPECT_EQ(bkimEngineSetCameraSize(e, 4032, 3024, 1008, 756), 0u);
    EXPECT_EQ(bkimEngineSetCameraSize(e, 4000, 2250, 1000, 750), 2u);
    EXPECT_EQ(bkimEngineSetCameraSize(e, 4, 3, 0, 0), 2u);
    // Neither refused call touched the stored size.
    EXPECT_EQ(e->workWidth, 1008);
}

TEST_F(Engine, OnlyANewCalibrationOutdatesTheMaps) {
    CaliRecord record = {};
    record.fxMain = 2900;
    // The size must fit the record: 100 bytes are refused and leave the camera uncalibrated, 120
    // are taken.
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 100), 2u);
    EXPECT_FALSE(engine->camera.calibrated);
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    const uint32_t stamp = engine->camera.calibrationStamp;
    // Setting equal contents again keeps the stamp; one changed field is enough to give a new one.
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    EXPECT_EQ(engine->camera.calibrationStamp, stamp);
    record.fxMain = 2901;
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    EXPECT_NE(engine->camera.calibrationStamp, stamp);
    EXPECT_EQ(engine->camera.caliRecord.fxMain, 2901);
}

TEST(EngineCreate, RefusesUnknownModes) {
    std::unique_ptr<RefocusEngine> engine;
    for (int mode : {0, 3, -1}) EXPECT_EQ(bkimEngineCreate(&engine, mode), 2u);
    EXPECT_EQ(engine, nullptr);
}
