// Refocuses a video taken with two cameras, at the pace at which a phone would deliver its frames. Run it with --help,
// or without arguments to see it work on a scene that it makes itself.
#include <quorvex_velantra.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <opencv2/core/utils/logger.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/videoio.hpp>
#include <stdexcept>
#include <string>
#include <thread>

#include "support/moving_scene.h"
#include "support/scene.h"

namespace {

using Clock = std::chrono::steady_clock;

struct Options {
    // An empty main makes main() use the made scene, and an empty calibration makes refocus() use
    // scene::levelCalibration().
    std::string main, aux, calibration, output = "refocused.mp4";
    bool hasFocus = false;       // else the middle of the picture
    int focusX = 0, focusY = 0;  // pixels
    int blur = 100;
    int turn = 0;  // see QVX_BKVD_SetImageDegree
};

// What to film: fills both views and the focus point, false at the end.
struct Film {
    // A frames of 0 means that the container gave no usable count. It serves the progress line and
    // the closing remark, while next alone decides where the film ends.
    int width = 0, height = 0, frames = 0;
    double rate = 30;
    // Call it with i rising by one from 0: the made scene computes frame i, but opened videos
    // ignore i and just read on. It writes no more than the focus into param, so the other
    // settings last from frame to frame.
    std::function<bool(int i, cv::Mat& main, cv::Mat& aux, VideoParam& param)> next;
};

// The command line has to be another one.
struct Misuse : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The advice becomes the start of the message that main() prints with a full stop after it, so
// write it without one.
void check(uint32_t status, const char* advice) {
    if (status != QVX_OK) throw std::runtime_error(std::string(advice) + " (status " + std::to_string(status) + ")");
}

// Only QVX_OK and statuses from 0x10000 up get here, as refocus() throws on the others first.
const char* hint(uint32_t status) {
    switch (status) {
        case QVX_OK: return "";
        case QVX_VIDEO_NO_MATCH:
            return "the two views don't match: cut the wider one to what the other shows, or see --turn";
        case QVX_VIDEO_NO_DEPTH: return "everything seems equally far away: if the videos are upright, see --turn";
        case QVX_VIDEO_TOO_FAR: return "come closer to the subject";
        default: return "frames stay as they are";
    }
}

Film madeFilm() {
    constexpr int kWidth = 1280, kHeight = 720;
    std::puts("Making a moving scene");
    auto scene = std::make_shared<scene::MovingScene>(kWidth, kHeight);
    // The lambda shares ownership of the scene, so the scene lives as long as any copy of the
    // Film's function. The focus follows the subject in each frame, and --focus isn't consulted.
    return {kWidth, kHeight, scene::MovingScene::kLoop, 30, [scene](int i, cv::Mat& main, cv::Mat& aux, VideoParam& p) {
                if (i == scene::MovingScene::kLoop) return false;
                scene->frame(i, main, aux);
                p.focusX = scene->subject(i).x;
                p.focusY = scene->subject(i).y;
                return true;
            }};
}

Film openFilm(const Options& o) {
    auto open = [&o](const std::string& path) {
        auto video = std::make_shared<cv::VideoCapture>(path);
        if (!video->isOpened()) throw std::runtime_error(path + " can't be read: give a video file");
        video->set(cv::CAP_PROP_ORIENTATION_AUTO, 1);  // newer OpenCVs leave upright videos lying unless asked
        std::error_code none;
        // This compares the files themselves, so another spelling of the same path is caught too.
        // An output that doesn't exist yet sets the error code and counts as different.
        if (std::filesystem::equivalent(path, o.output, none))
            throw Misuse("--output would overwrite " + path + ": give another name");
        return video;
    };
    // Clearing the lowest bit rounds down to even numbers, 1921 to 1920, because NV21 keeps one
    // chroma pair for 2 x 2 pixels.
    auto size = [](cv::VideoCapture& video) {
        return cv::Size(int(video.get(cv::CAP_PROP_FRAME_WIDTH)) & ~1, int(video.get(cv::CAP_PROP_FRAME_HEIGHT)) & ~1);
    };
    const auto main = open(o.main), aux = open(o.aux);
    const cv::Size all = size(*main), second = size(*aux);
    if (std::min({all.width, all.height, second.width, second.height}) < 64)
        throw std::runtime_error("The videos are too small: give some of at least 64 x 64 pixels");
    // The shapes may differ by 5 %: 1280 x 720 beside 640 x 352 gives 1.778 / 1.818, about 2 %
    // off, and passes; beside 640 x 480 it is 33 % off and is refused. With calibration data the
    // test is left out.
    if (o.calibration.empty() && std::abs(all.aspectRatio() / second.aspectRatio() - 1) > 0.05)
        throw std::runtime_error(
            o.main + " and " + o.aux +
            " differ in shape: turn or cut them to show the same, or give the cameras' calibration");
    // The right and lower edges are outside: at a width of 1280 the last valid X is 1279.
    if (o.hasFocus && !cv::Rect({}, all).contains({o.focusX, o.focusY}))
        throw Misuse("--focus lies outside the video, which has " + std::to_string(all.width) + " x " +
                     std::to_string(all.height) + " pixels");
    Film film;
    film.width = all.width;
    film.height = all.height;
    film.frames = std::max(int(main->get(cv::CAP_PROP_FRAME_COUNT)), 0);
    const double rate = main->get(cv::CAP_PROP_FPS);
    // A rate outside 1 to 240 leaves the default of 30, so the interval worked out from it in
    // refocus() stays finite.
    if (rate >= 1 && rate <= 240) film.rate = rate;
    auto read = [](cv::VideoCapture& video, cv::Mat& picture) {
        if (!video.read(picture)) return false;
        // OpenCV 4.6 turns upright videos upside down.
        if (CV_VERSION_MAJOR == 4 && CV_VERSION_MINOR == 6 && int(video.get(cv::CAP_PROP_ORIENTATION_META)) % 180)
            cv::rotate(picture, picture, cv::ROTATE_180);
        return true;
    };
    // Everything is captured by value, as the function outlives openFilm(): the options are copied
    // and the two captures are shared.
    film.next = [=](int, cv::Mat& a, cv::Mat& b, VideoParam& p) {
        // The main video is read first, and a failed read leaves its picture empty. If the second
        // one fails instead, a still holds a picture; refocus() uses this to tell which of them
        // ended.
        if (!read(*main, a) || !read(*aux, b)) return false;
        // Cuts an odd last column or row off, so that the pictures get the even sizes that size()
        // announced.
        for (cv::Mat* picture : {&a, &b}) *picture = (*picture)(cv::Rect(0, 0, picture->cols & ~1, picture->rows & ~1));
        p.focusX = o.hasFocus ? o.focusX : a.cols / 2;
        p.focusY = o.hasFocus ? o.focusY : a.rows / 2;
        return true;
    };
    return film;
}

// The size given here must be that of the pictures written later, which is why refocus() makes its
// result image from the same Film.
cv::VideoWriter openWriter(const std::string& path, const Film& film) {
    cv::VideoWriter writer;
    // H.264 plays everywhere; where there is no encoder for it, MPEG-4 does nearly.
    for (const char* code : {"avc1", "mp4v"})
        if (writer.open(path, cv::VideoWriter::fourcc(code[0], code[1], code[2], code[3]), film.rate,
                        {film.width, film.height}))
            return writer;
    throw std::runtime_error(path + " can't be written: give a name that ends in .mp4, in a folder of your own");
}

// Takes the output away again unless it was finished.
struct Unfinished {
    // These are references: the writer and the path have to outlive this object, so declare it
    // after them.
    cv::VideoWriter& writer;
    const std::string& path;
    bool finished = false;
    ~Unfinished() {
        // The file is closed before it is removed, since some systems don't delete an open file.
        // After a normal end this is a second release, which does nothing.
        writer.release();
        if (!finished) std::remove(path.c_str());
    }
};

// A handle that frees itself.
struct Video {
    VideoContext* handle = nullptr;
    // If the start fails, the constructor throws and the destructor doesn't run, so Uninit only
    // gets handles from a successful Init.
    Video() { check(QVX_BKVD_Init(&handle, 0), "The library can't start: close other programs"); }
    ~Video() { QVX_BKVD_Uninit(&handle); }
};

void refocus(const Film& film, const Options& o) {
    CameraImageInfo sizes = {film.width, film.height, film.width, film.height};  // as the sensors deliver them
    // A quarter turn swaps the sides: an upright film of 720 x 1280 with a turn of 90 comes from
    // sensors that deliver 1280 x 720.
    if (o.turn % 180) sizes = {film.height, film.width, film.height, film.width};
    std::vector<uint8_t> calibration = scene::levelCalibration(sizes.mainWidth, sizes.mainHeight);
    if (!o.calibration.empty()) {
        std::ifstream file(o.calibration, std::ios::binary);
        // A file that can't be opened yields no bytes, just like an empty one, so the test below
        // covers both.
        calibration.assign(std::istreambuf_iterator<char>(file), {});
        if (calibration.empty())
            throw std::runtime_error(o.calibration + " can't be read: give the module's calibration data");
    }
    // Being declared after the calibration bytes, the handle is freed before they are.
    Video video;
    check(QVX_BKVD_SetCameraImageInfo(video.handle, &sizes), "The sizes are refused");
    const CaliData data = {calibration.data(), uint32_t(calibration.size())};
    check(QVX_BKVD_SetCaliData(video.handle, &data),
          "This is no calibration data: give the 2048, 512 or 4112 bytes that the camera module delivers");
    check(QVX_BKVD_SetImageDegree(video.handle, o.turn), "The turn is refused");
    VideoParam param;
    check(QVX_BKVD_GetDefaultParam(&param), "There are no default settings");
    // This has to follow the defaults, which would otherwise replace it. The focus is filled in by
    // film.next() for each frame.
    param.blurLevel = o.blur;

    // The output is opened only after the library has accepted all settings, so a refused setting
    // leaves an older file of that name alone.
    cv::VideoWriter writer = openWriter(o.output, film);
    Unfinished output{writer, o.output};
    scene::Image result(PIXFMT_NV21, film.width, film.height);
    // About 33.3 ms at 30 frames a second.
    const auto interval = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(1 / film.rate));
    cv::Mat mainPicture, auxPicture;
    int frames = 0, inTime = 0;
    Clock::duration spent{};
    auto due = Clock::now();
    // The same counter is the index for next() and, after the loop, the number of frames written.
    for (; film.next(frames, mainPicture, auxPicture, param); ++frames) {
        const scene::Image main = scene::fromBgr(mainPicture, PIXFMT_NV21);
        const scene::Image aux = scene::fromBgr(auxPicture, PIXFMT_NV21);
        // Depth is worked out beside the frames: give it the time that it has on a phone.
        std::this_thread::sleep_until(due);
        const auto start = Clock::now();
        // Counted from the actual start and not from the last due time, so a delay isn't made up
        // by hurrying later frames: one that starts 10 ms late moves the following ones by 10 ms.
        due = start + interval;
        // Only this call is timed; reading, converting and writing stay outside the measurement.
        const uint32_t status = QVX_BKVD_Process(video.handle, &main.desc, &aux.desc, &result.desc, &param);
        const auto took = Clock::now() - start;
        // Below 0x10000 anything but QVX_OK ends the run. Statuses from there up are remarks on
        // the scene: the frame is still written, and hint() puts them into words.
        if (status < 0x10000)
            check(status, "A frame is refused: both videos must keep their size, and the calibration must fit --turn");
        spent += took;
        inTime += took <= interval;
        writer.write(scene::toBgr(result.desc));
        // True for indexes 14, 29, 44 and so on, which are shown as frames 15, 30 and 45. The line
        // has no line break, so it needs the flush to appear at once.
        if (frames % 15 == 14) {
            std::printf("\rFrame %d of %d  %-70s", frames + 1, film.frames, hint(status));
            std::fflush(stdout);
        }
    }
    // This also keeps the averages below from dividing by zero. The empty output is removed as the
    // exception passes Unfinished.
    if (frames == 0) throw std::runtime_error("The videos have no frames");
    // Releasing completes the file, and only then can opening it again show whether it is
    // readable. Until finished is set, each way out deletes it.
    writer.release();
    if (!cv::VideoCapture(o.output).isOpened())
        throw std::runtime_error(o.output + " can't be completed: make room on the disk");
    output.finished = true;
    const double each = std::chrono::duration<double, std::milli>(spent).count() / frames;
    std::printf("\n%s: %.1f ms a frame, %d of %d (%.1f %%) in time for %.0f frames a second\n", o.output.c_str(), each,
                inTime, frames, 100.0 * inTime / frames, film.rate);
    // A main picture that is still there means that the main video hadn't ended. Frame counts can
    // be estimates, so half a second is tolerated: at 30 frames a second, 15 missing frames go
    // unmentioned and 16 don't.
    if (!mainPicture.empty() && film.frames - frames > film.rate / 2)
        std::fprintf(stderr, "It ends after %d of %d frames: there the second video ends or is damaged.\n", frames,
                     film.frames);
}

