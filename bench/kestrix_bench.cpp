// Depth for a 1920 x 1080 video: one whole job, from the frame pair to the finished map, beside OpenCV's fastest
// semi-global matcher alone on a pair that is 480 x 270 already. Both on one thread.
#include <benchmark/benchmark.h>

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "kestrix/depth_context.h"
#include "kestrix/estimator.h"
#include "kestrix/frame_process.h"
#include "support/scene.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

struct Pair {
    scene::Image main, aux;
    Pair() {
        const scene::Capture capture = scene::render(scene::showpiece(kWidth, kHeight));
        main = scene::fromBgr(capture.main, PIXFMT_NV21);
        aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
    }
    static cv::Mat quarterLuma(const scene::Image& image) {
        cv::Mat small;
        cv::resize(cv::Mat(kHeight, kWidth, CV_8U, image.desc.plane[0], image.desc.pitch[0]), small, {}, 0.25, 0.25,
                   cv::INTER_AREA);
        return small;
    }
};

Pair& pair() {
    static Pair p;
    return p;
}

struct Estimator {
    KxDepthContext* ctx = kxDepthCreate(nullptr, kWidth, kHeight, kWidth, kHeight, 0, nullptr);
    Estimator() {
        const float noOffsets[3] = {};
        kxDepthSetCaliData(ctx, 38, kWidth, kHeight, kWidth, kHeight, noOffsets, 1, 1);
        kxDepthSetImageDegree(ctx, 0);
    }
    ~Estimator() { kxDepthDestroy(&ctx); }
    bool frame() { return kxDepthProcess(ctx, &pair().main.desc, &pair().aux.desc, 0, 0) == 0; }
};

// Frame thread and worker take turns here, so the wall clock shows what one thread would need.
void job(benchmark::State& state) {
    Estimator estimator;
    if (!estimator.frame()) state.SkipWithError("no depth");
    // The widest search that there is.
    estimator.ctx->disparityMax = estimator.ctx->disparityMin + kKxMostDisparities - 1;
    for (auto _ : state) {
        estimator.frame();
        kxDepthWaitForJob(estimator.ctx);
    }
}
BENCHMARK(job)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

// What a frame costs its own thread while a job runs elsewhere.
void frameWithoutLaunch(benchmark::State& state) {
    Estimator estimator;
    if (!estimator.frame() || !estimator.frame()) state.SkipWithError("no depth");
    kxDepthWaitForJob(estimator.ctx);
    for (auto _ : state) {
        estimator.ctx->jobFinished = 0;
        estimator.frame();
    }
    estimator.ctx->jobFinished = 1;
}
BENCHMARK(frameWithoutLaunch)->Unit(benchmark::kMillisecond);

void openCvSgbm3Way(benchmark::State& state) {
    cv::setNumThreads(1);
    const cv::Mat main = Pair::quarterLuma(pair().main), aux = Pair::quarterLuma(pair().aux);
    const auto matcher = cv::StereoSGBM::create(0, 64, 3, 72, 288, 1, 0, 10, 100, 2, cv::StereoSGBM::MODE_SGBM_3WAY);
    cv::Mat disparity;
    for (auto _ : state) matcher->compute(main, aux, disparity);
}
BENCHMARK(openCvSgbm3Way)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
