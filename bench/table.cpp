// The table of ./bench.sh: photographs, portraits and video through the exported calls, beside what an app would take
// instead. Everything is taken in turns, so that a busy moment of the machine meets all of it.
#include <quorvex_velantra.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <string>
#include <utility>
#include <vector>

#include "process_memory.h"
#include "support/scene.h"

namespace {

// Without arguments it prints three parts in turn: photographs, video and the first calls of a
// fresh process. For the last part firstCalls starts this same program again with a file of
// pictures as its argument, which leads main to printFirstCalls, and reads the figures from the
// child's output. Measured gathers the times and the peak memory of repeated runs and prints them
// as a row, with the ratio to an alternative where one is given. A failed call under CHECKED ends
// the process with code 1.
constexpr int kRounds = 15, kFrames = 300, kWarmUp = 60;

void check(uint32_t status, const char* call) {
    if (status == QVX_OK) return;
    std::fprintf(stderr, "%s answered %u\n", call, status);
    std::exit(1);
}
// The call's own source text goes into the message, so a failure names itself.
#define CHECKED(call) check(call, #call)

// Of all threads, in milliseconds. On a busy machine it says more than the time that passed.
double processorTime() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // Seconds and microseconds to milliseconds: 2 s and 500000 us give 2500.
    const auto ms = [](const timeval& t) { return 1e3 * double(t.tv_sec) + 1e-3 * double(t.tv_usec); };
    return ms(usage.ru_utime) + ms(usage.ru_stime);
}

// Sorts a copy, because Measured::first needs the runs in the order they were made. The index
// rounds down: of 15 values, 50 percent picks the eighth and 99 percent the largest; of 300, 99
// percent picks the one at index 297. The list must not be empty and percent must stay below 100.
double share(std::vector<double> values, size_t percent) {
    std::sort(values.begin(), values.end());
    return values[values.size() * percent / 100];
}

class Measured {
public:
    template <class Work>
    void run(Work work) {
        // The peak has to be reset before the work, or it would still show an earlier, larger one.
        resetPeakMemory();
        // These readings come before the clock starts, so the time spent reading /proc isn't
        // counted as passed time.
        const double memory = processMemory("VmRSS"), processor = processorTime();
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
        processor_.push_back(processorTime() - processor);
        passed_.push_back(took.count());
        // Over several runs the largest growth stays, not the last one.
        peak_ = std::max(peak_, processMemory("VmHWM") - memory);
    }
    double first() const { return passed_.front(); }
    double median() const { return share(passed_, 50); }
    double peak() const { return peak_; }
    void print(const char* what, const Measured* instead = nullptr) const {
        std::printf("%-58s%9.1f%9.1f%11.1f", what, median(), share(passed_, 99), share(processor_, 50));
        // Ratio of the medians: below 1 the call is faster than what it is compared with.
        if (instead) std::printf("%9.2f", median() / instead->median());
        std::printf("\n");
    }

private:
    std::vector<double> passed_, processor_;
    double peak_ = 0;  // MB above what the process held before
};

// Somebody stands before the showpiece.
const FaceRect kFace = {1725, 825, 2275, 1575};
scene::Scene portraitScene() {
    scene::Scene scene = scene::showpiece(4000, 3000);
    const auto E = scene::Shape::Ellipse;
    // The last ellipse fills the box of kFace: 1725 + 550 is 2275 and 825 + 750 is 1575. Move one
    // and the other has to follow.
    scene.shapes.insert(scene.shapes.end(), {{E, 1300, 1600, 1400, 2100, 185, {150, 70, 40}, 20},
                                             {E, 1650, 650, 700, 950, 187, {30, 40, 60}, 20},
                                             {E, 1725, 825, 550, 750, 190, {130, 160, 210}, 10}});
    return scene;
}

// Makes a handle for two level cameras of 4000 x 3000 in the given effect mode. The caller owns it
// and has to give it to QVX_BKIM_Uninit.
StillContext* openCamera(uint32_t effectMode) {
    StillContext* camera = nullptr;
    CameraImageInfo sizes = {4000, 3000, 4000, 3000};
    std::vector<uint8_t> bytes = scene::levelCalibration(4000, 3000);
    CaliData calibration = {bytes.data(), uint32_t(bytes.size())};
    CHECKED(QVX_BKIM_Init(&camera, QVX_FULL));
    CHECKED(QVX_BKIM_SetCameraImageInfo(camera, &sizes));
    CHECKED(QVX_BKIM_SetCaliData(camera, &calibration));
    CHECKED(QVX_BKIM_SetRefocusEffectMode(camera, effectMode));
    return camera;
}

