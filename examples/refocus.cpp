// Refocuses a photograph taken with two cameras. Run it with --help, or without arguments to see it work on a
// capture that it makes itself.
#include <quorvex_velantra.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <string>

#include "support/picture_file.h"
#include "support/scene.h"

namespace {

// The command line becomes an Options in parse, and main passes it to run for a stereo pair or to
// runPortrait for a single photograph with a face. Both load even-sized pictures, turn them into
// NV21 and take a Camera through the same order of calls: set up, work out the map or mask, fetch
// it, render. The result and the map are written as PNG files. Errors travel as exceptions up to
// main, where a Misuse gives exit code 2 and other failures give 1.
struct Options {
    std::string main, aux, calibration;
    bool hasFocus = false;       // else the middle of the picture
    int focusX = 0, focusY = 0;  // pixels
    int intensity = 80;
    int turn = 0;  // as DisparityParam's orientation
    std::string portrait;
    FaceRect face = {};
};

// The command line has to be another one.
struct Misuse : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Every call answers a status. advice: what to do about one that isn't QVX_OK.
void check(uint32_t status, const char* advice) {
    if (status == QVX_OK) return;
    // Lack of memory has the same remedy whichever call reports it, so it goes before the caller's
    // advice.
    if (status == QVX_NO_MEMORY) throw std::runtime_error("Out of memory: give a smaller photograph");
    throw std::runtime_error(std::string(advice) + " (status " + std::to_string(status) + ")");
}

// Prints what a step did and how long it took.
template <class Step>
void timed(const char* what, Step step) {
    const auto start = std::chrono::steady_clock::now();
    // If the step throws, its line isn't printed; the message from main stands alone.
    step();
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
    std::printf("  %-28s %7.1f ms\n", what, took.count());
}

// A handle that frees itself.
struct Camera {
    // Owned by this object. Pass a Camera by reference: a copy would hold the same pointer, and
    // both destructors would release it.
    StillContext* handle = nullptr;
    Camera() { check(QVX_BKIM_Init(&handle, QVX_FULL), "The library can't start: close other programs"); }
    ~Camera() { QVX_BKIM_Uninit(&handle); }
};

// clone gives the map memory of its own, because it has to outlive the Camera, which is local to
// the functions that call this.
cv::Mat copyOfGray(const ImageDesc& image) {
    return cv::Mat(image.height, image.width, CV_8U, image.plane[0], image.pitch[0]).clone();
}

// Brings a fresh handle to the point where distances can be worked out: sizes first, then
// calibration, then effect. turn is in degrees.
void setUp(const Camera& camera, const ImageDesc& main, const ImageDesc& aux, std::vector<uint8_t>& calibration,
           uint32_t effectMode, int turn = 0) {
    // The full image sizes of the two cameras, as their sensors deliver them.
    CameraImageInfo sizes = {main.width, main.height, aux.width, aux.height};
    // A quarter turn exchanges width and height between picture and sensor. 90 and 270 both leave
    // 90 here; 0 and 180 leave nothing and keep the sizes.
    if (turn % 180) sizes = {main.height, main.width, aux.height, aux.width};
    const uint32_t status = QVX_BKIM_SetCameraImageInfo(camera.handle, &sizes);
    const bool not4to3 = status == QVX_BAD_ARGUMENT;  // which is fine
    // A bad argument at this call is taken to mean a shape other than 4:3, and the set-up goes on.
    // Other failures still stop it.
    if (!not4to3) check(status, "The camera sizes are refused: give two photographs");

    CaliData cali = {calibration.data(), static_cast<uint32_t>(calibration.size())};
    check(QVX_BKIM_SetCaliData(camera.handle, &cali),
          "This is no calibration data: give the 2048, 512 or 4112 bytes that the camera module delivers");
    check(QVX_BKIM_SetRefocusEffectMode(camera.handle, effectMode), "This effect is not available");
}

void refocus(const ImageDesc& main, const ImageDesc& aux, std::vector<uint8_t>& calibration, int turn,
             const RenderParam& render, ImageDesc& result, cv::Mat& depthMap) {
    Camera camera;
    setUp(camera, main, aux, calibration, QVX_EFFECT_REFOCUS, turn);

    DisparityParam param;
    check(QVX_BKIM_GetDefaultParam(&param), "There are no default settings");
    // Set after the defaults are fetched, so that they can't replace it.
    param.orientation = turn;
    timed("Working out distances", [&] {
        check(QVX_BKIM_CalcDisparityData(camera.handle, &main, &aux, &param),
              "The pictures can't be compared: give two of one moment, taken a finger's width apart and facing the "
              "same way, the wider one cut to what the other shows, or see --turn");
    });

    // The same descriptor is filled here, copied for the caller and then handed to the renderer,
    // so it has to stay unchanged until rendering is over.
    DepthImage depth = {};
    check(QVX_BKIM_GetGDepthData(camera.handle, &depth), "There is no depth map: work out the distances first");
    depthMap = copyOfGray(depth.image);

    timed("Rendering", [&] {
        check(QVX_BKIM_GProcess(camera.handle, &depth, &main, &render, &result),
              "The photograph can't be rendered: give one of even width and height");
    });
}

// The people stay as photographed, the rest goes black. An app finds the face with the phone's face detector.
void lightPortrait(const ImageDesc& photo, FaceRect face, ImageDesc& result, cv::Mat& personMask) {
    // There is just one photograph, so it stands in for both cameras, and the calibration is made
    // to fit its size.
    std::vector<uint8_t> calibration = scene::levelCalibration(photo.width, photo.height);
    Camera camera;
    setUp(camera, photo, photo, calibration, QVX_EFFECT_PORTRAIT);

    DisparityParam param;
    check(QVX_BKIM_GetDefaultParam(&param), "There are no default settings");
    int32_t upright = 1;
    // param only points to face and upright; both live until this function returns, which covers
    // the call below.
    param.faces = &face;
    param.faceValues = &upright;
    param.faceCount = 1;
    timed("Finding the person", [&] {
        check(QVX_BKIM_CalcDisparityData(camera.handle, &photo, &photo, &param), "There is nobody to be found");
    });
    DepthImage mask = {};
    check(QVX_BKIM_GetGDepthData(camera.handle, &mask), "There is no mask: find the person first");
    personMask = copyOfGray(mask.image);

    // The focus is the middle of the face: edges at 100 and 300 give 200.
    const RenderParam render = {(face.left + face.right) / 2, (face.top + face.bottom) / 2, 80};
    timed("Lighting", [&] {
        check(QVX_BKIM_GProcess(camera.handle, &mask, &photo, &render, &result), "The photograph can't be lit");
    });
}

// Cameras deliver even sizes; photographs from elsewhere lose a column or a row.
cv::Mat evenPicture(const std::string& path) {
    const cv::Mat picture = readPicture(path);
    if (picture.empty()) throw std::runtime_error(path + " can't be read: give a JPEG or PNG photograph");
    if (picture.cols < 64 || picture.rows < 64)
        throw std::runtime_error(path + " is too small: give a photograph of at least 64 x 64 pixels");
    // Clearing the lowest bit rounds down to even, 4001 to 4000. The result is a view that shares
    // the pixels with picture and keeps them alive.
    return picture(cv::Rect(0, 0, picture.cols & ~1, picture.rows & ~1));
}

void write(const std::string& name, const cv::Mat& picture) {
    if (!writePicture(name, picture))
        throw std::runtime_error(name + " can't be written: run this in a folder that you may write to, with room");
}

// part: what an option names, of the picture.
void checkInside(const cv::Mat& picture, const cv::Rect& part, const char* option) {
    // Only a part with no pixel in common with the picture is refused; one that reaches over the
    // edge passes.
    if ((part & cv::Rect({}, picture.size())).empty())
        throw Misuse(std::string(option) + " lies outside the picture, which has " + std::to_string(picture.cols) +
                     " x " + std::to_string(picture.rows) + " pixels");
}

// Results never replace the photographs that they are made from.
void checkKept(const std::string& photo, std::initializer_list<const char*> results) {
    // With an error code, equivalent answers false for a result that doesn't exist yet, where it
    // would otherwise throw. It compares files rather than names, so another path to the same
    // photograph is noticed as well.
    std::error_code none;
    for (const char* result : results)
        if (std::filesystem::equivalent(photo, result, none))
            throw Misuse(photo + " would be overwritten: give it another name");
}

int help() {
    std::puts(
        "./refocus.sh                    makes a stereo capture of its own and refocuses it\n"
        "./refocus.sh MAIN AUX [options] refocuses the photograph MAIN; AUX shows the same moment from the\n"
        "                                second camera, to the right of the first. Where nothing moves, one camera is\n"
        "                                enough: move it a finger's width to the right for AUX, without turning it\n"
        "  --calibration FILE            the camera module's calibration data (default: two equal, level cameras)\n"
        "  --focus X,Y                   the point that stays sharp, in pixels (default: the middle)\n"
        "  --intensity N                 strength of the blur, 0 to 100 (default: 80). It counts in pixels: make\n"
        "                                photographs of far more than 12 megapixels smaller first\n"
        "  --turn 90|180|270             where the second camera isn't to the right in the picture: the clockwise\n"
        "                                turn that would bring it there. Near and far exchanged? Take the opposite\n"
        "Writes refocused.png and depth.png (dark is near) into the current folder.\n"
        "./refocus.sh --portrait PHOTO --face X,Y,WIDTH,HEIGHT\n"
        "                                keeps the people in PHOTO and turns the rest black: portrait.png and\n"
        "                                person.png, their mask. Give the face of one of them: its left upper\n"
        "                                corner and its size, in pixels\n"
        "./refocus.sh --video --help     the same for videos");
    // main returns this as the exit code, so asking for help counts as success.
    return 0;
}

// Answers the first word that it has no use for, or "".
std::string parse(int argc, char** argv, Options& o) {
    for (int i = 1; i < argc; ++i) {
        const std::string arg = argv[i];
        // The last word has no value after it. The empty text fails each option's test, so the
        // option itself is answered as the odd word.
        const char* value = i + 1 < argc ? argv[i + 1] : "";
        int width = 0, height = 0;
        // Catches anything behind the numbers: for "10,20x" sscanf fills three fields instead of
        // two, and the option is refused.
        char rest = 0;
        // A branch that uses the value also steps i over it. An option whose value doesn't fit
        // falls through the rest of the chain and is returned.
        if (arg == "--calibration" && *value)
            o.calibration = value, ++i;
        else if (arg == "--focus" && std::sscanf(value, "%d,%d%c", &o.focusX, &o.focusY, &rest) == 2)
            o.hasFocus = true, ++i;
        else if (arg == "--intensity" && std::sscanf(value, "%d%c", &o.intensity, &rest) == 1 && o.intensity >= 0 &&
                 o.intensity <= 100)
            ++i;
        else if (arg == "--turn" && std::sscanf(value, "%d%c", &o.turn, &rest) == 1 && o.turn >= 0 && o.turn % 90 == 0)
            ++i;
        else if (arg == "--portrait" && *value)
            o.portrait = value, ++i;
        else if (arg == "--face" &&
                 std::sscanf(value, "%d,%d,%d,%d%c", &o.face.left, &o.face.top, &width, &height, &rest) == 4)
            o.face.right = o.face.left + width, o.face.bottom = o.face.top + height, ++i;
        else if (arg[0] != '-' && o.main.empty())
            o.main = arg;
        else if (arg[0] != '-' && o.aux.empty())
            o.aux = arg;
        else
            return arg;
    }
    // Without a portrait it takes both photographs or neither: a MAIN without AUX comes back as
    // the odd word.
    if (o.portrait.empty()) return o.aux.empty() ? o.main : "";
    // The face is kept as edges, so a missing one, or a width or height of 0, leaves the edges
    // equal and counts as no face.
    const bool hasFace = o.face.right > o.face.left && o.face.bottom > o.face.top;
    // A portrait has no use for MAIN, so a photograph given that way is the odd word. Without a
    // face the blame goes to --portrait itself.
    return hasFace ? o.main : "--portrait";
}

void runPortrait(const Options& o) {
    // Checked before any work, so a refusal costs no time and leaves no file behind.
    checkKept(o.portrait, {"portrait.png", "person.png"});
    const cv::Mat picture = evenPicture(o.portrait);
    // The two corners make a rectangle from the edges that parse stored.
    checkInside(picture, {{o.face.left, o.face.top}, cv::Point(o.face.right, o.face.bottom)}, "--face");
    const scene::Image photo = scene::fromBgr(picture, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, picture.cols, picture.rows);
    cv::Mat mask;
    lightPortrait(photo.desc, o.face, result.desc, mask);
    write("portrait.png", scene::toBgr(result.desc));
    write("person.png", mask);
    std::puts("Wrote portrait.png and person.png");
}

void run(const Options& o) {
    // Both photographs are checked before either is read or a result is written.
    for (const std::string& photo : {o.main, o.aux}) checkKept(photo, {"refocused.png", "depth.png"});
    cv::Mat main, aux;
    if (o.main.empty()) {
        std::puts("Making a stereo capture of a scene (capture_main.png, capture_aux.png)");
        scene::Capture capture = scene::render(scene::showpiece(4000, 3000));
        main = capture.main;
        aux = capture.aux;
    } else {
        main = evenPicture(o.main);
        aux = evenPicture(o.aux);
    }
    // The middle can be filled in only now, when the size of the picture is known.
    const RenderParam render = {o.hasFocus ? o.focusX : main.cols / 2, o.hasFocus ? o.focusY : main.rows / 2,
                                o.intensity};
    // A point is tested as a rectangle of one pixel: in a picture 4000 wide, x = 3999 is inside
    // and x = 4000 is not.
    checkInside(main, {render.focusX, render.focusY, 1, 1}, "--focus");
    // Written after the focus is checked, so a refused focus leaves no capture files.
    if (o.main.empty()) {
        write("capture_main.png", main);
        write("capture_aux.png", aux);
    }

    std::vector<uint8_t> calibration;
    if (o.calibration.empty()) {
        // Compares the shapes, width to height, and allows 5 percent. 4000 x 3000 beside 1920 x
        // 1080 gives 0.75, which is 0.25 off and refused. Working in double keeps the products of
        // large pictures from overflowing.
        if (std::abs(double(main.cols) * aux.rows / (double(main.rows) * aux.cols) - 1) > 0.05)
            throw std::runtime_error(
                o.main + " and " + o.aux +
                " differ in shape: turn or cut them to show the same, or give the cameras' calibration");
        // The assumed calibration describes two equal cameras, so the second picture is brought to
        // the size of the first. With a calibration file both keep their own sizes.
        if (aux.size() != main.size()) cv::resize(aux, aux, main.size(), 0, 0, cv::INTER_AREA);
        std::puts("No calibration file: assuming two equal, level cameras side by side");
        // Made for the sensor's sides, not the picture's: a quarter turn swaps them, as in setUp.
        calibration = o.turn % 180 ? scene::levelCalibration(main.rows, main.cols)
                                   : scene::levelCalibration(main.cols, main.rows);
    } else {
        std::ifstream file(o.calibration, std::ios::binary);
        // A file that can't be opened and one without content both end up as an empty vector, so
        // the one test below covers both.
        calibration.assign(std::istreambuf_iterator<char>(file), {});
        if (calibration.empty())
            throw std::runtime_error(o.calibration + " can't be read: give the module's calibration data");
    }

    // These images own the samples behind the descriptors that refocus gets, so they have to stay
    // alive until it returns.
    const scene::Image mainImage = scene::fromBgr(main, PIXFMT_NV21), auxImage = scene::fromBgr(aux, PIXFMT_NV21);
    scene::Image result(PIXFMT_NV21, main.cols, main.rows);
    std::printf("Refocusing %d x %d pixels on (%d, %d), intensity %d\n", main.cols, main.rows, render.focusX,
                render.focusY, render.intensity);
    cv::Mat depth;
    refocus(mainImage.desc, auxImage.desc, calibration, o.turn, render, result.desc, depth);

    // The result is NV21 and needs converting for a picture file; the depth map is grey already
    // and goes out as it is.
    write("refocused.png", scene::toBgr(result.desc));
    write("depth.png", depth);
    std::puts("Wrote refocused.png and depth.png");
}

}  // namespace

int main(int argc, char** argv) {
    Options options;
    const std::string odd = parse(argc, argv, options);
    // parse has no branch for --help, so it comes back as a word without use and is picked out
    // here, before the complaint.
    if (odd == "--help") return help();
    if (!odd.empty()) {
        std::fprintf(stderr, "%s can't be used like this: see --help\n", odd.c_str());
        return 2;
    }
    try {
        // A photograph given with --portrait decides between the two ways of working.
        options.portrait.empty() ? run(options) : runPortrait(options);
        return 0;
    } catch (const Misuse& e) {
        // Misuse has to be caught ahead of std::exception, which it derives from; the other way
        // round a wrong command line would end with code 1.
        std::fprintf(stderr, "%s.\n", e.what());
        return 2;
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s.\n", e.what());
        return 1;
    }
}
