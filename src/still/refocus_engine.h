// The still-image engine behind a handle: settings, calibration, and what one capture leaves for the next
// call. Data and its release only; depth/ and render/ do the image work.
#pragma once

#include <memory>
#include <opencv2/core.hpp>

#include "calib/camera_setup.h"
#include "core/boxes.h"
#include "platform/memory.h"
#include "platform/task_pool.h"

struct BokehRenderer;  // render/
struct NetRunner;      // nets/

// What one capture leaves: its map, and the boxes that came with it, at the map's size.
struct CaptureResult {
    // True from the first capture on, even a failed one. Without a map renders then give the picture back unchanged.
    bool disparityReady = false;
    cv::Mat disparity;  // 8 bits, 0 unknown
    // Of the map, and of the search that made it. No exported call hands these out.
    int32_t disparityMin = 0, disparityMax = 0;
    int32_t disparityOffset = 0, disparityRange = 0;
    int32_t faceCount = 0;
    uint32_t faceValues[16] = {};  // face codes
    FaceRect faceRects[16] = {};
    int32_t extraCount = 0;
    uint32_t extraValues[10] = {};
    FaceRect extraRects[10] = {};
    int32_t detectorCount = 0;
    uint32_t detectorValues[5] = {};
    FaceRect detectorRects[5] = {};
};

// How depth is worked out. No exported call changes these: photographs use them as they stand here.
struct DepthSettings {
    int32_t sizeClass = 0;                     // long side at most 1008, 800 or 640 for 1, 2 and 3, else 1080
    bool auxMargin = false;                    // search the second view beyond the main view's edges
    bool useTwoFocal = true;                   // false: nobody calibrated them, see depth/optional/uncalibrated.h
    int32_t stereoLevels = 3, stereoFlag = 1;  // matcher level, cost mode
    bool optionalCleanup = false, finishing = false, finishingFaceSizeCheck = true;
};

// A depth sensor's map of the main picture. No exported call fills it yet; level 4 of the matcher uses it.
struct DepthSensorMap {
    int32_t guideMode = 0;        // 0: don't use it
    uint32_t guideBoxes[8] = {};  // two boxes: left, top, right, bottom
    Buffer<uint16_t> depth16Map;  // millimetres in the low 13 bits, confidence in the top 3
    int32_t depth16Width = 0, depth16Height = 0;
};

// How the blur looks. How strong it is comes with each render.
struct BlurLook {
    int32_t highlightBand = 2;   // 0 to 5: how wide the band of bright values is that count as highlights
    int32_t highlightGain = 24;  // 0 to 255: how strongly those shine in the blur
    float blurExponent = 1.5f;   // of the curve from depth to blur
    float portraitReach = 1.5f;  // how many disc sizes from the focus the subject reaches
};

// What tells small bright spots from other bright regions (morphSwitch and render types 1 and 2).
struct SpotRule {
    int32_t lumaThreshold = 200;
    float spotSize = 0.00015f;  // of the picture's pixels
    float areaFactor = 5, maxAspect = 3, minFill = 0.35f;
    int32_t minArea = 20;
};

// Which steps a render takes. No exported call changes these: photographs use them as they stand here.
struct RenderSettings {
    int32_t renderType = 0;   // 0 the default chains, 1 and 2 the alternatives
    int32_t morphSwitch = 0;  // not 0: only small bright spots count as highlights
    // In front of the focus the blur is so many 16ths of that behind it, and at most so many tenths of the largest.
    int32_t frontGain = 13, frontCap = 6;
    int32_t intensityLimit = 100;
    SpotRule morphTuning;
    int32_t grainMode = 0, detailLimit = 3, detailRadius = 2;
    float grainSigma = 3.0f, grainSparsity = 0.0f;
    bool grainEverywhere = true;
    int32_t grainFilter = 0;
    int32_t plainLumaBlur = 0;  // not 0: disc sizes are mixed everywhere, not just around highlights
    int32_t layoutMode = 0;  // 1: plainLumaBlur doesn't count, and the blur map's edges stay as the depth map has them
    int32_t guideSmoothing = 0;
    bool quarterSize = false, fullSizeWork = false;
};

struct RefocusEngine {
    uint32_t mode = 0;  // QVX_FULL or QVX_RENDER_ONLY

    // Pools. poolWide: row bands of the pipelines and the renderer. poolSingle: what goes on beside them, which is the
    // search for the subject and the making of the bilateral solver. poolPairA: the row bands of that.
    TaskPool poolWide, poolPairA, poolSingle;

    CameraSetup camera;
    RectificationMaps maps;                 // kept while they fit the captures
    int32_t workWidth = 0, workHeight = 0;  // at which the last capture's depth was worked out
    CaptureResult capture;

    DepthSettings depthSettings;
    DepthSensorMap sensor;

    // The mask network of the depth pipelines.
    int32_t netId = -1;
    uint32_t (*netLoader)(NetRunner*) = nullptr;

    uint32_t effectMode = 0;
    BlurLook blurLook;
    RenderSettings renderSettings;
    std::shared_ptr<BokehRenderer> renderer;  // what the last render leaves for questions about it
};

// All answer QVX_BAD_ARGUMENT for a null engine.

// mode: QVX_FULL or QVX_RENDER_ONLY, else QVX_BAD_ARGUMENT; QVX_NO_MEMORY when memory or threads run out.
uint32_t bkimEngineCreate(std::unique_ptr<RefocusEngine>* out, int32_t mode);
// Drops the capture's map and the render; calibration, maps and settings stay.
uint32_t bkimEngineReset(RefocusEngine* engine);

// The working size for pictures of the cameras' shape: QVX_BAD_ARGUMENT when it has another one.
uint32_t bkimEngineSetCameraSize(RefocusEngine* engine, int32_t camWidth, int32_t camHeight, int32_t workWidth,
                                 int32_t workHeight);
uint32_t bkimEngineSetNetLoader(RefocusEngine* engine, uint32_t netId, uint32_t (*loader)(NetRunner*));
uint32_t bkimEngineSetEffectMode(RefocusEngine* engine, uint32_t mode);