// INTER_AREA averages the pixels that fall together, so fine detail doesn't turn into false
// patterns for the matcher.
cv::Mat small(const cv::Mat& picture, cv::Size size) {
    cv::Mat out;
    cv::resize(picture, out, size, 0, 0, cv::INTER_AREA);
    return out;
}

void photographs() {
    const scene::Capture capture = scene::render(portraitScene());
    const scene::Image main = scene::fromBgr(capture.main, PIXFMT_NV21), aux = scene::fromBgr(capture.aux, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, 4000, 3000);
    cv::Mat left, right;
    // Shrinking and turning grey happen outside the measurement, so the matcher's row shows
    // matching alone.
    cv::cvtColor(small(capture.main, {1008, 756}), left, cv::COLOR_BGR2GRAY);
    cv::cvtColor(small(capture.aux, {1008, 756}), right, cv::COLOR_BGR2GRAY);
    const cv::Mat tiny = small(capture.main, {500, 375});

    // The effect mode belongs to a handle, so the depth map and the person's mask each get their
    // own.
    StillContext *camera = openCamera(QVX_EFFECT_REFOCUS), *portrait = openCamera(QVX_EFFECT_PORTRAIT);
    FaceRect face = kFace;
    int32_t upright = 1;
    const RenderParam focus = {2000, 1500, 64};
    DisparityParam plain, withFace;
    CHECKED(QVX_BKIM_GetDefaultParam(&plain));
    // withFace points to face and upright, which therefore have to live as long as the captures
    // that use it.
    withFace = plain;
    withFace.faces = &face;
    withFace.faceValues = &upright;
    withFace.faceCount = 1;
    const auto take = [&](StillContext* handle, DisparityParam& param) {
        CHECKED(QVX_BKIM_CalcDisparityData(handle, &main.desc, &aux.desc, &param));
    };
    const auto render = [&](StillContext* handle, const DepthImage& depth) {
        CHECKED(QVX_BKIM_GProcess(handle, &depth, &main.desc, &focus, &result.desc));
    };

    take(camera, withFace);  // the first capture also loads the networks
    take(portrait, withFace);
    Measured map, faceMap, matcher, refocus, blur, mask, light, cut;
    for (int i = 0; i < kRounds; ++i) {
        DepthImage depth = {};
        // The run with a face comes first, so that the plain one is the camera's latest when its
        // depth is fetched below for refocusing.
        faceMap.run([&] { take(camera, withFace); });
        map.run([&] { take(camera, plain); });
        matcher.run([&] {
            cv::Mat disparity;
            cv::StereoSGBM::create(0, 128, 5, 200, 800, 1, 0, 10, 100, 2, cv::StereoSGBM::MODE_SGBM)
                ->compute(left, right, disparity);
        });
        // Fetched between the measured runs, so neither row contains it.
        CHECKED(QVX_BKIM_GetGDepthData(camera, &depth));
        refocus.run([&] { render(camera, depth); });
        blur.run([&] {
            cv::Mat blurred;
            cv::GaussianBlur(capture.main, blurred, {}, 12);
        });
        mask.run([&] { take(portrait, withFace); });
        // The same variable now describes the portrait handle's mask, so the camera's rendering
        // has to be over by here.
        CHECKED(QVX_BKIM_GetGDepthData(portrait, &depth));
        light.run([&] { render(portrait, depth); });
        cut.run([&] {
            cv::Mat person, back, front;
            // The rectangle encloses the person at an eighth of the size: the body's 1300 to 2700
            // across becomes about 162 to 337, within 150 to 350. grabCut takes all outside it for
            // background.
            cv::grabCut(tiny, person, {150, 70, 200, 304}, back, front, 1, cv::GC_INIT_WITH_RECT);
        });
    }
    QVX_BKIM_Uninit(&camera);
    QVX_BKIM_Uninit(&portrait);

    std::printf("Photograph, 4000 x 3000\n");
    map.print("  QVX_BKIM_CalcDisparityData", &matcher);
    faceMap.print("  QVX_BKIM_CalcDisparityData with a face", &matcher);
    matcher.print("    instead: cv::StereoSGBM alone, 1008 x 756");
    refocus.print("  QVX_BKIM_GProcess", &blur);
    blur.print("    instead: cv::GaussianBlur, sigma 12");
    std::printf("Portrait, 4000 x 3000\n");
    // Both portrait steps are set against the same whole grabCut run.
    mask.print("  QVX_BKIM_CalcDisparityData, the person's mask", &cut);
    light.print("  QVX_BKIM_GProcess, the light", &cut);
    cut.print("    instead: cv::grabCut alone, one round at 500 x 375");
}

