// The levels that only other settings than a photograph's reach: level1.cpp to level5.cpp.
#pragma once

#include "stereo/level_run.h"

uint32_t stereoRunLevel1(const LevelRun& run);
uint32_t stereoRunLevel2(const LevelRun& run);
// With a depth sensor's map.
uint32_t stereoRunLevel4(const LevelRun& run, DepthGuide* guide);
uint32_t stereoRunLevel5(const LevelRun& run);
