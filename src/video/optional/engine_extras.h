// Changes how the blur of films looks, for callers that link the engine; exported calls take it as VideoBlurSettings
// has it. Setters answer QVX_BAD_ARGUMENT, and change nothing, for a null engine or a value out of range.
#pragma once

#include "calib/optional/engine_cameras.h"
#include "video/video_engine.h"

inline constexpr auto bkvdEngineSetCalibration = setEngineCalibration<VideoEngine>;
inline constexpr auto bkvdEngineSetRectifyParams = setEngineRectifyParams<VideoEngine>;
inline constexpr auto bkvdSetDistortionCoef = setEngineDistortion<VideoEngine>;
inline constexpr auto bkvdEnableDistortion = enableEngineDistortion<VideoEngine>;

uint32_t bkvdSetGamma(VideoEngine* engine, float exponent);                                  // 0.1 to 2.5
uint32_t bkvdSetFocusMargins(VideoEngine* engine, float fullBlurMargin, float sharpMargin);  // 0 to 0.5 each
uint32_t bkvdSetBlendFactor(VideoEngine* engine, float factor);                              // above 0, up to 1
uint32_t bkvdSetSmoothPasses(VideoEngine* engine, int32_t radius);                           // 1 to 5

// A map's smallest value, so the nearest thing, within a rectangle of the frame, to focus on in place of a point; 255
// when it lies above or below the map.
uint32_t bkvdSampleFocusRect(const ImageDesc* map, int32_t frameWidth, int32_t frameHeight, const FaceRect* rect);

// The engine's own version, which nobody is shown.
void bkvdVersionRecord(VersionRecord* out);