// The camera pans over a larger scene, there and back. Depth jobs run beside the frames.
void video() {
    constexpr int kWidth = 1920, kHeight = 1080, kViews = 16, kPan = 8;
    // Leaves room for the pan: the scene is 2048 x 1096, and the last view starts at (120, 15) and
    // ends at (2040, 1095).
    const scene::Capture capture = scene::render(scene::showpiece(kWidth + kViews * kPan, kHeight + kViews));
    std::vector<scene::Image> main, aux;
    for (int i = 0; i < kViews; ++i) {
        const cv::Rect view(i * kPan, i, kWidth, kHeight);
        main.push_back(scene::fromBgr(capture.main(view), PIXFMT_NV21));
        aux.push_back(scene::fromBgr(capture.aux(view), PIXFMT_NV21));
    }
    const cv::Mat bgr = capture.main(cv::Rect(0, 0, kWidth, kHeight)).clone();
    scene::Image result(PIXFMT_NV21, kWidth, kHeight);

    VideoContext* handle = nullptr;
    const CameraImageInfo sizes = {kWidth, kHeight, kWidth, kHeight};
    std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kHeight);
    const CaliData calibration = {bytes.data(), uint32_t(bytes.size())};
    CHECKED(QVX_BKVD_Init(&handle, 0));
    CHECKED(QVX_BKVD_SetCameraImageInfo(handle, &sizes));
    CHECKED(QVX_BKVD_SetCaliData(handle, &calibration));
    VideoParam param;
    CHECKED(QVX_BKVD_GetDefaultParam(&param));
    param.focusX = kWidth / 2;
    param.focusY = kHeight / 2;

    Measured frame, blur;
    // Negative numbers are the 60 warm-up frames, which run the same work unmeasured; 300 measured
    // ones follow.
    for (int i = -kWarmUp; i < kFrames; ++i) {
        // Walks the views down and up again with a period of 30: step 0 gives view 15, step 15
        // view 0, step 29 view 14 and step 30 view 15. Neighbouring frames are thus one view
        // apart, without a jump at the turn.
        const size_t at = size_t(std::abs((i + kWarmUp) % (2 * kViews - 2) - (kViews - 1)));
        const auto process = [&] {
            const uint32_t status = QVX_BKVD_Process(handle, &main[at].desc, &aux[at].desc, &result.desc, &param);
            // Only QVX_NOT_READY ends the program here; with another status the run goes on.
            if (status == QVX_NOT_READY) check(status, "QVX_BKVD_Process");
        };
        cv::Mat blurred;
        const auto blurFrame = [&] { cv::GaussianBlur(bgr, blurred, {}, 12); };
        if (i < 0) {
            process();
            blurFrame();
        } else {
            frame.run(process);
            blur.run(blurFrame);
        }
    }
    QVX_BKVD_Uninit(&handle);

    std::printf("Video frame, 1920 x 1080\n");
    frame.print("  QVX_BKVD_Process", &blur);
    blur.print("    instead: cv::GaussianBlur, sigma 12");
}

