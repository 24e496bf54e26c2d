// A level two-camera phone for tests that need whole captures.
#pragma once

#include <gtest/gtest.h>

#include "calib/calibration_data.h"
#include "depth/pipeline.h"
#include "support/scene.h"

// Builds an engine with a level calibration for pictures of one size, runs captures through the
// depth pipeline and reads the map. Both forms of take end in dispRunPipeline, which leaves its
// result in the engine's capture; map and depthAt therefore show the latest run, and a map that
// must outlive the next run has to be cloned. Pair renders a scene into the two pictures that take
// wants, and sameMap compares results.
struct Camera {
    std::unique_ptr<RefocusEngine> engine;

    // width x height: the camera's pictures. workWidth 0: the library chooses the working size.
    Camera(int width, int height, int workWidth = 0, int workHeight = 0) {
        EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u);
        std::vector<uint8_t> bytes = scene::levelCalibration(width, height);
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        CaliRecord record = {};
        uint64_t valid = 0;
        EXPECT_EQ(caliReadBlob(&data, &record, 0, nullptr, &valid), 0u);
        caliSetCalibration(&engine->camera, record);
        caliFitToPictures(&engine->camera, {width, height, width, height}, {width, height}, {width, height});
        if (workWidth) bkimEngineSetCameraSize(engine.get(), width, height, workWidth, workHeight);
    }

    uint32_t take(const scene::Image& main, const scene::Image& aux, int orientation = 0) {
        DisparityRequest request = {};
        request.orientation = orientation;
        return take(main, aux, request);
    }
    uint32_t take(const scene::Image& main, const scene::Image& aux, DisparityRequest request) {
        // An angle left at 0 becomes 60. A negative one passes through, so a test can still have
        // it refused.
        if (request.viewAngle == 0) request.viewAngle = 60;
        return dispRunPipeline(engine.get(), &main.desc, &aux.desc, &request);
    }
    const cv::Mat& map() const { return engine->capture.disparity; }
    int depthAt(float x, float y) const {  // fractions of the picture
        // Both fractions must stay below 1, as 1.0 would index one past the last row or column.
        return map().at<uint8_t>(static_cast<int>(y * map().rows), static_cast<int>(x * map().cols));
    }
};

struct Pair {
    scene::Image main, aux;
    explicit Pair(const scene::Scene& s, uint32_t format = PIXFMT_NV21) {
        const scene::Capture capture = scene::render(s);
        main = scene::fromBgr(capture.main, format);
        aux = scene::fromBgr(capture.aux, format);
    }
};

inline bool sameMap(const cv::Mat& a, const cv::Mat& b) {
    return a.size() == b.size() && (a.empty() || cv::norm(a, b, cv::NORM_INF) == 0);
}
