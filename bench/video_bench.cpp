// One 1920 x 1080 video frame through the exported call, beside what an app would do without this library: OpenCV's
// Gaussian blur of the whole frame. Depth jobs run beside the frames all the time.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kFrames = 16, kPan = 8;

struct Clip {
    std::vector<scene::Image> main, aux;
    cv::Mat bgr;
};

// The camera pans over a larger scene.
const Clip& clip() {
    static const Clip c = [] {
        const scene::Capture capture = scene::render(scene::showpiece(kWidth + kFrames * kPan, kHeight + kFrames));
        Clip made;
        for (int i = 0; i < kFrames; ++i) {
            const cv::Rect view(i * kPan, i, kWidth, kHeight);
            made.main.push_back(scene::fromBgr(capture.main(view), PIXFMT_NV21));
            made.aux.push_back(scene::fromBgr(capture.aux(view), PIXFMT_NV21));
        }
        made.bgr = capture.main(cv::Rect(0, 0, kWidth, kHeight)).clone();
        return made;
    }();
    return c;
}

// Times each pass on the calling thread; the mean says little about frames that must come in time.
template <class Pass>
void timeEach(benchmark::State& state, Pass&& pass) {
    std::vector<double> times;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        pass();
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    std::sort(times.begin(), times.end());
    state.counters["median_ms"] = times[times.size() / 2];
    state.counters["p99_ms"] = times[times.size() * 99 / 100];
}

void RefocusFrame(benchmark::State& state) {
    const bool inPlace = state.range(0) != 0;
    VideoContext* video = nullptr;
    QVX_BKVD_Init(&video, 0);
    CameraImageInfo sizes = {kWidth, kHeight, kWidth, kHeight};
    std::vector<uint8_t> calibration = scene::levelCalibration(kWidth, kHeight);
    CaliData data = {calibration.data(), uint32_t(calibration.size())};
    QVX_BKVD_SetCameraImageInfo(video, &sizes);
    QVX_BKVD_SetCaliData(video, &data);
    VideoParam param;
    QVX_BKVD_GetDefaultParam(&param);
    param.focusX = kWidth / 2;
    param.focusY = kHeight / 2;

    scene::Image result(PIXFMT_NV21, kWidth, kHeight);
    int i = 0;
    auto frame = [&] {
        const Clip& c = clip();
        const int at = std::abs(i++ % (2 * kFrames - 2) - (kFrames - 1));
        ImageDesc own = c.main[at].desc;
        if (QVX_BKVD_Process(video, &own, &c.aux[at].desc, inPlace ? &own : &result.desc, &param) == QVX_NOT_READY)
            state.SkipWithError("not ready");
    };
    for (int n = 0; n < 100; ++n) frame();
    timeEach(state, frame);
    QVX_BKVD_Uninit(&video);
}
BENCHMARK(RefocusFrame)->Arg(0)->ArgName("in_place")->Iterations(1000)->UseRealTime()->Unit(benchmark::kMillisecond);

void GaussianBlur(benchmark::State& state) {
    cv::Mat result;
    timeEach(state, [&] { cv::GaussianBlur(clip().bgr, result, {}, 12); });
}
BENCHMARK(GaussianBlur)->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
