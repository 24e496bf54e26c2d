// Follows points from one view into the other: pyramidal Lucas-Kanade.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "calib/flow_pyramid.h"
#include "platform/task_pool.h"

struct LkParams {
    cv::Size winSize{21, 21};  // at most 64 high
    cv::TermCriteria criteria{cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 30, 0.01};
    double minEigThreshold = 1e-4;  // weaker texture counts as flat
    bool useInitialFlow = false;    // nextPts holds a first guess
    bool minEigenvalues = false;    // err gets each point's texture strength instead of its error
};

// Points are in pixels of level 0. status: 1 where a point was found again. err (null: none): mean difference between
// the two windows in gray levels; only valid where status is 1. Both pyramids have to be built for a window at least
// as large as winSize.
void caliTrackPyrLK(ParallelEngine* pool, const FlowPyramid& prevImg, const FlowPyramid& nextImg,
                    const std::vector<cv::Point2f>& prevPts, std::vector<cv::Point2f>& nextPts,
                    std::vector<uint8_t>& status, std::vector<float>* err, const LkParams& params = {});
