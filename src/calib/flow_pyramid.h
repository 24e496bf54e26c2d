// Ever smaller copies of a view, each with a margin, for following points from coarse to fine.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/memory.h"

// A gray picture that goes on beyond its edges, mirrored without the edge row or column itself.
struct FlowLevel {
    const uint8_t* data;  // pixel (0, 0)
    int32_t stride, width, height;
};

struct FlowPyramid {
    std::vector<FlowLevel> levels;  // the view itself, then half the size each time
    Buffer<uint8_t> memory;
};

// Levels 0 to maxLevel, except those that are no larger than the window (in pixels) in width or height. Windows of
// that size that touch a level can be read without looking at its edges.
FlowPyramid caliBuildFlowPyramid(const uint8_t* image, int32_t stride, int32_t width, int32_t height,
                                 int32_t windowSize, int32_t maxLevel);
