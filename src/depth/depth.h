// From two photographs of one moment to the depth map of the main one.
//
// The map stays in the engine (`disparity`, with its range, offset and faces): 8 bits a pixel at the working
// size and in the main picture's orientation, 0 where nothing is known, near things darker than far ones.
#pragma once

#include "engine/refocus_engine.h"

// Works out the map for a capture taken at 0, 90, 180 or 270 degrees (A) or at any other angle (B). The engine
// must be QVX_FULL and calibrated. The images are both NV21 or both NV12.
//
// Answers 1 for an engine that only renders, 2 for arguments that don't fit, 4 when memory runs out, 5 when the
// views can't be brought together, else the status of the stage that failed. After a failure the engine holds an
// all-zero map that counts as ready, so that a later render gives the picture back unchanged. The engine stays
// usable in every case.
uint32_t dispRunPipelineA(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                          const DisparityRequest* request);
uint32_t dispRunPipelineB(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                          const DisparityRequest* request);

// Make the rectification maps for images of these sizes, unless the engine still has them. The pipelines call
// these themselves; calling them before only moves the work. 2 without a calibration, 4 when memory runs out,
// 5 when the orientation (B) doesn't bring the baseline close to a right angle.
uint32_t dispRectifySetupA(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight);
uint32_t dispRectifySetupB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation);
