// A video handle that sees a wall with a nearer square in the middle, for the tests of the video calls.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "interface/video_context.h"
#include "kestrix/frame_process.h"
#include "quorvex_velantra.h"
#include "support/scene.h"

struct TestVideo {
    static constexpr int kWidth = 480, kHeight = 270;

    explicit TestVideo(uint32_t mode = 0, int width = kWidth, int height = kHeight)
        : width(width), height(height), result(PIXFMT_NV21, width, height) {
        EXPECT_EQ(QVX_BKVD_Init(&handle, mode), 0u);
        QVX_BKVD_GetDefaultParam(&param);
        param.focusX = width / 2;
        param.focusY = height / 2;
    }
    ~TestVideo() { QVX_BKVD_Uninit(&handle); }

    uint32_t calibrate() {
        const CameraImageInfo sizes = {width, height, width, height};
        std::vector<uint8_t> bytes = scene::levelCalibration(width, height);
        const CaliData data = {bytes.data(), uint32_t(bytes.size())};
        return QVX_BKVD_SetCameraImageInfo(handle, &sizes) | QVX_BKVD_SetCaliData(handle, &data);
    }

    uint32_t frame(const ImageDesc& main, const ImageDesc* aux) {
        return QVX_BKVD_Process(handle, &main, aux, &result.desc, &param);
    }
    uint32_t frame() { return frame(main().desc, &aux().desc); }

    // So that the next frame finds the depth of the one before, however fast this machine is.
    void finishDepth() const {
        const VideoEngine& engine = *handle->engine;
        while (!engine.jobDone) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (engine.estimator) kxDepthWaitForJob(engine.estimator.get());
    }

    // So many frames of one picture, each with the depth of the one before. Answers what the last one did.
    uint32_t film(int frames, const ImageDesc& main, const ImageDesc* aux) {
        uint32_t last = 0;
        while (frames-- > 0) {
            last = frame(main, aux);
            finishDepth();
        }
        return last;
    }

    // By how many gray levels the last frame differs from the one that the camera took.
    double blur(const ImageDesc& main, const cv::Rect& part) const {
        return cv::norm(lumaOf(main)(part), lumaOf(result.desc)(part), cv::NORM_L1) / part.area();
    }

    static const scene::Capture& capture() {
        static const scene::Capture c = scene::render(scene::wallAndSquare(kWidth, kHeight, 4, 20));
        return c;
    }
    static const scene::Image& main() {
        static const scene::Image image = scene::fromBgr(capture().main, PIXFMT_NV21);
        return image;
    }
    static const scene::Image& aux() {
        static const scene::Image image = scene::fromBgr(capture().aux, PIXFMT_NV21);
        return image;
    }

    int width, height;
    VideoContext* handle = nullptr;
    VideoParam param;
    scene::Image result;
};