// What an app feels that takes one photograph and leaves. Runs in a process of its own; prints each call's name, how
// long it took for the first time, how long it takes later, and the memory that it took. The library keeps that from
// call to call, so only the first calls of a process show it.
void printFirstCalls(const char* pictures) {
    scene::Image main(PIXFMT_NV21, 4000, 3000), aux(PIXFMT_NV21, 4000, 3000), result(PIXFMT_NV21, 4000, 3000);
    std::ifstream file(pictures, std::ios::binary);
    // Has to read what firstCalls writes, in the same order: for each picture 12000000 bytes of
    // luma, then 6000000 of chroma, in rows of 4000 bytes without padding.
    for (const scene::Image* image : {&main, &aux}) {
        file.read(reinterpret_cast<char*>(image->desc.plane[0]), 4000 * 3000);
        file.read(reinterpret_cast<char*>(image->desc.plane[1]), 4000 * 1500);
    }
    CameraImageInfo sizes = {4000, 3000, 4000, 3000};
    std::vector<uint8_t> bytes = scene::levelCalibration(4000, 3000);
    CaliData calibration = {bytes.data(), uint32_t(bytes.size())};
    const RenderParam focus = {2000, 1500, 64};

    Measured init, info, data, mode, map, read, refocus, uninit;
    // Five handles with five captures each give 5 values for set-up calls and 25 for the others.
    // The first value is the cold one; the median of so many is hardly moved by it.
    for (int handle = 0; handle < 5; ++handle) {
        StillContext* camera = nullptr;
        DisparityParam param;
        DepthImage depth = {};
        init.run([&] { CHECKED(QVX_BKIM_Init(&camera, QVX_FULL)); });
        info.run([&] { CHECKED(QVX_BKIM_SetCameraImageInfo(camera, &sizes)); });
        data.run([&] { CHECKED(QVX_BKIM_SetCaliData(camera, &calibration)); });
        mode.run([&] { CHECKED(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS)); });
        CHECKED(QVX_BKIM_GetDefaultParam(&param));
        for (int i = 0; i < 5; ++i) {
            map.run([&] { CHECKED(QVX_BKIM_CalcDisparityData(camera, &main.desc, &aux.desc, &param)); });
            read.run([&] { CHECKED(QVX_BKIM_GetGDepthData(camera, &depth)); });
            refocus.run([&] { CHECKED(QVX_BKIM_GProcess(camera, &depth, &main.desc, &focus, &result.desc)); });
        }
        uninit.run([&] { CHECKED(QVX_BKIM_Uninit(&camera)); });
    }
    // clang-format off
    const std::pair<const char*, const Measured*> calls[] = {
        {"Init", &init},  {"SetCameraImageInfo", &info}, {"SetCaliData", &data}, {"SetRefocusEffectMode", &mode},
        {"CalcDisparityData", &map}, {"GetGDepthData", &read}, {"GProcess", &refocus}, {"Uninit", &uninit}};
    // clang-format on
    for (const auto& [name, times] : calls)
        std::printf("%s %f %f %f\n", name, times->first(), times->median(), times->peak());
}

// Each figure comes from 15 fresh processes. The pictures go through a file, so that a child
// needn't render the scene and its memory holds none of that work.
void firstCalls(const std::string& program) {
    struct Call {
        std::string name;
        std::vector<double> first, later, memory;
    };
    const std::string pictures = program + ".pictures";
    const scene::Capture capture = scene::render(scene::showpiece(4000, 3000));
    std::ofstream file(pictures, std::ios::binary);
    for (const cv::Mat& view : {capture.main, capture.aux}) {
        const scene::Image image = scene::fromBgr(view, PIXFMT_NV21);
        file.write(reinterpret_cast<const char*>(image.desc.plane[0]), 4000 * 3000);
        file.write(reinterpret_cast<const char*>(image.desc.plane[1]), 4000 * 1500);
    }
    // Closed before the first child starts, so that no part of the pictures still waits in the
    // buffer.
    file.close();

    std::vector<Call> calls;
    for (int i = 0; i < kRounds; ++i) {
        std::FILE* process = popen((program + " " + pictures).c_str(), "r");
        char name[64];
        double first, later, memory;
        // Matches the lines that printFirstCalls prints. The limit of 63 leaves room for the
        // closing zero in name, and the loop ends at the first line that doesn't fit or at the end
        // of the output.
        for (size_t call = 0; process && std::fscanf(process, "%63s %lf %lf %lf", name, &first, &later, &memory) == 4;
             ++call) {
            // The first round creates the entries and later rounds find them by position, so a
            // child has to print its calls in the same order each time.
            if (i == 0) calls.push_back({name, {}, {}, {}});
            calls[call].first.push_back(first);
            calls[call].later.push_back(later);
            calls[call].memory.push_back(memory);
        }
        // A child whose call failed ends with a code other than 0, and that ends the whole table
        // too.
        if (!process || pclose(process) != 0) std::exit(1);
    }
    std::remove(pictures.c_str());
    std::printf("First calls of a process, 4000 x 3000%30s%9s%11s%9s\n", "first", "later", "of later", "MB");
    for (const Call& call : calls) {
        // Medians over the processes: 30 ms at first and 10 ms later print as 3.00.
        const double first = share(call.first, 50), later = share(call.later, 50);
        std::printf("  QVX_BKIM_%-47s%9.1f%9.1f%11.2f%9.0f\n", call.name.c_str(), first, later, first / later,
                    share(call.memory, 50));
    }
}

}  // namespace

int main(int argc, char** argv) {
    // Any argument makes this process the child that firstCalls started.
    if (argc > 1) return printFirstCalls(argv[1]), 0;
    std::printf("%-58s%9s%9s%11s%9s\n", "", "median", "99 %", "processor", "of what");
    std::printf("%-58s%9s%9s%11s%9s\n", "", "ms", "ms", "ms", "instead");
    photographs();
    video();
    // argv[0] is passed on as the command that starts this program again.
    firstCalls(argv[0]);
}
