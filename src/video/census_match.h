// One measurement of the focus distance: by how many pixels a patch is shifted between the views.
#pragma once

#include "video/focus_distance.h"

// The shift at a point of the prepared main frame, in whole pixels, and how clearly it beats its neighbours (0: not at
// all).
float bkvdDistCensusMatch(FocusDistContext* context, DistPoint point, float* confidence);

// The same for patches that are sampled already, coarsest level first. Fills their codes.
float bkvdDistSearchLevels(DistPatch* templates, DistPatch* strips, int32_t levels, float* confidence);

// Fills the patch's codes.
void bkvdDistCensus(DistPatch* patch);

// Compares the template with the strip at `count` shifts from `first` on. Fills their costs and returns the index of
// the smallest. Behind a row's end the strip goes on with its next row.
int32_t bkvdDistHammingSearch(const DistPatch& block, const DistPatch& strip, int32_t count, int32_t first,
                              int32_t* costs);
