// From two views to disparities: takes out what the calibration left over, then matches.
#pragma once

#include <opencv2/core.hpp>

#include "still/refocus_engine.h"

struct SensorView;

struct MatchViewsArgs {
    RefocusEngine* engine = nullptr;
    bool anyAngle = false;  // pipeline B: only part of each row is valid

    cv::Size picture;     // the main picture as it came, pixels

    // In working orientation, without row padding. The second view may be larger than the main one, which lies at
    // `offset` in it (pipeline A).
    cv::Mat luma, chroma, secondView;
    cv::Point offset;
    cv::Mat valid;  // pipeline B: 0 where the main view has no picture

    SensorView* sensor = nullptr;  // what a depth sensor shows, see optional/depth_sensor.h

    // Results in the geometry of luma; `candidate` and `support` are made only on demand.
    bool wantCandidates = false;
    cv::Mat disparity, confidence, candidate, support;
    int32_t disparityOffset = 0, disparityRange = 0;  // the smallest disparity searched is -offset; how many were
};

// 2 for views that don't fit, 4 when memory runs out, 5 when the views can't be brought together.
uint32_t dispMatchViews(MatchViewsArgs& args);
