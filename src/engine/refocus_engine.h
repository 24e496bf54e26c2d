// The still-image engine behind a handle: settings, calibration, and what one capture leaves for the next
// call. Data and its release only; the image work is the stations'.
#pragma once

#include <memory>
#include <opencv2/core.hpp>

#include "engine/records.h"
#include "platform/task_pool.h"

struct BilateralSolver;  // depth/
struct BokehRenderer;    // render/

// What the rectification maps were made for. Maps with another key are made again.
struct RectMapKey {
    int32_t pipeline = 0;     // 0 none, 1 set-up A, 2 set-up B
    int32_t orientation = 0;  // the request's, for set-up B; 0 for A
    int32_t mainWidth = 0, mainHeight = 0, auxWidth = 0, auxHeight = 0;
    int32_t workWidth = 0, workHeight = 0;  // as requested, before the set-up rounds or derives them
    uint32_t calibrationStamp = 0;
    bool operator==(const RectMapKey& o) const {
        return pipeline == o.pipeline && orientation == o.orientation && mainWidth == o.mainWidth &&
               mainHeight == o.mainHeight && auxWidth == o.auxWidth && auxHeight == o.auxHeight &&
               workWidth == o.workWidth && workHeight == o.workHeight && calibrationStamp == o.calibrationStamp;
    }
};

// Render settings that nothing changes at run time; the renderer takes them over when it is made.
struct RenderSettings {
    int32_t renderType = 0;  // 0 the default chains, 1 and 2 the alternatives
    int32_t morphSwitch = 0;
    int32_t frontGain = 13, frontCap = 6;
    int32_t intensityLimit = 100;
    int32_t tuningBase = 5, tuningScale = 15, tuningCount = 20;
    float tuningA = 5.0f, tuningB = 3.0f, tuningC = 0.35f;
    int32_t grainMode = 0, detailLimit = 3, detailRadius = 2;
    float grainSigma = 3.0f, grainSparsity = 0.0f;
    bool grainEverywhere = true;
    int32_t grainFilter = 0;
    int32_t plainLumaBlur = 0, layoutMode = 0, guideSmoothing = 0;
    bool quarterSize = false, fullSizeWork = false;
    int32_t type12Params[2] = {0, 0};
};

struct RefocusEngine {
    uint32_t mode = 0;  // QVX_FULL or QVX_RENDER_ONLY

    // Pools. poolWide: row bands of the pipelines and the renderer. poolPairA: the bilateral solver's grid
    // bands. poolPairB: the depth sensor's maps. poolSingle: the solver task.
    TaskPool poolWide, poolPairA, poolPairB, poolSingle;

    // The two borrowed images of the running disparity call.
    const ImageDesc* mainImage = nullptr;
    const ImageDesc* auxImage = nullptr;

    // Working images (full engines only; kept between captures so that their pages stay warm).
    enum { GuideColor, GuideLuma, GuideChroma, SecondView, RectLuma, RectChroma, RectSecondView, WorkCount };
    cv::Mat work[WorkCount];
    cv::Mat workExtra;  // the subject mask

    // The last capture's map (8 bits, 0 unknown) and what belongs to it.
    bool disparityReady = false;
    cv::Mat disparity;
    int32_t disparityMin = 0, disparityMax = 0;
    int32_t disparityOffset = 0, disparityRange = 0;
    int32_t faceCount = 0;
    uint32_t faceValues[16] = {};  // orientation codes 1 to 4
    FaceRect faceRects[16] = {};
    int32_t extraCount = 0;
    uint32_t extraValues[10] = {};
    FaceRect extraRects[10] = {};
    int32_t detectorCount = 0;
    uint32_t detectorValues[5] = {};
    FaceRect detectorRects[5] = {};
    float subjectMargin[2] = {0, 0};  // vertical, horizontal; fractions of the subject's box
    std::shared_ptr<BilateralSolver> solver;
    std::shared_ptr<BokehRenderer> renderer;

    // The mask network of the depth pipelines.
    int32_t netId = -1;
    void* netLoader = nullptr;

