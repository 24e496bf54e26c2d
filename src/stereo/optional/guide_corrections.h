// Corrections of a finished disparity map by the depth sensor.
#pragma once

#include "stereo/optional/depth_guide.h"

// Looks at cells without texture and range, which can't be near: of bright areas the nearest are dropped, and near
// white ones around people go to the far end.
void stereoGuideFill(StereoResult* result, const DepthGuide& guide, const DisparityRange& range);

// Flattens the map when sensor and map agree that the scene is flat; else moves cells that contradict the sensor to
// its disparity, where it covers nearly everything.
void stereoGuideSnap(StereoResult* result, const DepthGuide& guide, const DisparityRange& range);
