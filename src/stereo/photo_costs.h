// The aggregated costs of a photograph: census comparison and the mean over support regions in one go, so that the
// raw costs never leave the cache.
#pragma once

#include "core/support_arms.h"
#include "stereo/features.h"
#include "stereo/stripes.h"

// The same costs as stereoCostVolume followed by stereoCrossAggregate, for features of 24 bits without slopes, on a
// grid that holds every column.
stripes::Volume stereoPhotoCosts(ParallelEngine* pool, const MatchFeatures& features, const SupportArms& arms,
                                 const DisparityRange& range);
