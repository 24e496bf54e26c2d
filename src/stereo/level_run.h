// What several of the matcher's levels begin and end with.
#pragma once

#include "stereo/matcher.h"

// What a level gets. It finds result->grid in place and fills the rest.
struct LevelRun {
    ParallelEngine* pool;
    const StereoViews& views;
    const StereoLevelParams& params;
    DisparityRange range;
    StereoResult* result;
};

// What levels 2 to 5 begin with. Also fills the result's mean and texture, and makes its disparity planes.
struct PreparedViews {
    GridImage image;
    SupportArms arms;
    MatchFeatures features;
};
PreparedViews stereoPrepareViews(const LevelRun& run);

// The clean-up that levels 3 to 5 end with.
void stereoCleanDisparity(const LevelRun& run, const SupportArms& arms);
