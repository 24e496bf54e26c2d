// A 12-megapixel photograph between NV21 and 24-bit pixels, beside libyuv and OpenCV on the same number of threads.
// The other two have no NV21 to write: they write I420, which has the same samples.
#include <benchmark/benchmark.h>

#include <functional>
#include <opencv2/imgproc.hpp>

#include "platform/color_bands.h"
#ifdef HAVE_LIBYUV
#include <libyuv.h>
#endif

namespace {

// Each converter, direction and thread count becomes a separate benchmark, registered while the
// static variables are initialised. The addOurs, addLibyuv and addOpenCv helpers wrap a converter
// into a job, and add gives that job its thread pool and its timed loop. The jobs share one Photo,
// so they read and write the same buffers and one benchmark's output can be a later one's input.
const cv::Size kPhoto(4000, 3000);

struct Photo {
    cv::Mat luma{kPhoto, CV_8U}, vu{kPhoto / 2, CV_8UC2}, u{kPhoto / 2, CV_8U}, v{kPhoto / 2, CV_8U};
    cv::Mat pixels{kPhoto, CV_8UC3}, i420{kPhoto.height * 3 / 2, kPhoto.width, CV_8U};
    ImageDesc nv21 = {}, bgr = {}, rgb = {};

    Photo() {
        // randu leaves out its upper bound, so the samples run from 0 to 255. Filling also touches
        // the memory before a conversion does.
        for (cv::Mat* m : {&luma, &vu, &u, &v, &pixels, &i420}) cv::randu(*m, 0, 256);
        imgDescNV21FromPlanes(&nv21, luma.data, int(luma.step), vu.data, int(vu.step), luma.rows, luma.cols);
        imgDescBGR24FromMat(&bgr, &pixels);
        // Same pixels, other label: bgr and rgb both point into the one pixels matrix, and only
        // the format tells a converter which channel comes first.
        rgb = bgr;
        rgb.format = PIXFMT_RGB24;
    }
};

Photo& photo() {
    // Built when a benchmark first asks for it, so registration at start-up allocates no pictures.
    static Photo photo;
    return photo;
}

void add(const std::string& name, int threads, std::function<void(Photo&, ParallelEngine*)> job) {
    auto run = [=](benchmark::State& state) {
        // The calling thread counts as one, so 5 threads ask for 4 workers. With 1 thread the pool
        // stays null.
        const TaskPool pool(threads > 1 ? parallelEngineCreate(nullptr, uint32_t(threads - 1)) : nullptr);
        // OpenCV keeps this number for the whole process, so each run sets it again; else the
        // count of the run before would stay.
        cv::setNumThreads(threads);
        for (auto _ : state) job(photo(), pool.get());
    };
    // Wall time counts here, because the default CPU time covers only the calling thread and would
    // miss the workers.
    benchmark::RegisterBenchmark((name + "/threads:" + std::to_string(threads)).c_str(), run)
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
}

using Ours = uint32_t (*)(ParallelEngine*, int32_t, const ImageDesc*, ImageDesc*);

// Member pointers name the descriptors without touching the Photo, which needn't exist yet at
// registration.
void addOurs(const std::string& name, int threads, Ours convert, ImageDesc Photo::*from, ImageDesc Photo::*to) {
    add(name + "/ours", threads, [=](Photo& p, ParallelEngine* pool) { convert(pool, 8, &(p.*from), &(p.*to)); });
}

#ifdef HAVE_LIBYUV
// libyuv works on one thread: it gets the same bands.
template <class Body>
void bands(ParallelEngine* pool, Body body) {
    // A band has to begin at an even row: two luma rows share one chroma row, so a band from row
    // 750 takes chroma from row 375.
    runBands(pool, freeBands(pool, kPhoto.height), kPhoto.height, 2,
             [&](int, int first, int end) { body(first, end - first); });
}

using FromNV21 = decltype(&libyuv::NV21ToRGB24);
using ToI420 = decltype(&libyuv::RGB24ToI420);

void addLibyuv(const std::string& name, int threads, FromNV21 convert) {
    add(name + "/libyuv", threads, [=](Photo& p, ParallelEngine* pool) {
        bands(pool, [&](int y, int rows) {
            convert(p.luma.ptr(y), int(p.luma.step), p.vu.ptr(y / 2), int(p.vu.step), p.pixels.ptr(y),
                    int(p.pixels.step), kPhoto.width, rows);
        });
    });
}

// The type of the function pointer picks between the two overloads, so addLibyuv serves both
// directions.
void addLibyuv(const std::string& name, int threads, ToI420 convert) {
    add(name + "/libyuv", threads, [=](Photo& p, ParallelEngine* pool) {
        bands(pool, [&](int y, int rows) {
            convert(p.pixels.ptr(y), int(p.pixels.step), p.luma.ptr(y), int(p.luma.step), p.u.ptr(y / 2), int(p.u.step),
                    p.v.ptr(y / 2), int(p.v.step), kPhoto.width, rows);
        });
    });
}
#endif

void addOpenCv(const std::string& name, int threads, int code) {
    add(name + "/opencv", threads, [=](Photo& p, ParallelEngine*) {
        // NV21 lies in two matrices here and needs the two-plane call. The other codes write one
        // I420 matrix of 4500 rows, 3000 of luma and 1500 of chroma.
        if (code == cv::COLOR_YUV2BGR_NV21 || code == cv::COLOR_YUV2RGB_NV21)
            cv::cvtColorTwoPlane(p.luma, p.vu, p.pixels, code);
        else
            cv::cvtColor(p.pixels, p.i420, code);
    });
}

// The variable exists to run this lambda during static initialisation; its value isn't used.
const bool added = [] {
    for (int threads : {1, 5}) {
        addOurs("NV21 to BGR24", threads, imgCvtNV21ToBGR24Bands, &Photo::nv21, &Photo::bgr);
        addOurs("NV21 to RGB24", threads, imgCvtNV21ToRGB24Bands, &Photo::nv21, &Photo::rgb);
        addOurs("BGR24 to NV21", threads, imgCvtBGR24ToNV21Bands, &Photo::bgr, &Photo::nv21);
        addOurs("RGB24 to NV21", threads, imgCvtRGB24ToNV21Bands, &Photo::rgb, &Photo::nv21);
#ifdef HAVE_LIBYUV
        // libyuv names its formats by word order: its RGB24 has blue first in memory, and its RAW
        // has red first.
        addLibyuv("NV21 to BGR24", threads, libyuv::NV21ToRGB24);
        addLibyuv("NV21 to RGB24", threads, libyuv::NV21ToRAW);
        addLibyuv("BGR24 to I420", threads, libyuv::RGB24ToI420);
        addLibyuv("RGB24 to I420", threads, libyuv::RAWToI420);
#endif
        addOpenCv("NV21 to BGR24", threads, cv::COLOR_YUV2BGR_NV21);
        addOpenCv("NV21 to RGB24", threads, cv::COLOR_YUV2RGB_NV21);
        addOpenCv("BGR24 to I420", threads, cv::COLOR_BGR2YUV_I420);
        addOpenCv("RGB24 to I420", threads, cv::COLOR_RGB2YUV_I420);
    }
    return true;
}();

}  // namespace
