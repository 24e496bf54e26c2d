// A 12-megapixel photograph refocused, beside what an app would do without this library: OpenCV's Gaussian blur
// of the whole picture.
#include <benchmark/benchmark.h>

#include <cstring>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "process_memory.h"
#include "render/render.h"
#include "still/refocus_engine.h"
#include "support/scene.h"

namespace {

// Times bokehRender with a ready-made disparity map, so no stereo search is in the figures, and
// cv::GaussianBlur on the same picture. The picture and its map are made once by photograph() and
// shared by the benchmarks. RefocusPhotograph also reports a peak of memory, taken over its whole
// timed loop.
constexpr int kWidth = 4000, kHeight = 3000;

struct Photograph {
    cv::Mat bgr;
    std::vector<uint8_t> blob;  // with the true disparity, as a camera's map: near things have small codes
};

const Photograph& photograph() {
    static const Photograph p = [] {
        const scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
        cv::Mat disparity, map;
        // Nearest keeps true disparities; a blend across an edge would invent a distance between
        // near and far.
        cv::resize(capture.disparity, disparity, {1008, 756}, 0, 0, cv::INTER_NEAREST);
        double far, near;
        cv::minMaxLoc(disparity, &far, &near);
        // Maps near to 40 and far to 240. With far 10 and near 110 the scale is -2 and the offset
        // 260, so a disparity of 60 gets 140.
        disparity.convertTo(map, CV_8U, -200 / (near - far), 40 + 200 * near / (near - far));
        Photograph made = {capture.main, std::vector<uint8_t>(16 + map.total())};
        // The blob starts with 16 bytes: width, height, row length and a zero. The codes follow
        // without gaps, 762064 bytes in all.
        const uint32_t header[] = {uint32_t(map.cols), uint32_t(map.rows), uint32_t(map.cols), 0};
        std::memcpy(made.blob.data(), header, sizeof header);
        std::memcpy(made.blob.data() + sizeof header, map.data, map.total());
        return made;
    }();
    return p;
}

void RefocusPhotograph(benchmark::State& state, uint32_t format) {
    const Photograph& p = photograph();
    const scene::Image src = scene::fromBgr(p.bgr, format);
    scene::Image dst(format, kWidth, kHeight);
    std::unique_ptr<RefocusEngine> engine;
    bkimEngineCreate(&engine, QVX_RENDER_ONLY);
    const RenderParam param = {kWidth / 2, kHeight / 2, int32_t(state.range(0))};
    // Read after the source, result and engine exist, so the difference at the end leaves them
    // out; the two pictures are added back below.
    const double before = processMemory("VmRSS");
    resetPeakMemory();
    for (auto _ : state) {
        // Part of the timed pass: each picture starts from a reset engine.
        bkimEngineReset(engine.get());
        if (bokehRender(engine.get(), p.blob.data(), int(p.blob.size()), &src.desc, &param, &dst.desc) != QVX_OK)
            return state.SkipWithError("render failed");
    }
    // NV21 takes 1.5 bytes a pixel and 24-bit pixels take 3, so the two pictures come to about
    // 34.3 or 68.7 MB.
    const double pictures = 2.0 * kWidth * kHeight * (format == PIXFMT_NV21 ? 1.5 : 3) / (1 << 20);
    state.counters["peak_MB"] = processMemory("VmHWM") - before + pictures;  // with source and result
}
BENCHMARK_CAPTURE(RefocusPhotograph, NV21, PIXFMT_NV21)
    ->Arg(64)
    ->Arg(100)
    ->ArgName("intensity")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RefocusPhotograph, BGR24, PIXFMT_BGR24)
    ->Arg(64)
    ->ArgName("intensity")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void OpenCvGaussianBlur(benchmark::State& state) {
    // Fetched before the loop, so making the photograph is not timed.
    const cv::Mat& bgr = photograph().bgr;
    cv::Mat blurred;
    // With an empty size OpenCV derives the kernel from the sigma of 12.
    for (auto _ : state) cv::GaussianBlur(bgr, blurred, cv::Size(), 12);
}
BENCHMARK(OpenCvGaussianBlur)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
