// A capture's whole disparity call beside what a user would take instead for the matching alone.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "calib/calibration_data.h"
#include "depth/pipeline.h"
#include "process_memory.h"
#include "support/scene.h"

namespace {

constexpr int kWidth = 4000, kHeight = 3000;

struct Photograph {
    scene::Image main, aux;
    cv::Mat smallMain, smallAux;  // gray, at the working size
    Photograph() {
        const scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
        main = scene::fromBgr(capture.main, PIXFMT_NV21);
        aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
        // Pairs of pointers let one loop fill both members. The gray conversion may name the same
        // Mat as source and target, since a change from three channels to one gets a new buffer.
        for (auto [from, to] : {std::pair(&capture.main, &smallMain), std::pair(&capture.aux, &smallAux)}) {
            cv::resize(*from, *to, {1008, 756}, 0, 0, cv::INTER_AREA);
            cv::cvtColor(*to, *to, cv::COLOR_BGR2GRAY);
        }
    }
};
const Photograph& photograph() {
    // Built at the first call and shared by both benchmarks, which ask for it before their timed
    // loops.
    static const Photograph p;
    return p;
}

// Builds an engine without the exported functions: the calibration blob is read into a record, the
// record goes into the camera, and that is then fitted to the picture sizes. The caller owns the
// result.
std::unique_ptr<RefocusEngine> levelCamera() {
    std::unique_ptr<RefocusEngine> engine;
    bkimEngineCreate(&engine, QVX_FULL);
    std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kHeight);
    CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
    CaliRecord record = {};
    uint64_t valid = 0;
    caliReadBlob(&data, &record, 0, nullptr, &valid);
    caliSetCalibration(&engine->camera, record);
    caliFitToPictures(&engine->camera, {kWidth, kHeight, kWidth, kHeight}, {kWidth, kHeight}, {kWidth, kHeight});
    bkimEngineSetCameraSize(engine.get(), kWidth, kHeight, 1008, 756);
    return engine;
}

// What a first call takes on top of what the process holds already.
template <class Call>
double peakOf(Call call) {
    // Hands freed heap pages back to the system first. Otherwise they would count in the baseline,
    // and a call that reuses them would seem to need less than it does.
    malloc_trim(0);
    resetPeakMemory();
    const double before = processMemory("VmRSS");
    call();
    return processMemory("VmHWM") - before;
}

void wholeDisparityCall(benchmark::State& state) {
    const Photograph& p = photograph();
    const std::unique_ptr<RefocusEngine> engine = levelCamera();
    DisparityRequest request = {};
    // The benchmark's argument, 0 or 10, is the orientation.
    request.orientation = static_cast<int32_t>(state.range(0));
    request.viewAngle = 60;
    auto call = [&] {
        if (dispRunPipeline(engine.get(), &p.main.desc, &p.aux.desc, &request) != QVX_OK) state.SkipWithError("no map");
    };
    // This first call runs before the timed loop, so what it sets up once shows in the peak but
    // not in the times.
    state.counters["peak_MB"] = peakOf(call);
    for (auto _ : state) call();
}
BENCHMARK(wholeDisparityCall)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

void stereoSgbmAlone(benchmark::State& state) {
    const Photograph& p = photograph();
    const auto matcher = cv::StereoSGBM::create(0, 128, 5, 200, 800, 1, 0, 10, 100, 2, cv::StereoSGBM::MODE_SGBM);
    // Kept outside the loop, so the output buffer is allocated once and then reused.
    cv::Mat disparity;
    for (auto _ : state) matcher->compute(p.smallMain, p.smallAux, disparity);
}
BENCHMARK(stereoSgbmAlone)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
