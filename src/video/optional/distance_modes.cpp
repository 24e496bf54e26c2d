// Colour patches are three gray ones below one another, so that the gray search serves them too.
#include "video/optional/distance_modes.h"

#include <cmath>

#include "platform/numeric.h"
#include "video/census_match.h"
#include "video/rectified_patches.h"

namespace {

enum Channel { Blue, Green, Red };

template <Channel channel>
void readChannel(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    bkvdDistReadGray(frame, x, y, count, out);
    for (int i = 0; i < count; ++i) {
        const int column = saturateToInt<int>(x[i]), row = saturateToInt<int>(y[i]);
        if (column < 0 || row < 0 || column >= frame.width - 1 || row >= frame.height - 1) continue;
        const uint8_t* chroma = frame.plane[1] + int64_t(row / 2) * frame.pitch[1] + column / 2 * 2;
        const int v = chroma[0] - 128, u = chroma[1] - 128;
        const int more = channel == Blue    ? 177 * u / 100
                         : channel == Green ? -(71 * v / 100) - 34 * u / 100
                                            : 140 * v / 100;
        out[i] = clampToByte(out[i] + more);
    }
}

void append(const DistPatch& channel, DistPatch* patch) {
    patch->width = channel.width;
    patch->height += channel.height;
    patch->pixels.insert(patch->pixels.end(), channel.pixels.begin(), channel.pixels.end());
    patch->codes.resize(patch->pixels.size());
}

}  // namespace

float bkvdDistCombine(FocusDistContext* context, DistPoint point, uint32_t mode) {
    float distance = -1;
    if (mode == 1) distance = bkvdDistMeasureAtEdges(context, point);
    if (mode == 0) {
        const float disparity = bkvdDistCensusMatch(context, point, &context->latestConfidence);
        distance = context->depthScale / disparity;
    }
    return std::isfinite(distance) ? distance : -1;
}

bool bkvdDistColourPyramid(FocusDistContext* context, DistPoint point, DistPatch* templates, DistPatch* strips) {
    for (const ImageDesc* frame : {&context->main, &context->aux})
        if (frame->format != PIXFMT_NV21 || !frame->plane[1]) return false;
    for (int level = 0; level < context->levels; ++level) templates[level] = strips[level] = {};
    for (DistReadRow read : {readChannel<Blue>, readChannel<Green>, readChannel<Red>}) {
        bkvdDistRectifyPyramid(context, point, read);
        for (int level = 0; level < context->levels; ++level) {
            append(context->templates[level], &templates[level]);
            append(context->strips[level], &strips[level]);
        }
    }
    return true;
}

float bkvdDistColourMatch(FocusDistContext* context, DistPoint point, float* confidence) {
    DistPatch templates[FocusDistContext::kMaxLevels], strips[FocusDistContext::kMaxLevels];
    if (!bkvdDistColourPyramid(context, point, templates, strips)) return 0;
    return bkvdDistSearchLevels(templates, strips, context->levels, confidence);
}
