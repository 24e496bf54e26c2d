// Decides the working size of a capture and has its rectification maps made, once for as long as they fit.
#pragma once

#include "still/refocus_engine.h"

// Set the engine's working size for pictures of these sizes and make its maps for captures held at a right angle (A)
// or at any other one (B), unless it has them. QVX_BAD_ARGUMENT without a calibration or for too small pictures;
// QVX_NO_MEMORY; QVX_NOT_READY when the orientation (B) doesn't bring the baseline close to a right angle.
uint32_t dispRectifySetupA(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation);
uint32_t dispRectifySetupB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation);

// An even-sized fraction 1 / n of a picture whose long side is at most 1080, or 1008, 800 or 640 for size class 1, 2 or
// 3: the working size when the camera's settings give none that fits.
cv::Size dispDeriveWorkingSize(int32_t sizeClass, int32_t width, int32_t height);
