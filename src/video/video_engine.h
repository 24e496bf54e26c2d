// The video engine: gives back the frames of a preview or a recording with the background blurred. Frames never wait
// for depth. A job beside them works it out from copies, and each frame uses the newest map there is.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "kestrix/estimator.h"
#include "platform/resize.h"
#include "platform/memory.h"
#include "platform/task_pool.h"
#include "quorvex_velantra.h"

// An image with memory of its own. Rows have no padding, chroma follows the luma directly.
struct VideoImage {
    ImageDesc desc = {};
    Buffer<uint8_t> pixels;

    uint8_t* row(int y, int plane = 0) const { return desc.plane[plane] + int64_t(y) * desc.pitch[plane]; }
    cv::Mat luma() const { return {desc.height, desc.width, CV_8U, desc.plane[0], size_t(desc.pitch[0])}; }
};
// NV12, NV21, I420, YV12 and gray; other formats get no pixels. Not cleared. Throws std::bad_alloc.
VideoImage bkvdAllocImage(int32_t width, int32_t height, uint32_t format);

struct VideoFrameParams {
    int32_t focusX, focusY;  // frame pixels; below 0: no focus point, and no blur
    int32_t blurLevel;       // 0 to 100
    int32_t reserved;
    uint64_t refresh;  // 0 keeps the depth map that there is
};

// A map of the scene's depth, near things dark, and what was measured on it.
struct DepthMap {
    VideoImage image;             // stretched to 64 .. 192
    int32_t low = 0, high = 0;    // its range without the outermost half percent
    int32_t radiusScale = 0;      // blur radius that the whole range stands for
    int32_t spread = -1;          // 0: everything is equally far away
};

struct VideoEngine {
    VideoEngine() = default;
    ~VideoEngine();  // waits for the depth job

    TaskPool stripePool, jobPool;

    // ---- Settings. Calibration, distortion and degree count when the first frame pair of a size arrives. ----
    bool calibrated = false, rectifyParamsSet = false, distortionSet = false;
    CaliRecord calibration = {};
    RectifyParams rectifyParams = {};
    float mainDistortion[11] = {}, auxDistortion[11] = {};
    uint64_t distortionFlag = 0;
    int32_t imageDegree = 3;
    uint8_t gammaTable[256];
    int32_t smoothRadius = 3;                             // of the blur map's last mean, map pixels
    float fullBlurMargin = 1.0f / 6, sharpMargin = 0.125f;  // parts of the radius range
    float blendFactor = 0.3f;                             // weight of a new blur map against the last one
    int32_t radiusCapFactor = 12;  // things nearer than the focus blur up to so many 16ths of the range
    uint32_t blurMode = 0;         // kernels of the background blur; nothing changes it
    FaceRect focusRect = {-1, -1, -1, -1};  // takes the place of a missing focus point; nothing sets it
    FaceRect faces[16] = {};
    int32_t faceValues[16] = {};
    int32_t faceCount = 0;

    // ---- Made for the frame pair's sizes ----
    struct EstimatorDeleter {
        void operator()(KxDepthContext* context) const { kxDepthDestroy(&context); }
    };
    std::unique_ptr<KxDepthContext, EstimatorDeleter> estimator;
    VideoImage jobMain, jobAux;  // the pair that the depth job works on
    VideoImage halfSharp, quarterSharp, quarterBlurred;  // chroma pairs in the frame's order
    VideoImage halfBlurMap;       // 0 sharp .. 255 blurred
    VideoImage refocusedLuma;     // 0: luma is the frame's own .. 255: it is the refocused picture's. Half size
    Buffer<uint16_t> lines;       // rows that the bands of a frame are working on
    size_t lineLength = 0;        // a band's share of them

    // ---- Maps, at the estimator's size ----
    DepthMap front, back;  // frames read the front one, the depth job writes the back one
    VideoImage radiusMap, smoothedRadiusMap;
    VideoImage blurMap, previousBlurMap;
    float mapScale = 0;  // frame width / map width
    ResizeTables mapToHalf;  // empty when the blur map is exactly half of the half-size frame

    // ---- The depth job. While it runs, it owns the estimator, the job's pair, the back map and its result. ----
    int32_t jobId = -1;  // -1: none to wait for
    std::atomic<bool> jobDone{true};
    int32_t launchFocusX = 0, launchFocusY = 0;
    uint32_t lastJobResult = QVX_OK;
    bool newMapReady = false;  // in back

    // ---- What frames know of it ----
    bool frontValid = false;
    uint32_t depthState = QVX_OK;  // result of the last collected job
    VideoFrameParams previous = {};  // of the last frame
    bool restartRequested = false;
    int32_t blurredFrames = 0;  // in a row, while the blur sets in
    int32_t calmFrames = 0;     // in a row without motion or another focus, until that counts as calm
};

// Setters answer 2 for a null engine or a value out of range, and then change nothing.

// 0; 2 for a null out; 4 when memory or threads run out.
uint32_t bkvdEngineCreate(std::unique_ptr<VideoEngine>* out);
uint32_t bkvdEngineSetCalibration(VideoEngine* engine, const CaliRecord* record, uint32_t size);
uint32_t bkvdEngineSetRectifyParams(VideoEngine* engine, int32_t code, int32_t mainCamWidth, int32_t mainCamHeight,
                                    int32_t auxCamWidth, int32_t auxCamHeight, const double extra[3], float mainScale,
                                    float auxScale);
uint32_t bkvdSetDistortionCoef(VideoEngine* engine, const float* main, const float* aux);
uint32_t bkvdEnableDistortion(VideoEngine* engine, uint64_t flag);
uint32_t bkvdSetImageDegree(VideoEngine* engine, int32_t degree);
uint32_t bkvdSetFaces(VideoEngine* engine, const KxFaceList* list);
uint32_t bkvdSetGamma(VideoEngine* engine, float exponent);  // 0.1 to 2.5
uint32_t bkvdSetFocusMargins(VideoEngine* engine, float fullBlurMargin, float sharpMargin);  // 0 to 0.5 each
uint32_t bkvdSetBlendFactor(VideoEngine* engine, float factor);  // above 0, up to 1
uint32_t bkvdSetSmoothPasses(VideoEngine* engine, int32_t radius);  // 1 to 5
uint32_t bkvdGetDefaultParam(VideoFrameParams* params);

// Depth starts afresh at the next frame that finds no job running.
uint32_t bkvdRequestRestart(VideoEngine* engine);

// True when both have the same size and format, and all their planes.
bool bkvdCanCopy(const ImageDesc& dst, const ImageDesc& src);
// Copies the planes that both images have, on the pool's threads.
void bkvdCopyImage(ParallelEngine* pool, const ImageDesc* dst, const ImageDesc* src);

// Writes main into dst, blurred by depth where that is known, else as it is. main: NV12, NV21 or YV12; aux: one of
// these or gray, or null but for the first frame of a size. dst has main's size and format, and may be main.
// 0; 2 for another format; 4; 5 for a first frame without aux; 0x10002 when the two views can't be matched; 0x10007
// when everything is equally far away. Only with null pointers and a dst that can't take a copy of main, 2 as well, is
// dst left alone.
uint32_t bkvdProcessFrame(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, ImageDesc* dst,
                          VideoFrameParams* params);

// The engine's own version, which nobody is shown.
void bkvdVersionRecord(VersionRecord* out);
