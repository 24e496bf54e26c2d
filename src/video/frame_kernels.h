// The picture work of one frame, at its own size, half and a quarter of it:
//
//     frame -> half size -> quarter size -> blurred, doubled -> mixed with the half-size one by the blur map, doubled
//           -> output, the frame's own where it is sharp
//
// All work on the engine's images and its stripe pool. No result depends on how many workers there are.
#pragma once

#include "video/video_engine.h"

// Makes the images for frames of this size. Throws std::bad_alloc.
void bkvdAllocFrameImages(VideoEngine* engine, int32_t width, int32_t height);

// Fills halfSharp and quarterSharp.
void bkvdBuildFramePyramid(VideoEngine* engine, const ImageDesc* main);

// Fills quarterBlurred.
void bkvdBlurBackground(VideoEngine* engine);

// Writes the output from halfSharp, quarterBlurred and halfBlurMap, mixed with main by refocusedShare. out may be main.
void bkvdUpsampleToOutput(VideoEngine* engine, const ImageDesc* main, ImageDesc* out);
