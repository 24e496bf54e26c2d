// One 12-megapixel photograph on its whole road through the exported functions: time and peak memory of each call,
// beside what an app would take instead. Run it with ./bench.sh.
#include <quorvex_velantra.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "process_memory.h"
#include "support/scene.h"

namespace {

// Odd, so that the median is a real measurement: of 15 sorted times, index 15 / 2 = 7 has seven on
// either side.
constexpr int kRounds = 15;

struct Measured {
    std::vector<double> milliseconds;
    double peak = 0;  // MB above what the process held before

    template <class Work>
    void run(Work work) {
        // The high-water mark is reset before the baseline is read, so that VmHWM afterwards
        // reflects this work and not a higher peak from an earlier one.
        resetPeakMemory();
        const double before = processMemory("VmRSS");
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
        milliseconds.push_back(took.count());
        // The largest rise of all rounds counts. Memory that a call keeps is already part of the
        // next round's baseline, so the first round often decides.
        peak = std::max(peak, processMemory("VmHWM") - before);
    }

    double median() {
        // Sorts in place, so the order of the rounds is lost; calling it again gives the same
        // answer. Needs at least one run.
        std::sort(milliseconds.begin(), milliseconds.end());
        return milliseconds[milliseconds.size() / 2];
    }
};

// Ends the program at the first failure, so no time of a failed call gets into the table.
void check(uint32_t status, const char* call) {
    if (status == QVX_OK) return;
    std::fprintf(stderr, "%s answered %u\n", call, status);
    std::exit(1);
}

cv::Mat workingGray(const cv::Mat& bgr) {
    cv::Mat small, gray;
    cv::resize(bgr, small, {1008, 756}, 0, 0, cv::INTER_AREA);
    cv::cvtColor(small, gray, cv::COLOR_BGR2GRAY);
    return gray;
}

}  // namespace

int main() {
    const scene::Capture capture = scene::render(scene::showpiece(4000, 3000));
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV21), aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, 4000, 3000);
    const cv::Mat left = workingGray(capture.main), right = workingGray(capture.aux);

    StillContext* camera = nullptr;
    CameraImageInfo sizes = {4000, 3000, 4000, 3000};
    // calibration holds only a pointer into these bytes, so they have to outlive the SetCaliData
    // call.
    std::vector<uint8_t> bytes = scene::levelCalibration(4000, 3000);
    CaliData calibration = {bytes.data(), static_cast<uint32_t>(bytes.size())};
    check(QVX_BKIM_Init(&camera, QVX_FULL), "Init");
    check(QVX_BKIM_SetCameraImageInfo(camera, &sizes), "SetCameraImageInfo");
    check(QVX_BKIM_SetCaliData(camera, &calibration), "SetCaliData");
    check(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS), "SetRefocusEffectMode");

    // Taken in turns, so that a busy moment of the machine meets all of them.
    Measured disparity, render, matcher, blur;
    const RenderParam focus = {2000, 1500, 64};
    for (int i = 0; i < kRounds; ++i) {
        DisparityParam param;
        DepthImage depth = {};
        // Parameters are set outside the timed work, and the depth image is fetched between the
        // two timed calls, because GProcess takes it as input.
        QVX_BKIM_GetDefaultParam(&param);
        disparity.run([&] {
            check(QVX_BKIM_CalcDisparityData(camera, &main.desc, &aux.desc, &param), "CalcDisparityData");
        });
        check(QVX_BKIM_GetGDepthData(camera, &depth), "GetGDepthData");
        render.run([&] { check(QVX_BKIM_GProcess(camera, &depth, &main.desc, &focus, &result.desc), "GProcess"); });
        matcher.run([&] {
            // Declared inside the work, so that allocating the result counts in time and memory in
            // each round.
            cv::Mat map;
            // 128 disparities from 0 with 5 x 5 blocks; the smoothness penalties are 8 * 25 = 200
            // and 32 * 25 = 800.
            cv::StereoSGBM::create(0, 128, 5, 200, 800, 1, 0, 10, 100, 2, cv::StereoSGBM::MODE_SGBM)
                ->compute(left, right, map);
        });
        blur.run([&] {
            cv::Mat blurred;
            // The empty size lets OpenCV derive the kernel from sigma: for 8-bit pixels 12 * 3 * 2
            // + 1 = 73 on a side.
            cv::GaussianBlur(capture.main, blurred, {}, 12);
        });
    }
    QVX_BKIM_Uninit(&camera);

    // Takes the measurement by plain reference because median() sorts it.
    auto row = [](const char* what, Measured& m) {
        std::printf("%-52s %8.1f ms %7.0f MB\n", what, m.median(), m.peak);
    };
    std::printf("A 4000 x 3000 NV21 capture, median of %d rounds\n", kRounds);
    row("QVX_BKIM_CalcDisparityData", disparity);
    row("  cv::StereoSGBM alone, 1008 x 756, 128 disparities", matcher);
    row("QVX_BKIM_GProcess, intensity 64", render);
    row("  cv::GaussianBlur, sigma 12, BGR", blur);
    // Below 1 the exported call is quicker than the OpenCV function beside it.
    std::printf("Ratios: disparity call %.2f, render %.2f\n", disparity.median() / matcher.median(),
                render.median() / blur.median());
}
