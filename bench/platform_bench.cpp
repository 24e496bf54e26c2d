// The image primitives at the sizes of a 12-megapixel photograph, each beside libyuv and OpenCV doing the same
// job on the same number of threads. "copy" is a plain memory copy, the floor for everything that only moves
// pixels. Colour conversion has a benchmark of its own.
#include <benchmark/benchmark.h>

#include <cstring>
#include <functional>
#include <memory>
#include <opencv2/imgproc.hpp>

#include "platform/box_mean.h"
#include "platform/median.h"
#include "platform/min_max.h"
#include "platform/resize.h"
#include "platform/rotate.h"
#include "platform/scale.h"
#ifdef HAVE_LIBYUV
#include <libyuv.h>
#endif

namespace {

ParallelEngine* pool = nullptr;  // what the running benchmark works with; null on one thread

// Each job runs on one thread and on five: the renderer's pool has four workers, and the calling thread takes part.
void add(const std::string& name, std::function<void()> job) {
    // The caller counts as a thread: for 5 the pool gets 4 workers, and for 1 there is no pool at
    // all. OpenCV is told the full number.
    for (int threads : {1, 5}) {
        auto run = [=](benchmark::State& state) {
            const TaskPool workers(threads > 1 ? parallelEngineCreate(nullptr, uint32_t(threads - 1)) : nullptr);
            // Jobs look the pool up here when they run, since they are created long before it
            // exists. It is cleared again before workers goes out of scope.
            pool = workers.get();
            cv::setNumThreads(threads);
            job();  // touches every page
            for (auto _ : state) job();
            pool = nullptr;
        };
        benchmark::RegisterBenchmark((name + "/threads:" + std::to_string(threads)).c_str(), run)
            ->UseRealTime()
            ->Unit(benchmark::kMillisecond);
    }
}

cv::Mat noise(cv::Size size, int type) {
    cv::Mat m(size, type);
    // The upper bound is exclusive, so the bytes cover 0 to 255.
    cv::randu(m, 0, 256);
    return m;
}

// Smooth, like a depth map: a median may depend on the picture.
cv::Mat map(cv::Size size) {
    cv::Mat m = noise(size, CV_8U);
    cv::blur(m, m, {31, 31});
    // Averaging 31 x 31 random values leaves them close to the middle, so they are stretched back
    // over the full range.
    cv::normalize(m, m, 0, 255, cv::NORM_MINMAX);
    return m;
}

// libyuv works on one thread: give it the same bands.
template <class Body>
void bands(int rows, int align, Body body) {
    // The band's index is dropped; the body gets its first row and the row after its last.
    runBands(pool, freeBands(pool, rows), rows, align, [&](int, int first, int end) { body(first, end); });
}

// 12, 3 and 0.76 megapixels, as the benchmark names say.
const cv::Size kPhoto(4000, 3000), kHalf(2000, 1500), kMap(1008, 756);

void addMoves() {
    const cv::Mat photo = noise(kPhoto, CV_8U), half = noise(kHalf, CV_8U);
    // Mat takes rows before columns, so turned is 4000 rows of 3000 pixels: the photo on its side.
    cv::Mat out(kPhoto, CV_8U), small(kHalf, CV_8U), turned(kPhoto.width, kPhoto.height, CV_8U);

    // The job copies the Mat headers, which share and keep alive the pixels after this function
    // returns. It is mutable because the copied output has to be writable. The rows have no gaps,
    // so a band goes in one memcpy.
    add("copy 12MP", [=]() mutable {
        bands(kPhoto.height, 1,
              [&](int y, int end) { std::memcpy(out.ptr(y), photo.ptr(y), size_t(end - y) * photo.step); });
    });
    add("halve 12MP/ours", [=]() mutable { imgHalve(pool, photo, small); });
    add("halve 12MP/opencv", [=]() mutable { cv::resize(photo, small, kHalf, 0, 0, cv::INTER_AREA); });
    add("double to 12MP/ours", [=]() mutable { imgDouble(pool, half, out); });
    add("double to 12MP/opencv", [=]() mutable { cv::resize(half, out, kPhoto, 0, 0, cv::INTER_LINEAR); });
    add("quarter turn 12MP/ours", [=]() mutable {
        imgRotatePlaneBands(pool, 8, 90, photo.data, int(photo.step), photo.cols, photo.rows, turned.data,
                            int(turned.step), turned.cols, turned.rows);
    });
    add("quarter turn 12MP/opencv", [=]() mutable { cv::rotate(photo, turned, cv::ROTATE_90_CLOCKWISE); });
#ifdef HAVE_LIBYUV
    add("halve 12MP/libyuv", [=]() mutable {
        // Bands are cut in rows of the small picture and doubled for the source, so no pair of
        // source rows is split: rows 10 to 20 read rows 20 to 40.
        bands(kHalf.height, 1, [&](int y, int end) {
            libyuv::ScalePlane(photo.ptr(2 * y), int(photo.step), photo.cols, 2 * (end - y), small.ptr(y),
                               int(small.step), small.cols, end - y, libyuv::kFilterBox);
        });
    });
    add("double to 12MP/libyuv", [=]() mutable {
        bands(kHalf.height, 1, [&](int y, int end) {
            libyuv::ScalePlane(half.ptr(y), int(half.step), half.cols, end - y, out.ptr(2 * y), int(out.step), out.cols,
                               2 * (end - y), libyuv::kFilterBilinear);
        });
    });
    add("quarter turn 12MP/libyuv", [=]() mutable {
        // A clockwise turn puts the top row in the rightmost column, so bands fill the target from
        // the right: source rows 0 to 16 go to the columns from 3000 - 16 = 2984 on.
        bands(kPhoto.height, 16, [&](int y, int end) {
            libyuv::RotatePlane90(photo.ptr(y), int(photo.step), turned.data + kPhoto.height - end, int(turned.step),
                                  photo.cols, end - y);
        });
    });
#endif
}

void addFilters() {
    const cv::Mat half = map(kHalf), disparity = map(kMap);
    cv::Mat out(kHalf, CV_8U), outMap(kMap, CV_8U);
    // Windows of 3, 17 and 71 pixels, to show how the time depends on the radius.
    for (int radius : {1, 8, 35}) {
        const std::string name = "box mean 3MP r" + std::to_string(radius);
        add(name + "/ours", [=]() mutable {
            imgBoxBlurBands(pool, half.data, half.cols, half.rows, int(half.step), out.data, int(out.step), radius);
        });
        add(name + "/opencv", [=]() mutable {
            // The window's side is twice the radius plus the centre pixel; a radius of 8 gives 17.
            cv::blur(half, out, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, cv::BORDER_REPLICATE);
        });
    }
    for (int k : {3, 5, 7}) {
        const std::string name = "median 0.76MP k" + std::to_string(k);
        add(name + "/ours", [=]() mutable {
            imgMedianFilter(pool, 8, disparity.data, int(disparity.step), outMap.data, int(outMap.step), disparity.cols,
                            disparity.rows, k);
        });
        add(name + "/opencv", [=]() mutable { cv::medianBlur(disparity, outMap, k); });
    }
    add("min 7x7 3MP/ours", [=]() mutable { minFilter(pool, half, out, Window::Square7); });
    // Eroding with a full square of ones is the minimum over that square, and dilating is the
    // maximum.
    add("min 7x7 3MP/opencv", [=]() mutable { cv::erode(half, out, cv::Mat::ones(7, 7, CV_8U)); });
    add("max 3x3 3MP/ours", [=]() mutable { maxFilter(pool, half, out, Window::Square3); });
    add("max 3x3 3MP/opencv", [=]() mutable { cv::dilate(half, out, cv::Mat::ones(3, 3, CV_8U)); });
    // Shared, because the job is copied and outlives this function; the copies use one set of
    // tables. They are built here, so only their use is timed.
    auto tables = std::make_shared<ResizeTables>();
    imgBuildResizeTables(kMap.width, kMap.height, 1, kHalf.width, kHalf.height, tables.get());
    add("resize 0.76MP to 3MP/ours",
        [=]() mutable { imgResizeBilinearBands(pool, 8, &disparity, &out, tables.get()); });
    add("resize 0.76MP to 3MP/opencv", [=]() mutable { cv::resize(disparity, out, kHalf, 0, 0, cv::INTER_LINEAR); });
#ifdef HAVE_LIBYUV
    add("resize 0.76MP to 3MP/libyuv", [=]() mutable {  // on one thread: its bands would not meet
        libyuv::ScalePlane(disparity.data, int(disparity.step), disparity.cols, disparity.rows, out.data, int(out.step),
                           out.cols, out.rows, libyuv::kFilterBilinear);
    });
#endif
}

// Registers everything before main starts. It has to stay below the sizes, because globals in a
// file are initialised from top to bottom.
const bool added = [] {
    addMoves();
    addFilters();
    return true;
}();

}  // namespace
