// Applies the self-calibration's homographies to both views before matching.
#pragma once

#include <cstdint>

#include "platform/task_pool.h"

// M1 belongs to the first view (a), M2 to the second (b). Inputs have no row padding unless said otherwise. Output
// pixels that a homography does not reach keep their values.
struct AlignViewsArgs {
    ParallelEngine* pool = nullptr;
    const uint8_t* aY = nullptr;
    uint8_t* aYOut = nullptr;
    const uint8_t* b = nullptr;
    uint8_t* bOut = nullptr;
    const uint8_t* c = nullptr;  // B only: a mask of the first view, warped like it
    uint8_t* cOut = nullptr;
    int32_t width = 0, height = 0, aOutPitch = 0;     // pitches: bytes, 0 for rows without padding
    int32_t width2 = 0, height2 = 0, bOutPitch = 0;   // A with ownSecondSize only
    const uint8_t* aVU = nullptr;                     // firstViewNV21 only
    uint8_t* aVUOut = nullptr;
    int32_t aVUOutPitch = 0;
    const double *M1 = nullptr, *M2 = nullptr;
    bool firstViewNV21 = false;  // otherwise gray; a gray view's input has its output's pitch
    bool ownSecondSize = false;  // otherwise b has the first view's size and output pitch
};

// 5 when a homography sends the view too far away.
uint32_t caliAlignSecondViewA(const AlignViewsArgs& args);
uint32_t caliAlignSecondViewB(const AlignViewsArgs& args);
