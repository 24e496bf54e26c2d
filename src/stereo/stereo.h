// Depth by comparing two views: finds for every pixel of the rectified main view how far it is shifted in the
// second view, with a confidence. This is all that other folders need of the matcher.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "engine/records.h"
#include "platform/task_pool.h"

// What the matcher searches, and on which grid: grid rows = (rows / yDiv) * yMul, columns alike.
struct StereoLevelParams {
    int32_t level;           // 1 to 5: which chain of passes runs; photographs use 3
    int32_t costMode;        // 1 census; 2, 3, 7 and 8 are the alternatives
    int32_t minDisparity;    // whole pixels; the stage sets it and the next one from its bounds
    int32_t numDisparities;  // at most 128
    int32_t yDiv, yMul, xDiv, xMul;
};

// 2 for a null record, 3 for a level outside 1 to 5; the record is untouched then.
uint32_t stereoInitLevelParams(StereoLevelParams* p, int32_t level);

// Bytes of working memory to reserve for a stage on H rows x W columns.
uint32_t stereoQueryWorkSize(int32_t H, int32_t W, const StereoLevelParams* p);

// Everything the stage reads and writes. Images and maps are headers over the caller's memory; rows may be padded.
struct StereoStageArgs {
    ParallelEngine* pool = nullptr;  // null: all work on the calling thread
    StereoLevelParams* p = nullptr;  // gets the searched range

    cv::Mat main;        // luma, CV_8UC1, H x W
    cv::Mat mainChroma;  // CV_8UC2, half size, V before U
    cv::Mat second;      // luma of the second view, CV_8UC1; may be larger than the main view
    cv::Rect roi;        // where the main view lies in the second view's plane; its size is W x H

    int32_t minDisparity = 0, maxDisparity = 0;  // the self-calibration's bounds, pixels
    SelfCalibMatch* matches = nullptr;           // compacted in place
    int32_t matchCount = 0;

    const ValidSpan* rowSpans = nullptr;  // H entries; stage B only

    // Maps of the main view's size, allocated by the caller.
    cv::Mat dispMap;     // CV_8UC1: 0 no data, small near, 255 far; checked and cleaned
    cv::Mat rawDispMap;  // CV_8UC1: the same before the checks
    cv::Mat confMap;     // CV_32SC1: 0 to 16384
    cv::Mat textureMap;  // CV_8UC1: 0 to 31

    int32_t numDisparitiesOut = 0;  // disparities searched: one pixel is 255 / numDisparitiesOut steps of the maps
    int32_t shiftOut = 0;           // the smallest one searched is -shiftOut

    // The depth sensor's guide, read at level 4 only.
    double K = 1000.0, offset = 0.0;  // disparity = K / range + offset
    bool guideUsable = false;
    int32_t guideMode = 0;
    uint32_t guideBoxes[8] = {};
    int32_t orientation = 0;             // degrees
    cv::Mat guideRange, guideDisparity;  // CV_8UC1
    BoxList faces = {};
};

// Stage A serves captures held at a right angle, B all others: it looks only at the valid span of each row when it
// judges the range. 0; 2 a bad level, or images, maps or roi that don't fit each other; 4 out of memory. After a
// failure the maps may be partly written.
uint32_t stereoStageA(StereoStageArgs& args);
uint32_t stereoStageB(StereoStageArgs& args);

// The depth sensor's map (engine->depth16Map: millimetres in the low 13 bits, confidence in the top 3) as a guide
// for level 4. Run in this order; no exported call fills the map yet.
struct RefocusEngine;

// Sets guideUsable: there is a guide mode, and at least a tenth of the map is measured.
void stereoCheckDepth16(RefocusEngine* engine);

// Range (units of 32 mm) and confidence in the rectified working frame, turned by `orientation`. Both outputs: CV_8UC1
// of the sensor map's size, rows and columns exchanged for 90 and 270. 3 for another orientation.
uint32_t stereoPrepareDepthGuide(RefocusEngine* engine, cv::Mat* rangeOut, cv::Mat* confOut, int32_t orientation);

// Warps both maps in place by a homography of the W x H image. 4, or 5 when it moves too far.
uint32_t stereoWarpGuideMaps(RefocusEngine* engine, int32_t W, int32_t H, const cv::Mat& homography, cv::Mat* map1,
                             cv::Mat* map2);

// Turns the range map into the disparities that the sensor expects (guideOut, CV_8UC1 of its size, above the smallest
// one searched), using the matches to find K and offset for StereoStageArgs.
void stereoGuideDisparity(RefocusEngine* engine, const cv::Mat& range, int32_t H, int32_t W,
                          const SelfCalibMatch* matches, int32_t count, int32_t minDisparity, int32_t maxDisparity,
                          int32_t* shiftOut, int32_t* numDisparitiesOut, cv::Mat* guideOut, double* K, double* offset);
