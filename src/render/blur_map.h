// How strongly each pixel is to be blurred, from the depth map and the focus.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "render/work_image.h"

struct BokehRenderer;

// Blur values run from 1 to top; up to start a pixel stays sharp. Between them lie the disc sizes.
struct BlurRange {
    int start = 0, top = 0;
    int32_t discs = 1;

    float step() const { return step(discs); }  // blur values from one disc size to the next
    float step(int32_t count) const { return float(top - start) / float(count); }
};

struct BlurMap {
    WorkImage blur;  // on the heap: it outlives the render as the alpha matte
    BlurRange range;
    // What the pixel weights are made from. The ramp is 127 at the focus and well in front of it, and falls to 0
    // behind; the complement is 126 at the focus, and falls with blur.
    WorkImage ramp, complement;
};

// At the working size. focus: a value of depthMap. discs: how many disc sizes the blur will have.
BlurMap bokehBuildBlurMap(const BokehRenderer& r, int focus, int32_t discs);
