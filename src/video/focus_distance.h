// How far away the subject is: compares a small patch around the focus point between the two views of a video frame,
// and averages the last frames.
//
//     bkvdDistCreate -> bkvdDistSetCameraInfo -> for each frame: bkvdDistPrepareFrame, bkvdDistMean
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "quorvex_velantra.h"

struct DistPoint {
    int32_t x, y;
};

// A gray patch that is sampled from a frame, and its census codes: a bit for each pixel of a 5 x 5 window, set where
// that is brighter than the window's mean. Two pixels around the rim have no code.
struct DistPatch {
    int32_t width = 0, height = 0;
    std::vector<uint8_t> pixels;
    std::vector<uint32_t> codes;
};

struct FocusDistContext {
    static constexpr int kMaxLevels = 5, kBlock = 20, kHistory = 30;

    // The first 32 floats of a RectifyCalib; working: the same for the frame's size.
    float calibration[32] = {}, working[32] = {};
    CameraImageInfo calibratedSize = {}, cameraSize = {};
    float principal[4] = {};  // main x, y, aux x, y, pixels of the full camera images

    ImageDesc main = {}, aux = {};                        // the frame pair, borrowed; without planes when there is none
    int32_t levels = kMaxLevels;                          // each samples every second pixel of the next
    float depthScale = 0;                                 // distance * disparity; set by the first measurement
    DistPatch templates[kMaxLevels], strips[kMaxLevels];  // coarsest first

    float latestConfidence = 0;
    int32_t historyCount = 0;  // oldest first
    float distances[kHistory] = {}, confidences[kHistory] = {};
};

// values: the first 32 floats of a RectifyCalib.
uint32_t bkvdDistCreate(std::unique_ptr<FocusDistContext>* out, const float* values);

// Sizes of the full camera images, which may be crops of the calibrated ones.
void bkvdDistSetCameraInfo(FocusDistContext* context, const CameraImageInfo& sizes);

// Takes a pair of equal size and pitch for the next estimate: NV12, NV21 or gray, and one of the two may be BGR24 or
// RGB24. The images stay the caller's. QVX_BAD_ARGUMENT for another pair; there is then nothing to estimate.
uint32_t bkvdDistPrepareFrame(FocusDistContext* context, const ImageDesc* main, const ImageDesc* aux);

// This frame's distance, measured at two edges near the point where there are any far enough apart; -1 without edges or
// when they disagree. Not finite when both views show the point at one place. Its confidence is left in the context.
float bkvdDistMeasureAtEdges(FocusDistContext* context, DistPoint point);

// The distance at a point of the main frame, averaged over the last 30 frames, in tenths of the calibration's unit (so
// centimetres for millimetres). Below 0 there is none: -1 nothing to compare yet, -2 unusable focal lengths, -3 no
// frame pair, -4 a point outside, -5 no context.
float bkvdDistMean(FocusDistContext* context, DistPoint point);