    // Calibration. Maps are always built from caliRecord; the set-up writes the record adapted to the
    // working image into caliRecordCopy.
    bool calibrated = false;
    CaliRecord caliRecord = {};
    CaliRecord caliRecordCopy = {};
    bool rectifyParamsSet = false;
    RectifyParams rectifyParams = {};
    bool distortionEnabled = false;
    float mainDistortion[11] = {}, auxDistortion[11] = {};  // percent at tenths of the half diagonal
    bool distModelTables = false;
    int32_t distTableFirstMain = 9, distTableFirstAux = 8;
    uint32_t calibrationStamp = 0;  // raised by every accepted calibration or distortion set

    // Rectification maps: six f32 planes of positions, two u8 validity masks (pipeline B).
    enum { MainMapX, MainMapY, AuxMapX, AuxMapY, BackMapX, BackMapY, MainValidMask, AuxValidMask, MapCount };
    cv::Mat rectMaps[MapCount];
    bool mapsReady = false;
    RectMapKey mapsKey;
    int32_t snappedAngle = 0;  // 0, 90, 180 or 270, from set-up B
    Buffer<ValidSpan> resultRowSpans, resultColSpans;

    // Sizes. The canvas is the second view's; it differs from the working size only in pipeline B or with
    // auxMargin.
    int32_t workWidth = 0, workHeight = 0;
    int32_t requestedWorkWidth = 0, requestedWorkHeight = 0;  // as QVX_BKIM_SetCameraImageInfo gave them
    int32_t canvasWidth = 0, canvasHeight = 0;
    bool auxMargin = false;
    int32_t auxOffsetX = 0, auxOffsetY = 0;
    int32_t sizeClass = 0;  // uncalibrated long-side limit: 1, 2, 3 for 1008, 800, 640, else 1080

    // Stereo settings and the depth sensor's map, which no exported call fills yet.
    int32_t stereoLevels = 3, stereoFlag = 1;  // matcher level, cost mode
    int32_t guideMode = 0;
    bool guideUsable = false;
    uint32_t guideBoxes[8] = {};
    Buffer<uint16_t> depth16Map;
    int32_t depth16Width = 0, depth16Height = 0;
    double guideScale = 0, guideOffset = 0;

    // Depth clean-up switches; the shipped settings.
    bool optionalCleanup = false, finishing = false, finishingFaceSizeCheck = true;

    // Render settings, and what the renderer last built its tables for.
    int32_t blurLevel = 3, intensity = 64;
    int32_t appliedLevel = 0, appliedIntensity = 0;
    uint32_t effectMode = 0;
    int32_t appliedEffectMode = -1;
    float strength = 1.8f;  // exponent of the blur curve
    float scale = 1.0f;     // threshold factor of the portrait mask
    RenderSettings renderSettings;
};

// All answer 2 for a null engine.

// mode: QVX_FULL or QVX_RENDER_ONLY, else 2; 4 when memory or threads run out, with nothing left.
uint32_t bkimEngineCreate(std::unique_ptr<RefocusEngine>* out, int32_t mode);
// Drops the capture; calibration, maps and settings stay.
uint32_t bkimEngineReset(RefocusEngine* engine);
// The clean-up at the start of every render: all but the disparity map and its faces goes.
uint32_t bkimEngineEndCall(RefocusEngine* engine);

uint32_t bkimEngineSetCalibration(RefocusEngine* engine, const CaliRecord* record, uint32_t size);
uint32_t bkimEngineSetRectifyParams(RefocusEngine* engine, int32_t code, int32_t mainCamWidth, int32_t mainCamHeight,
                                    int32_t auxCamWidth, int32_t auxCamHeight, const double extra[3], float mainScale,
                                    float auxScale);
uint32_t bkimEngineSetDistortion(RefocusEngine* engine, const float* mainCoef, const float* auxCoef);
uint32_t bkimEngineEnableDistortion(RefocusEngine* engine, uint64_t flag);
uint32_t bkimEngineSetCameraSize(RefocusEngine* engine, int32_t camWidth, int32_t camHeight, int32_t workWidth,
                                 int32_t workHeight);
uint32_t bkimEngineSetNetLoader(RefocusEngine* engine, uint32_t netId, void* loader);
uint32_t bkimEngineSetBlurLevel(RefocusEngine* engine, int32_t level, int32_t intensity);
uint32_t bkimEngineSetEffectMode(RefocusEngine* engine, uint32_t mode);
uint32_t bkimEngineSetStrength(RefocusEngine* engine, float value);
uint32_t bkimEngineSetScale(RefocusEngine* engine, float value);
