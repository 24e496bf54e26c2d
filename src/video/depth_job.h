// The depth job: works out the scene's depth beside the frames.
#pragma once

#include "video/video_engine.h"

// A task for the engine's job pool; the argument is the engine. Fills its back map from its job pair and stores the
// result; QVX_VIDEO_NO_MATCH when the views can't be rectified.
void bkvdDepthTask(void* engine);

// The range of a gray image without the permille (at most 100) lowest and highest of every fourth pixel. An image
// with a single row or column gives low 255 and high 0.
void bkvdHistPercentileRange(const ImageDesc* gray, int32_t* low, int32_t* high, int32_t permille);
