// The level of a photograph.
#pragma once

#include "stereo/level_run.h"

uint32_t stereoRunLevel3(const LevelRun& run);