int help() {
    std::puts(
        "./refocus.sh --video            makes a moving stereo scene and refocuses it\n"
        "./refocus.sh --video MAIN AUX [options]\n"
        "                                refocuses the video MAIN; AUX shows the same from the second camera, to the\n"
        "                                right of the first\n"
        "  --calibration FILE            the camera module's calibration data (default: two equal, level cameras)\n"
        "  --focus X,Y                   the point that stays sharp, in pixels (default: the middle)\n"
        "  --blur N                      strength of the blur, 0 to 100 (default: 100). It counts in pixels: make\n"
        "                                4K videos smaller first, such as 1280 x 720\n"
        "  --turn 90|180|270             where the second camera isn't to the right in the picture: the clockwise\n"
        "                                turn that would bring it there. Background hardly blurred? Take the opposite\n"
        "  --output FILE                 where the result goes, without sound (default: refocused.mp4)");
    return 0;
}

// Answers the first word that it has no use for, or "".
std::string parse(int argc, char** argv, Options& o) {
    int files = 0;
    for (int i = 1; i < argc; ++i) {
        const std::string word = argv[i];
        if (word.compare(0, 2, "--") != 0) {
            if (files == 2) return word;
            (files++ == 0 ? o.main : o.aux) = word;
            continue;
        }
        // Each option takes a value, so i moves on to it. An option in last place has none and is
        // returned, which is how a lone --help reaches main().
        if (++i == argc) return word;
        // Catches anything after the number: "50" makes sscanf answer 1, but "50x" answers 2 and
        // is refused.
        char end;
        if (word == "--calibration")
            o.calibration = argv[i];
        else if (word == "--output")
            o.output = argv[i];
        else if (word == "--focus" && std::sscanf(argv[i], "%d,%d%c", &o.focusX, &o.focusY, &end) == 2)
            o.hasFocus = true;
        else if (word == "--blur" && std::sscanf(argv[i], "%d%c", &o.blur, &end) == 1 && o.blur >= 0 && o.blur <= 100)
            continue;
        else if (word == "--turn" && std::sscanf(argv[i], "%d%c", &o.turn, &end) == 1 && o.turn >= 0 &&
                 o.turn % 90 == 0)
            continue;
        else
            return word;
    }
    // No file means the made scene and two mean a film; a single one lacks its partner and is
    // returned as the odd word.
    return files == 1 ? o.main : "";
}

}  // namespace

int main(int argc, char** argv) {
    Options options;
    const std::string odd = parse(argc, argv, options);
    if (odd == "--help") return help();
    if (!odd.empty()) {
        std::fprintf(stderr, "%s can't be used like this: see --help\n", odd.c_str());
        return 2;
    }
    cv::utils::logging::setLogLevel(cv::utils::logging::LOG_LEVEL_SILENT);  // what goes wrong is said below
    // Misuse is a std::exception too, so its handler has to come first. A wrong command line exits
    // with 2, a failure during the work with 1.
    try {
        refocus(options.main.empty() ? madeFilm() : openFilm(options), options);
    } catch (const Misuse& e) {
        std::fprintf(stderr, "%s.\n", e.what());
        return 2;
    } catch (const std::exception& e) {
        std::puts("");  // ends the line that counts the frames
        std::fprintf(stderr, "%s.\n", e.what());
        return 1;
    }
    return 0;
}
