// From two views to disparities: takes out what the calibration left over, then matches.
#pragma once

#include <opencv2/core.hpp>

#include "still/refocus_engine.h"

struct SensorView;

// A rectified pair in working orientation.
struct RectifiedViews {
    cv::Mat luma, chroma, second;  // the second view's luma
    cv::Point offset;              // where the main view lies in the second one, which may be larger
    cv::Mat valid;                 // 0 where the main view has no picture; empty when it has one everywhere
};

// What the matching finds, in the geometry of the main view.
struct MatchedMaps {
    cv::Mat disparity, confidence;
    // Only on demand: disparities before the matcher's checks, and how much texture it had to go by.
    cv::Mat rawDisparity, texture;
    int32_t disparityOffset = 0, disparityRange = 0;  // the smallest disparity searched is -offset; how many were
};

// Turns the views in place until their rows meet. sensor: what a depth sensor shows, see optional/depth_sensor.h.
// QVX_NO_MEMORY, or QVX_NOT_READY when the views can't be brought together.
uint32_t dispMatchViews(const RefocusEngine& engine, RectifiedViews& views, SensorView& sensor, bool wantRaw,
                        MatchedMaps* out);
