// Depth by comparing two views: finds for every pixel of the rectified main view how far it is shifted in the
// second view, with a confidence. This is all that other folders need of the matcher.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "calib/records.h"
#include "platform/task_pool.h"
#include "stereo/level_params.h"

struct SensorGuide;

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
    cv::Mat confMap;     // CV_32SC1: 0 to 16384
    cv::Mat rawDispMap;  // CV_8UC1: dispMap before the checks; empty when nobody asks for it
    cv::Mat textureMap;  // CV_8UC1: 0 to 31

    int32_t numDisparitiesOut = 0;  // disparities searched: one pixel is 255 / numDisparitiesOut steps of the maps
    int32_t shiftOut = 0;           // the smallest one searched is -shiftOut

    const SensorGuide* guide = nullptr;  // what a depth sensor expects, see optional/depth_guide.h
};

// Whether a place of dispMap and confMap was matched surely. A perfect match has confidence 0, as places without data.
// Without branches, so that loops over it are vectorised.
inline bool stereoMatchedSurely(uint8_t disparity, int32_t confidence) {
    return (confidence > 8192) | ((disparity > 0) & (confidence == 0));
}

// Stage A serves captures held at a right angle, B all others: it looks only at the valid span of each row when it
// judges the range. QVX_BAD_ARGUMENT for a bad level, or images, maps or roi that don't fit each other; QVX_NO_MEMORY.
// After a failure the maps may be partly written.
uint32_t stereoStageA(StereoStageArgs& args);
uint32_t stereoStageB(StereoStageArgs& args);
