// A handle's life, its settings and when it is ready.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <iterator>
#include <vector>

#include "interface_leftovers.h"
#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

class Handle : public testing::Test {
protected:
    Handle() { EXPECT_EQ(QVX_BKIM_Init(&handle, QVX_FULL), 0u); }
    ~Handle() override { QVX_BKIM_Uninit(&handle); }

    uint32_t setCalibration(std::vector<uint8_t> bytes) {
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        return QVX_BKIM_SetCaliData(handle, &data);
    }
    // The view angle that a capture leaves in its parameters.
    float capture(float viewAngle) {
        const scene::Image image(PIXFMT_NV21, 64, 48, 0, 128);
        DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        param.viewAngle = viewAngle;
        status = QVX_BKIM_CalcDisparityData(handle, &image.desc, &image.desc, &param);
        return param.viewAngle;
    }
    // A handle that isn't ready answers 5 and writes nothing back.
    bool ready() {
        if (capture(0) != 0) return true;
        EXPECT_EQ(status, 5u);
        return false;
    }

    const std::vector<uint8_t> calibration = scene::levelCalibration(4000, 3000);
    StillContext* handle = nullptr;
    uint32_t status = 0;
};

}  // namespace

TEST(HandleLife, InitRefusesUnknownModes) {
    for (uint32_t mode : {0u, 3u}) {
        StillContext* handle = reinterpret_cast<StillContext*>(&mode);
        EXPECT_EQ(QVX_BKIM_Init(&handle, mode), 2u);
        EXPECT_EQ(handle, nullptr);
        EXPECT_EQ(QVX_BKIM_Uninit(&handle), 0u);
    }
    EXPECT_EQ(QVX_BKIM_Init(nullptr, QVX_FULL), 2u);
    EXPECT_EQ(QVX_BKIM_Uninit(nullptr), 0u);
}

TEST(HandleLife, LeavesNoThreadAndNoMemoryBehind) {
    std::vector<uint8_t> calibration = scene::levelCalibration(4000, 3000);
    auto round = [&] {
        StillContext* handle = nullptr;
        CameraImageInfo sizes = {4000, 3000, 4000, 3000};
        CaliData data = {calibration.data(), static_cast<uint32_t>(calibration.size())};
        const float coef[11] = {};
        return QVX_BKIM_Init(&handle, QVX_FULL) | QVX_BKIM_SetCameraImageInfo(handle, &sizes) |
               QVX_BKIM_SetCaliData(handle, &data) | QVX_BKIM_SetDistortionCoef(handle, coef, coef) |
               QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS) | QVX_BKIM_Uninit(&handle);
    };
    for (int i = 0; i < 20; ++i) ASSERT_EQ(round(), 0u);
    // malloc keeps some small blocks at hand; the smallest leak a round would be 32 bytes.
    expectNothingLeft(200, 200 * 32 - 1, round);
}

TEST_F(Handle, IsReadyWithACalibrationAndAnEffectMode) {
    EXPECT_FALSE(ready());
    EXPECT_EQ(setCalibration(calibration), 0u);
    EXPECT_FALSE(ready());
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, 3), 0u);
    EXPECT_TRUE(ready());
    EXPECT_EQ(setCalibration(std::vector<uint8_t>(2048)), 2u);
    EXPECT_FALSE(ready());

    QVX_BKIM_Uninit(&handle);
    QVX_BKIM_Init(&handle, QVX_FULL);
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS), 0u);
    EXPECT_FALSE(ready());
}

TEST_F(Handle, RemembersTheLastViewAngle) {
    setCalibration(calibration);
    QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS);
    EXPECT_EQ(capture(0), 60);
    EXPECT_EQ(capture(75), 75);
    EXPECT_EQ(capture(-1), 75);
    EXPECT_EQ(capture(std::nanf("")), 75);
}

TEST_F(Handle, AnswersForItsSettings) {
    CameraImageInfo wide = {4000, 2250, 4000, 2250}, normal = {4032, 3024, 4032, 3024};
    EXPECT_EQ(QVX_BKIM_SetCameraImageInfo(handle, &wide), 2u);
    EXPECT_EQ(QVX_BKIM_SetCameraImageInfo(handle, &normal), 0u);
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_PORTRAIT), 0u);

    uint8_t byte = 0;
    KernelBinary kernel = {&byte, 1}, empty = {&byte, 0};
    EXPECT_EQ(QVX_BKIM_SetOCLKernel(handle, &kernel), 1u);
    EXPECT_EQ(QVX_BKIM_SetOCLKernel(handle, &empty), 2u);
    EXPECT_EQ(QVX_BuildDeviceKernelBin(), 3u);
}

TEST_F(Handle, RefusesNullPointers) {
    uint32_t size;
    uint8_t byte;
    const float coef[11] = {};
    DepthImage depth = {};
    DisparityParam disparity = {};
    const RenderParam render = {};
    ImageDesc image = {};
    const uint32_t answers[] = {
        QVX_BKIM_GetDefaultParam(nullptr),
        QVX_BKIM_SetCameraImageInfo(handle, nullptr),
        QVX_BKIM_SetCaliData(handle, nullptr),
        QVX_BKIM_SetDistortionCoef(handle, coef, nullptr),
        QVX_BKIM_SetDistortionCoef(nullptr, coef, coef),
        QVX_BKIM_SetRefocusEffectMode(nullptr, 0),
        QVX_BKIM_SetOCLKernel(handle, nullptr),
        QVX_BKIM_Reset(nullptr),
        QVX_BKIM_CalcDisparityData(handle, &image, nullptr, &disparity),
        QVX_BKIM_CalcDisparityData(handle, &image, &image, nullptr),
        QVX_BKIM_GetDisparityDataSize(nullptr, &size),
        QVX_BKIM_GetDisparityData(handle, nullptr),
        QVX_BKIM_GetDisparityData(nullptr, &byte),
        QVX_BKIM_GetGDepthData(nullptr, &depth),
        QVX_BKIM_Process(handle, nullptr, 1, &image, &render, &image),
        QVX_BKIM_Process(handle, &byte, 1, &image, nullptr, &image),
        QVX_BKIM_GProcess(handle, nullptr, &image, &render, &image),
        QVX_BKIM_GetAlphaMatte(handle, nullptr),
    };
    for (size_t i = 0; i < std::size(answers); ++i) EXPECT_EQ(answers[i], 2u) << "call " << i;
}

TEST(Version, IsTheShippedOne) {
    const VersionRecord* v = QVX_BKIM_GetVersion();
    EXPECT_EQ(v->codebase, 1);
    EXPECT_EQ(v->major, 3);
    EXPECT_EQ(v->minor, 12523);
    EXPECT_EQ(v->build, 116);
    EXPECT_STREQ(v->version, "Quorvex_Velantra_1.3.125233004.116_#21010-4-B29196");
    EXPECT_STREQ(v->buildDate, "08/23/2019");
}

TEST(DefaultParam, IsUprightWithoutFaces) {
    DisparityParam p;
    std::memset(&p, 0xFF, sizeof p);
    EXPECT_EQ(QVX_BKIM_GetDefaultParam(&p), 0u);
    uint32_t bits;
    std::memcpy(&bits, &p.viewAngle, 4);
    EXPECT_EQ(bits, 0x428A2792u);
    EXPECT_EQ(p.orientation, 0);
    EXPECT_EQ(p.faces, nullptr);
    EXPECT_EQ(p.faceValues, nullptr);
    EXPECT_EQ(p.faceCount, 0);
}
