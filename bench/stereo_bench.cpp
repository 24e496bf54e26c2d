// The whole disparity search of a photograph at working size, beside OpenCV's semi-global matcher on the same pair.
#include <benchmark/benchmark.h>

#include <opencv2/calib3d.hpp>

#include "stereo/stereo_stage.h"
#include "support/scene.h"

namespace {

// Runs stereoStageA and cv::StereoSGBM on one rendered pair of 1008 x 756 pixels. pair() makes the
// two pictures once, and Pair::plane hands their planes to either matcher as matrices. The stage
// also takes the main picture's chroma, while the OpenCV matcher sees luma alone.
constexpr int kWidth = 1008, kHeight = 756, kDisparities = 128;

struct Pair {
    scene::Image main, second;
    Pair() {
        const scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
        main = scene::fromBgr(capture.main, PIXFMT_NV21);
        second = scene::fromBgr(capture.aux, PIXFMT_NV21);
    }
    // Wraps a plane without copying, so the matrix is valid only while the image lives. Plane 0 is
    // luma at full size; plane 1 is interleaved chroma at half, 504 x 378.
    static cv::Mat plane(const scene::Image& image, int i) {
        const int shrink = i + 1;
        return cv::Mat(kHeight / shrink, kWidth / shrink, i ? CV_8UC2 : CV_8UC1, image.desc.plane[i],
                       image.desc.pitch[i]);
    }
};

const Pair& pair() {
    static const Pair p;
    return p;
}

void stage(benchmark::State& state) {
    const TaskPool pool(parallelEngineCreate(nullptr, static_cast<uint32_t>(state.range(0))));
    StereoLevelParams params;
    stereoInitLevelParams(&params, 3);
    StereoStageArgs args;
    args.pool = pool.get();
    args.p = &params;
    args.main = Pair::plane(pair().main, 0);
    args.mainChroma = Pair::plane(pair().main, 1);
    args.second = Pair::plane(pair().second, 0);
    args.roi = cv::Rect(0, 0, kWidth, kHeight);
    args.minDisparity = 0;
    // The range handed in is 24 below the number of disparities expected back: 128 gives a maximum
    // of 104, and the check in the loop wants 128 in numDisparitiesOut.
    args.maxDisparity = static_cast<int32_t>(state.range(1)) - 24;
    // The output maps are allocated once, before the timed loop.
    args.dispMap.create(kHeight, kWidth, CV_8UC1);
    args.rawDispMap.create(kHeight, kWidth, CV_8UC1);
    args.textureMap.create(kHeight, kWidth, CV_8UC1);
    args.confMap.create(kHeight, kWidth, CV_32SC1);
    // A wrong number of disparities counts as failure too, since the time would then belong to
    // another search range.
    for (auto _ : state)
        if (stereoStageA(args) != QVX_OK || args.numDisparitiesOut != state.range(1)) state.SkipWithError("failed");
}
BENCHMARK(stage)
    ->ArgNames({"workers", "disparities"})
    ->Args({4, kDisparities})
    ->Args({1, kDisparities})
    ->Args({4, 64})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void openCvSgbm(benchmark::State& state) {
    // The search covers 128 disparities from 0. Blocks are 3 x 3, so the two smoothness penalties
    // are scaled by 9 pixels, to 72 and 288.
    const cv::Ptr<cv::StereoSGBM> matcher =
        cv::StereoSGBM::create(0, kDisparities, 3, 8 * 9, 32 * 9, 1, 63, 10, 100, 2, cv::StereoSGBM::MODE_SGBM);
    const cv::Mat main = Pair::plane(pair().main, 0), second = Pair::plane(pair().second, 0);
    cv::Mat disparity;
    for (auto _ : state) matcher->compute(main, second, disparity);
}
BENCHMARK(openCvSgbm)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
