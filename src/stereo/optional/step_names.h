// Another name for one of the matcher's steps.
#pragma once

#include "stereo/regions.h"

inline constexpr auto stereoArmAggregate = stereoRegionTexture;
