// The matcher's levels.
#pragma once

#include <cstdint>

// What the matcher searches, and on which grid: grid rows = (rows / yDiv) * yMul, columns alike.
struct StereoLevelParams {
    int32_t level;           // 1 to 5: which chain of passes runs; photographs use 3
    int32_t costMode;        // 1 census; 2, 3, 7 and 8 are the alternatives
    int32_t minDisparity;    // whole pixels; the stage sets it and the next one from its bounds
    int32_t numDisparities;  // at most kMostDisparities
    int32_t yDiv, yMul, xDiv, xMul;
};

// QVX_BAD_ARGUMENT for a null record, QVX_UNSUPPORTED for a level outside 1 to 5; the record is untouched then.
uint32_t stereoInitLevelParams(StereoLevelParams* p, int32_t level);
