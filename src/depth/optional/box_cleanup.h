// Repairs by data that the library never sets at present: extra boxes and the engine's clean-up switches.
#pragma once

#include "depth/face_cleanup.h"
#include "still/refocus_engine.h"

// Raises the mask where extra boxes show skin.
void dispBoostMaskNearBoxes(const cv::Mat& chroma, cv::Mat* mask, const BoxList& faces, const BoxList& extraBoxes);
// Gives the extra boxes' skin and surroundings plausible depths.
uint32_t dispPostBoxes(CleanupImages& images, const BoxList& faces, const BoxList& extraBoxes);
// Repairs overexposed areas, where the matching finds nothing or nonsense.
uint32_t dispPostOptional(CleanupImages& images, int32_t brightLimit);
// Trusts the far ends of the picture less, unless a face fills much of it.
void dispPostFinish(const RefocusEngine& engine, cv::Mat* confidence);
