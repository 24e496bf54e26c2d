// Photographs from cameras without calibration data, as if these stood side by side and looked the same way.
#pragma once

#include "depth/pipeline.h"

// dispRunPipeline for captures held at a right angle; QVX_BAD_ARGUMENT for others. The request's view angle gives the
// focal length. The engine's own calibration, if any, stays.
uint32_t dispRunUncalibrated(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                             const DisparityRequest* request);
