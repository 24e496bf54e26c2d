// The self-calibration of a working-size pair beside OpenCV's corner search and tracker on the same pair, which do only
// its first half.
#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "calib/self_calibration.h"
#include "support/scene.h"

namespace {

constexpr int kWorkers = 2;

struct Pair {
    cv::Mat first, second;
};

const Pair& pair() {
    // Rendered once, on the first call, and kept for the whole run, so both benchmarks read the
    // same two views and raw pointers into them stay valid.
    static const Pair views = [] {
        const scene::Capture capture = scene::render(scene::wallAndSquare(1008, 756, 10, 30));
        Pair p;
        cv::cvtColor(capture.main, p.first, cv::COLOR_BGR2GRAY);
        cv::cvtColor(capture.aux, p.second, cv::COLOR_BGR2GRAY);
        return p;
    }();
    return views;
}

void SelfCalibration(benchmark::State& state) {
    const TaskPool pool(parallelEngineCreate(nullptr, kWorkers));
    SelfCalibArgs args;
    args.pool = pool.get();
    args.img1 = pair().first.data;
    args.img2 = pair().second.data;
    // cvtColor allocates its result without gaps between rows, so the pitch in bytes equals the
    // width, 1008.
    args.width = args.pitch = pair().first.cols;
    args.height = pair().first.rows;
    args.maxShift = 128;
    args.focal = 730;
    for (auto _ : state)
        if (caliSelfCalibrate(args) != QVX_OK) return state.SkipWithError("the pair can't be calibrated");
    state.counters["matches"] = args.matchCount;
}
BENCHMARK(SelfCalibration)->UseRealTime()->Unit(benchmark::kMillisecond);

// On as many threads: the workers and the caller.
void OpenCvCornersAndTracking(benchmark::State& state) {
    cv::setNumThreads(kWorkers + 1);
    std::vector<cv::Point2f> corners, moved;
    std::vector<uint8_t> status;
    std::vector<float> error;
    for (auto _ : state) {
        // At most 720 corners, at least 15 pixels apart, rated by the Harris measure; those below
        // 0.004 of the best rating are dropped.
        cv::goodFeaturesToTrack(pair().first, corners, 720, 0.004, 15, cv::noArray(), 3, true, 0.04);
        // Level 3 is the topmost, so the tracker goes through four sizes, from an eighth of the
        // picture up to the full one.
        cv::calcOpticalFlowPyrLK(pair().first, pair().second, corners, moved, status, error, {21, 21}, 3);
    }
    // Counts the corners found in the first view, whether or not they could be followed: status
    // isn't read.
    state.counters["corners"] = static_cast<double>(corners.size());
}
BENCHMARK(OpenCvCornersAndTracking)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
