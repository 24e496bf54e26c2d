// The video engine: gives back the frames of a preview or a recording with the background blurred. Frames never wait
// for depth. A job beside them works it out from copies, and each frame uses the newest map there is.
//
//     process_frame.cpp   the road of a frame, and when a depth job starts
//     depth_job.h         the job: from a pair of frames to a depth map
//     blur_map.h          from that and the focus point to how strongly each part is blurred
//     frame_kernels.h     blurs the picture by it
//
// focus_distance.h stands apart: it tells the app how far away the subject is.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <numeric>
#include <vector>

#include "calib/camera_setup.h"
#include "kestrix/estimator.h"
#include "platform/image_desc.h"
#include "platform/memory.h"
#include "platform/resize.h"
#include "platform/task_pool.h"
#include "quorvex_velantra.h"

// An image with memory of its own. Rows have no padding, chroma follows the luma directly.
struct VideoImage {
    ImageDesc desc = {};
    Buffer<uint8_t> pixels;

    uint8_t* row(int y, int plane = 0) const { return desc.plane[plane] + int64_t(y) * desc.pitch[plane]; }
    cv::Mat luma() const { return lumaOf(desc); }
};
// Not cleared. Throws std::bad_alloc.
VideoImage bkvdAllocImage(int32_t width, int32_t height, uint32_t format);

struct VideoFrameParams {
    int32_t focusX, focusY;  // frame pixels; below 0: no focus point, and no blur
    int32_t blurLevel;       // 0 to 100
    int32_t reserved;
    uint64_t refresh;  // 0 keeps the depth map that there is
};

// A map of the scene's depth, near things dark, and what was measured on it.
struct DepthMap {
    VideoImage image;           // stretched to 64 .. 192
    int32_t low = 0, high = 0;  // its range without the outermost half percent
    int32_t radiusScale = 0;    // blur radius that the whole range stands for
    bool isFlat = false;        // everything is equally far away
    cv::Point2f subjectPath;    // the engine's at the moment that the map shows
};

// How the blur looks and how it follows the depth. No exported call changes these: films use them as they stand here.
struct VideoBlurSettings {
    VideoBlurSettings() { std::iota(gammaTable, gammaTable + 256, 0); }

    uint32_t mode = 0;             // kernels of the background blur: 0 small, 2 large, else between
    uint8_t gammaTable[256];       // bends the curve from radius to blur; this one leaves it straight
    int32_t smoothRadius = 3;      // of the blur map's last mean, map pixels
    float fullBlurMargin = 0.4f;   // parts of the radius range that get the whole blur
    float sharpMargin = 0.2f;      // and none
    float blendFactor = 0.6f;      // weight of a new blur map against the last one
    int32_t radiusCapFactor = 12;  // things nearer than the focus blur up to so many 16ths of the range
};

struct VideoEngine {
    VideoEngine() = default;
    ~VideoEngine();  // waits for the depth job

    TaskPool stripePool, jobPool;

    VideoBlurSettings blurSettings;

    // ---- Set by the app. Faces count with the next depth job, the others when the first pair of a size arrives. ----
    CameraSetup camera;
    int32_t imageDegree = 0;
    FaceRect faces[16] = {};
    int32_t faceValues[16] = {};
    int32_t faceCount = 0;
    int framesWithoutFaces = 0;  // in a row

    // ---- Made when the first frame pair of a size arrives ----
    struct EstimatorDeleter {
        void operator()(KxDepthContext* context) const { kxDepthDestroy(&context); }
    };
    std::unique_ptr<KxDepthContext, EstimatorDeleter> estimator;
    float mapScale = 0;      // frame width / width of the estimator's maps
    ResizeTables mapToHalf;  // empty when the blur map is exactly half of the half-size frame

    // ---- The depth job. A frame fills in the pair and starts it. Until it's done, the estimator and all that stands
    // here are the job's: it writes the back map and its result. ----
    int32_t jobId = -1;  // -1: none to wait for
    std::atomic<bool> jobDone{true};
    VideoImage jobMain, jobAux;
    DepthMap back;
    uint32_t lastJobResult = QVX_OK;
    bool newMapReady = false;  // in back

    // ---- What frames took over from the last job that they collected ----
    DepthMap front;
    bool frontValid = false;  // from the first map on
    uint32_t depthState = QVX_OK;

    // ---- What a frame leaves for the next one ----
    int32_t framesSinceJob = 0;  // since the last job began
    uint64_t previousRefresh = 0;
    cv::Point2f lastFocus;    // the last focus point that there was, without its tremble
    cv::Point2f subjectPath;  // how far it has gone with the subject that it follows, frame pixels
    VideoImage previousBlurMap;
    cv::Point2f previousPath;  // subjectPath at that time
    bool previousBlurMapValid = false;
    VideoImage refocusedShare;      // 0 the frame's own .. 255 the refocused picture's. Half size
    int32_t calmFrames = 0;         // in a row without motion or another focus, until that counts as calm
    std::vector<int> calmPicture;   // that calm is measured against, see bkvdHasMoved
    VideoFrameParams choice = {};   // and the focus point and blur level
    bool restartRequested = false;  // until a frame finds no job running

    // ---- Written anew by each frame ----
    VideoImage movedMap, radiusMap, smoothedRadiusMap, blurMap;  // of the estimator's size
    VideoImage halfBlurMap;                                      // 0 sharp .. 255 blurred
    VideoImage halfSharp, quarterSharp, quarterBlurred;          // chroma pairs as the frame's, V first of planes
    Buffer<uint16_t> lines;                                      // rows that the bands of a frame are working on
    size_t lineLength = 0;                                       // a band's share of them
};

// Setters answer QVX_BAD_ARGUMENT, and change nothing, for a null engine or a value out of range.

// QVX_NO_MEMORY also when threads run out.
uint32_t bkvdEngineCreate(std::unique_ptr<VideoEngine>* out);
uint32_t bkvdSetImageDegree(VideoEngine* engine, int32_t degree);
// Detectors miss small faces now and then: the last ones go on with the subject until none came for half a second.
uint32_t bkvdSetFaces(VideoEngine* engine, const KxFaceList* list);
uint32_t bkvdGetDefaultParam(VideoFrameParams* params);

// Depth starts afresh at the next frame that finds no job running.
uint32_t bkvdRequestRestart(VideoEngine* engine);

// True when both have the same size and format, and all their planes.
bool bkvdCanCopy(const ImageDesc& dst, const ImageDesc& src);
// Copies the planes that both images have, on the pool's threads.
void bkvdCopyImage(ParallelEngine* pool, const ImageDesc* dst, const ImageDesc* src);

// Writes main into dst, blurred by depth where that is known, else as it is. main: a film format
// (platform/film_frame.h); aux: one of these or gray, or null but for the first frame of a size. dst has main's size
// and format, and may be main.
// QVX_BAD_ARGUMENT for another format, QVX_NOT_READY for a first frame without aux, QVX_VIDEO_NO_MATCH or
// QVX_VIDEO_NO_DEPTH. dst is left alone only with null pointers and where it can't take a copy of main.
uint32_t bkvdProcessFrame(VideoEngine* engine, const ImageDesc* main, const ImageDesc* aux, ImageDesc* dst,
                          VideoFrameParams* params);
