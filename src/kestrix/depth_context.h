// The estimator's state, shared by everything in this folder.
//
// Two threads meet here. The caller's thread runs every kxDepth... function; the worker thread runs one depth job at
// a time. From launch to jobFinished a job owns the fields under "The job" and nobody else touches them; the worker
// reads nothing of the rest but sizes and tables that only change while no job runs. So faces, resets and new frames
// may come at any moment.
//
// Sizes: the main size is the camera's frame; the work size that of the map the caller gets; the rectified size that
// of the calibrated, rectified view. All matching planes have the job size, which is the rectified size.
// Planes have no row padding.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "calib/rectify_calib.h"
#include "kestrix/matrix3.h"
#include "platform/image_desc.h"
#include "platform/task_pool.h"

constexpr int32_t kKxMaxFaces = 16;
constexpr int32_t kKxMostDisparities = 64;  // the widest search of a job
constexpr int32_t kKxNetworkSide = 160;
constexpr uint8_t kKxNoDepth = 200;  // of a map

// Disparities rise with nearness, or fall where turned frames put the second camera on the other side. Infinity is at
// 0.
constexpr int32_t kxNearSign(int32_t quarterTurns) { return quarterTurns % 3 == 0 ? 1 : -1; }

struct NetRunner;
struct KxWorkerScratch;  // buffers that the depth worker keeps from job to job

// What a job was launched with: copies of all that the caller may change while it runs.
struct KxJobInput {
    int32_t disparityMin = 0, disparityMax = 0;  // main x - aux x, both inclusive: 16, 32, 48 or 64 values
    int32_t quarterTurns = 0;                    // clockwise, 0 .. 3
    uint32_t mode = 0;
    float shiftX = 0, shiftY = 0;  // how far the picture moved since the frame of the previous job's map, job pixels
    float newMapShare = 0.1f;      // weight of the new map in the temporal blend
    bool restart = true;           // first job after creation or a reset: nothing to blend with

    // The faces in view whose people the network looks for, in job pixels. None when this job matches, or had to.
    FaceRect faces[kKxMaxFaces] = {};
    int32_t faceValues[kKxMaxFaces] = {};
    int32_t faceCount = 0;
    int32_t focusX = -1, focusY = -1;  // job pixels; below 0: not known
};

// What brings the two views row to row, and where to search then.
struct KxRectification {
    KxMatrix3 mainHomography = KxMatrix3::Identity(), auxHomography = KxMatrix3::Identity();  // rectified to job pixels
    int32_t disparityMin = 0, disparityMax = 0;
    float auxScale = 1;  // of the second view relative to the main one
};

struct KxDepthContext : KxRectification {
    uint32_t mode = 0;  // 0: rectify once and keep it. 1: every frame, with larger maps

    // ---- Sizes ----
    int32_t mainWidth = 0, mainHeight = 0, auxWidth = 0, auxHeight = 0;
    int32_t workWidth = 0, workHeight = 0;
    int32_t rectifiedWidth = 0, rectifiedHeight = 0;
    int32_t jobWidth = 0, jobHeight = 0;
    bool hasOwnShape = false;  // the rectified view has a shape of its own, and its map is warped back
    // It is also much larger or smaller than the work size.
    bool hasOwnSize() const {
        return std::max(std::abs(rectifiedWidth - workWidth), std::abs(rectifiedHeight - workHeight)) >= 30;
    }

    // ---- The job ----
    std::atomic<uint32_t> jobFinished{1};  // 0 while a job runs; the worker's last write
    KxJobInput job;
    std::vector<uint8_t> mainJobPlane, auxJobPlane;  // gray, job size
    ImageDesc mainWorkColour = {};                   // job size, three bytes a pixel; one for gray frames
    std::vector<uint8_t> mainWorkColourPixels;
    std::vector<uint8_t> jobMap;   // the result, job size
    bool jobLackedMemory = false;  // and left the result as it was
    // Memory of the temporal blend, one entry (colour: three bytes) a block; valid once a job has filled it.
    std::vector<uint8_t> previousBlockMap, previousBlockColour;
    bool previousBlocksSeeded = false;
    std::shared_ptr<KxWorkerScratch> workerScratch;
    NetRunner* personNet = nullptr;  // null: always match

    // ---- Fixed while a job runs ----
    int32_t blockWidth = 2, blockHeight = 2;            // a cell of the matching grid, job pixels
    int32_t mainOffsets[25] = {}, auxOffsets[25] = {};  // of the 5 x 5 neighbours in a job plane, row by row
    std::vector<uint8_t> validMask;                     // rectified size; 255 where the maps point into the frame

    // ---- Calibration and rectification ----
    RectifyCalib camera = {};
    uint64_t distortionFlag = 0;
    float mainDistortion[11] = {}, auxDistortion[11] = {};
    int32_t rectifiedDegrees = 0;                                 // how far the calibration turns the second view
    int32_t quarterTurns = 0;                                     // as the job's
    std::vector<float> mainBaseX, mainBaseY, auxBaseX, auxBaseY;  // rectified pixel to camera frame
    std::vector<float> mainJobX, mainJobY, auxJobX, auxJobY;      // job pixel to camera frame
    std::vector<float> warpX, warpY;                              // work pixel to rectified image, if hasOwnShape

    uint64_t rectifyFlag = 1;  // 1: the next frame measures the rectification
    // The best one so far; at first the views as they are, and disparities of -20 to 20.
    struct Kept : KxRectification {
        float score;  // pixels; rises with age
    } kept = {{KxMatrix3::Identity(), KxMatrix3::Identity(), -20, 20, 1}, 100000.0f};

    // ---- Frames and the map that is carried along. Positions: accumulated picture shift, job pixels ----
    ImageDesc *mainInput = nullptr, *auxInput = nullptr;  // only during kxDepthProcess
    uint64_t firstFrame = 1;                              // the next frame waits for its job
    int32_t taskId = -1;
    float newMapShare = 0.1f;
    struct Position {
        float x = 0, y = 0;
    } framePosition, mapFramePosition, launchPosition;
    std::vector<uint8_t> mapFrameMap, carriedMap, mapFrameLuma, launchLuma, luma;  // job size; luma: of this frame
    FaceRect mapFrameFace = {};  // job pixels; the first one, if the network made that map, else empty

    FaceRect faces[kKxMaxFaces] = {};
    int32_t faceValues[kKxMaxFaces] = {};
    int32_t faceCount = -1;
    int32_t focusX = -1, focusY = -1;  // main-frame pixels; outside: none

    // ---- Output ----
    ImageDesc disparityImage = {};  // gray, work size
    std::vector<uint8_t> disparityPixels;

    TaskPool pool;  // one worker; last, so that it ends before anything it uses
};
