// Decides the working size of a capture and has its rectification maps made, once for as long as they fit.
#pragma once

#include "still/refocus_engine.h"

// Level captures keep their geometry (set-up A): their orientation is a right angle, and brings the cameras side by
// side as far as the calibration knows. Others (B) are turned until they lie so.
bool dispIsLevel(const CameraSetup& camera, cv::Size main, int32_t orientation);

// Set the engine's working size for pictures of these sizes and make its maps for level captures (A) or for all others
// (B), unless it has them. QVX_BAD_ARGUMENT without a calibration or for too small pictures; QVX_NO_MEMORY;
// QVX_NOT_READY when the orientation (B) leaves the cameras far from side by side.
uint32_t dispRectifySetupA(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation);
uint32_t dispRectifySetupB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation);

// An even-sized fraction 1 / n of a picture whose long side is at most 1080, or 1008, 800 or 640 for size class 1, 2 or
// 3: the working size when the camera's settings give none that fits.
cv::Size dispDeriveWorkingSize(int32_t sizeClass, int32_t width, int32_t height);
