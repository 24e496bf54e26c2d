// How far a pixel's surface reaches: from every pixel four arms grow while the colour stays close to its own.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Pixels that an arm covers beyond its own one; 0 is an empty arm. Arms end at the image's edges.
struct SupportArms {
    cv::Mat_<uint8_t> left, right, up, down;
};

// A colour distance is the largest difference of the three channels. Every limit is the first value that stops an
// arm.
struct SupportArmRule {
    int edge;  // between a pixel of the arm and the next one; 256 for none
    int near;  // between the arm's own pixel and one up to nearLength away
    int far;   // the same beyond nearLength
    int nearLength;
    int length;  // an arm is shorter than this; at most 256
};

// channels: three planes of one size.
SupportArms growSupportArms(ParallelEngine* pool, const cv::Mat_<uint8_t> channels[3], const SupportArmRule& rule);
