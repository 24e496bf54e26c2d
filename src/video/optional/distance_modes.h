// Other ways to measure the focus distance, for callers that link them: at the point alone, and by colour.
#pragma once

#include "video/focus_distance.h"

// bkvdDistMean in whole units, with the newest measurement's confidence as the fraction.
float bkvdDistEstimate(FocusDistContext* context, DistPoint point);

// The distance at a point of the prepared main frame from this frame alone; -1: none. Mode 1 measures at two edges near
// the point, as bkvdDistMean does, mode 0 at the point itself; others measure nothing.
float bkvdDistCombine(FocusDistContext* context, DistPoint point, uint32_t mode);

// Samples the patches of each level in colour. A patch holds its blue, green and red picture below one another. False,
// with nothing sampled, when a frame is gray.
bool bkvdDistColourPyramid(FocusDistContext* context, DistPoint point, DistPatch* templates, DistPatch* strips);

// bkvdDistCensusMatch by colour. With a gray frame the shift is 0, and the confidence stays.
float bkvdDistColourMatch(FocusDistContext* context, DistPoint point, float* confidence);
