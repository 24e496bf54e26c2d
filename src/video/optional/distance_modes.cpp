// Colour patches are three gray ones below one another, so that the gray search serves them too.
#include "video/optional/distance_modes.h"

#include <algorithm>
#include <cmath>

#include "video/census_match.h"
#include "video/optional/frame_colours.h"

namespace {

void append(const DistPatch& channel, DistPatch* patch) {
    patch->width = channel.width;
    patch->height += channel.height;
    patch->pixels.insert(patch->pixels.end(), channel.pixels.begin(), channel.pixels.end());
    patch->codes.resize(patch->pixels.size());
}

}  // namespace

float bkvdDistEstimate(FocusDistContext* context, DistPoint point) {
    const float mean = bkvdDistMean(context, point);
    return mean > 0 ? std::floor(mean) + std::min(context->latestConfidence, 0.99f) : mean;
}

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
    if (!hasColours(context->main) || !hasColours(context->aux)) return false;
    for (int level = 0; level < context->levels; ++level) templates[level] = strips[level] = {};
    for (DistReadRow read : kReadColour) {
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
