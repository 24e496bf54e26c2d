// The engine's settings and what each release level leaves.
#include "engine/refocus_engine.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Builds a fresh engine in full mode for each test and reads its fields directly after the calls
// under test. fill() puts small buffers and flags where a real capture and render would leave
// theirs, and the tests of Reset and EndCall then look at what remains. The settings tests go
// through the setters with values inside and outside the ranges, where 0 means taken, if need be
// after clamping, and 2 means refused.
class Engine : public testing::Test {
protected:
    Engine() { EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u); }

    // As a capture and a render leave it.
    void fill() {
        for (cv::Mat& m : engine->work) m.create(4, 4, CV_8UC1);
        engine->workExtra.create(4, 4, CV_8UC1);
        engine->disparity.create(4, 4, CV_8UC1);
        for (cv::Mat& m : engine->rectMaps) m.create(4, 4, CV_32FC1);
        engine->mapsReady = engine->disparityReady = true;
        engine->faceCount = 1;
        engine->appliedEffectMode = 0;
    }
    bool workIsGone() const {
        for (const cv::Mat& m : engine->work)
            if (!m.empty()) return false;
        return engine->workExtra.empty();
    }

    std::unique_ptr<RefocusEngine> engine;
};

}  // namespace

TEST_F(Engine, ResetDropsTheCaptureAndKeepsTheMaps) {
    fill();
    EXPECT_EQ(bkimEngineReset(engine.get()), 0u);
    EXPECT_TRUE(workIsGone());
    EXPECT_TRUE(engine->disparity.empty());
    EXPECT_TRUE(engine->mapsReady);
    EXPECT_FALSE(engine->rectMaps[0].empty());
    // The flag stays set although the picture is now empty, so disparityReady alone does not prove
    // that there are pixels to read.
    EXPECT_TRUE(engine->disparityReady);
    EXPECT_EQ(engine->faceCount, 1);
    EXPECT_EQ(engine->appliedEffectMode, -1);
}

TEST_F(Engine, EndCallKeepsTheDisparityAlone) {
    fill();
    EXPECT_EQ(bkimEngineEndCall(engine.get()), 0u);
    EXPECT_TRUE(workIsGone());
    EXPECT_FALSE(engine->disparity.empty());
    EXPECT_FALSE(engine->mapsReady);
    EXPECT_TRUE(engine->rectMaps[0].empty());
}

TEST_F(Engine, KeepsSettingsInTheirRange) {
    RefocusEngine* e = engine.get();
    EXPECT_EQ(bkimEngineSetBlurLevel(e, 9, 300), 0u);
    EXPECT_EQ(e->blurLevel, 5);
    EXPECT_EQ(e->intensity, 255);
    // A negative level does not end at the bottom of the range but at 5 again, and the intensity
    // of the same call is still taken.
    EXPECT_EQ(bkimEngineSetBlurLevel(e, -1, 10), 0u);
    EXPECT_EQ(e->blurLevel, 5);
    EXPECT_EQ(e->intensity, 10);

    // NaN compares false with both bounds, so a check that looks for values below or above the
    // range would let it through.
    const float nan = std::nanf("");
    for (float bad : {0.9f, 2.6f, nan}) EXPECT_EQ(bkimEngineSetStrength(e, bad), 2u);
    for (float good : {1.0f, 2.5f}) EXPECT_EQ(bkimEngineSetStrength(e, good), 0u);
    for (float bad : {-0.1f, 3.1f, nan}) EXPECT_EQ(bkimEngineSetScale(e, bad), 2u);
    for (float good : {0.0f, 3.0f}) EXPECT_EQ(bkimEngineSetScale(e, good), 0u);
    EXPECT_EQ(e->strength, 2.5f);
    EXPECT_EQ(e->scale, 3.0f);

    EXPECT_EQ(bkimEngineSetCameraSize(e, 4032, 3024, 1008, 756), 0u);
    // 4000 x 2250 is 16:9 and 1000 x 750 is 4:3, so the shapes disagree; the refusal leaves the
    // earlier 1008 in place.
    EXPECT_EQ(bkimEngineSetCameraSize(e, 4000, 2250, 1000, 750), 2u);
    EXPECT_EQ(bkimEngineSetCameraSize(e, 4, 3, 0, 0), 2u);
    EXPECT_EQ(e->workWidth, 1008);
}

TEST_F(Engine, OnlyANewCalibrationOutdatesTheMaps) {
    CaliRecord record = {};
    record.fxA = 2900;
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 100), 2u);
    EXPECT_FALSE(engine->calibrated);
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    // Equal bytes must keep the stamp; fxA going from 2900 to 2901 must change it.
    const uint32_t stamp = engine->calibrationStamp;
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    EXPECT_EQ(engine->calibrationStamp, stamp);
    record.fxA = 2901;
    EXPECT_EQ(bkimEngineSetCalibration(engine.get(), &record, 120), 0u);
    EXPECT_NE(engine->calibrationStamp, stamp);
    EXPECT_EQ(engine->caliRecordCopy.fxA, 2901);
}

TEST(EngineCreate, RefusesUnknownModes) {
    std::unique_ptr<RefocusEngine> engine;
    for (int mode : {0, 3, -1}) EXPECT_EQ(bkimEngineCreate(&engine, mode), 2u);
    EXPECT_EQ(engine, nullptr);
}
