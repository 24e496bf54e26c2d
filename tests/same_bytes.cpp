// Shows whether results are the same, byte for byte: on two processors, as `test.sh arm` compares them, or before and
// after a change.
//   same_bytes make FILE     writes a scene; one processor makes it for both
//   same_bytes FILE N        takes the N-th photograph or video of it, each in settings of its own, and prints its
//                            status and checksums of the map (or the person's mask) and of the pictures
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <thread>

#include "interface/video_context.h"
#include "kestrix/frame_process.h"
#include "support/scene.h"

namespace {

constexpr int kWidth = 800, kHeight = 600;
constexpr FaceRect kFace = {345, 165, 455, 315};

// Calls use(row, bytes) for each row of luma, then of chroma.
template <class Use>
void forRows(const ImageDesc& image, Use use) {
    for (int plane = 0; plane < 2 && image.plane[plane]; ++plane)
        for (int y = 0; y < image.height >> plane; ++y)
            use(image.plane[plane] + size_t(y) * image.pitch[plane], size_t(image.width));
}

// FNV-1a. Goes on from the sum of what came before.
uint64_t sumOf(const ImageDesc& image, uint64_t sum = 0xCBF29CE484222325) {
    forRows(image, [&](const uint8_t* row, size_t bytes) {
        for (size_t i = 0; i < bytes; ++i) sum = (sum ^ row[i]) * 0x100000001B3;
    });
    return sum;
}

// A part of the scene, as one camera sees it.
ImageDesc window(const scene::Image& view, const cv::Rect& r) {
    ImageDesc part = view.desc;
    part.width = r.width;
    part.height = r.height;
    part.plane[0] += r.y * part.pitch[0] + r.x;
    part.plane[1] += r.y / 2 * part.pitch[1] + r.x;
    return part;
}

struct Settings {
    cv::Rect part;
    FaceRect face;
    int faceCount;
    std::vector<uint8_t> calibration;
    float lens[11];
    bool givenLens;
    int focusX, focusY, blur, choice;
};

Settings settings(int number) {
    std::mt19937 random(number);
    auto below = [&](int n) { return static_cast<int>(random() % n); };
    Settings s;
    const int width = 240 + 2 * below(130), height = 240 + 2 * below(120);
    s.part = {2 * below((kWidth - width) / 4), 2 * below((kHeight - height) / 4), width, height};
    s.face = {kFace.left - s.part.x, kFace.top - s.part.y, kFace.right - s.part.x, kFace.bottom - s.part.y};
    s.faceCount = below(2);
    // Both cameras with a bent lens, and turned a little against each other.
    s.calibration = scene::levelCalibration(width, height);
    for (int index : {5, 6, 15, 16, 20, 21, 22}) scene::setNumber(s.calibration, index, (below(41) - 20) / 4096.0);
    for (int i = 0; i < 11; ++i) s.lens[i] = static_cast<float>(i * i) / 128;
    s.givenLens = below(2);
    s.focusX = below(width);
    s.focusY = below(height);
    s.blur = 1 + below(100);
    s.choice = below(6);
    return s;
}

void print(const char* kind, const Settings& s, uint32_t status, uint64_t map, uint64_t pictures) {
    std::printf("%s %dx%d, %d faces: status %u, map %016llx, pictures %016llx\n", kind, s.part.width, s.part.height,
                s.faceCount, status, static_cast<unsigned long long>(map), static_cast<unsigned long long>(pictures));
}

void photograph(const scene::Image views[2], Settings s, bool portrait) {
    const ImageDesc main = window(views[0], s.part), aux = window(views[1], s.part);
    if (portrait) s.faceCount = 1;
    StillContext* handle = nullptr;
    CaliData data = {s.calibration.data(), static_cast<uint32_t>(s.calibration.size())};
    uint32_t status = QVX_BKIM_Init(&handle, QVX_FULL) | QVX_BKIM_SetCaliData(handle, &data) |
                      QVX_BKIM_SetRefocusEffectMode(handle, portrait ? QVX_EFFECT_PORTRAIT : s.choice % 4);
    if (s.givenLens) status |= QVX_BKIM_SetDistortionCoef(handle, s.lens, s.lens);
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    constexpr int kOrientations[] = {0, 0, 180, 10, 170, 350};
    param.orientation = kOrientations[s.choice];
    int32_t upright = 1;
    param.faces = &s.face;
    param.faceValues = &upright;
    param.faceCount = s.faceCount;
    status |= QVX_BKIM_CalcDisparityData(handle, &main, &aux, &param);
    DepthImage depth = {};
    status |= QVX_BKIM_GetGDepthData(handle, &depth);
    scene::Image result(PIXFMT_NV21, main.width, main.height);
    const RenderParam render = {s.focusX, s.focusY, s.blur};
    status |= QVX_BKIM_GProcess(handle, &depth, &main, &render, &result.desc);
    print(portrait ? "portrait" : "photograph", s, status, sumOf(depth.image), sumOf(result.desc));
    QVX_BKIM_Uninit(&handle);
}

// Frames wait for their depth here, so that each has the same on every machine. The camera moves.
void video(const scene::Image views[2], Settings s) {
    VideoContext* handle = nullptr;
    const CaliData data = {s.calibration.data(), static_cast<uint32_t>(s.calibration.size())};
    const CameraImageInfo sizes = {s.part.width, s.part.height, s.part.width, s.part.height};
    uint32_t status =
        QVX_BKVD_Init(&handle, 0) | QVX_BKVD_SetCameraImageInfo(handle, &sizes) | QVX_BKVD_SetCaliData(handle, &data);
    if (s.givenLens) status |= QVX_BKVD_SetDistortionCoef(handle, s.lens, s.lens);
    int32_t upright = 1;
    const VideoParam param = {s.focusX, s.focusY, s.blur, 1, &s.face, &upright, s.faceCount};
    scene::Image result(PIXFMT_NV21, s.part.width, s.part.height);
    uint64_t maps = 0, frames = 0;
    for (int i = 0; i < 8; ++i) {
        const ImageDesc main = window(views[0], s.part), aux = window(views[1], s.part);
        status |= QVX_BKVD_Process(handle, &main, &aux, &result.desc, &param);
        const VideoEngine& engine = *handle->engine;
        while (!engine.jobDone) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (engine.estimator) kxDepthWaitForJob(engine.estimator.get());
        frames = sumOf(result.desc, frames);
        if (engine.frontValid) maps = sumOf(engine.front.image.desc, maps);
        s.part.x += 2;
    }
    print("video", s, status, maps, frames);
    QVX_BKVD_Uninit(&handle);
}

// Somebody stands before a street at night.
int make(const char* path) {
    scene::Scene scene = scene::showpiece(kWidth, kHeight);
    const auto E = scene::Shape::Ellipse;
    scene.shapes.insert(scene.shapes.end(), {{E, 260, 320, 280, 420, 37, {150, 70, 40}, 20},
                                             {E, 330, 130, 140, 190, 37.5f, {30, 40, 60}, 20},
                                             {E, 345, 165, 110, 150, 38, {130, 160, 210}, 10}});
    const scene::Capture capture = scene::render(scene);
    std::FILE* file = std::fopen(path, "wb");
    if (!file) return 1;
    for (const cv::Mat* view : {&capture.main, &capture.aux})
        forRows(scene::fromBgr(*view, PIXFMT_NV21).desc,
                [&](const uint8_t* row, size_t bytes) { std::fwrite(row, 1, bytes, file); });
    return std::fclose(file);
}

int take(const char* path, int number) {
    const scene::Image views[2] = {{PIXFMT_NV21, kWidth, kHeight}, {PIXFMT_NV21, kWidth, kHeight}};
    std::FILE* file = std::fopen(path, "rb");
    if (!file) return 1;
    bool complete = true;
    for (const scene::Image& view : views)
        forRows(view.desc, [&](uint8_t* row, size_t bytes) { complete &= std::fread(row, 1, bytes, file) == bytes; });
    std::fclose(file);
    if (!complete) return 1;
    std::printf("%d: ", number);
    if (number % 4 == 0)
        video(views, settings(number));
    else
        photograph(views, settings(number), number % 4 == 1);
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) return 2;
    return std::strcmp(argv[1], "make") == 0 ? make(argv[2]) : take(argv[1], std::atoi(argv[2]));
}
