// Runs of networks that the library doesn't carry, and the hints that some of them take.
#pragma once

#include "nets/net_runner.h"

// As runner_types.h says for the id. Plane 1 of the scores is the person, as in the carried ones.
uint32_t runOtherNet(NetRunner& runner, const uint8_t* picture, float* scores);

// Makes the mask where the scores mean something of their own, and answers true.
bool maskOfOtherNet(int32_t netId, const float* scores, size_t count, uint8_t* out);

uint32_t netRunnerSetThreadNum(NetRunner* runner, int32_t n);

struct RegionList {
    int32_t count;
    FaceRect* rects;
};
// At most 10 rectangles in network input pixels; more leave the regions as they were.
uint32_t netRunnerSetRegions(NetRunner* runner, const RegionList* regions);
uint32_t netRunnerFillRegionMask(const FaceRect* rects, int32_t width, int32_t height, int32_t count, uint8_t* mask);
// Copies a mask of an earlier run or frame.
uint32_t netRunnerPrepareWorkImage(NetRunner* runner, const uint8_t* data, int32_t pitch);
