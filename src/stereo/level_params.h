// The matcher's levels, and how much working memory a run on a given size is to be granted.
#pragma once

#include <cstdint>

// What the matcher searches, and on which grid: grid rows = (rows / yDiv) * yMul, columns alike.
struct StereoLevelParams {
    int32_t level;           // 1 to 5: which chain of passes runs; photographs use 3
    int32_t costMode;        // 1 census; 2, 3, 7 and 8 are the alternatives
    int32_t minDisparity;    // whole pixels; the stage sets it and the next one from its bounds
    int32_t numDisparities;  // at most 128
    int32_t yDiv, yMul, xDiv, xMul;
};

// 2 for a null record, 3 for a level outside 1 to 5; the record is untouched then.
uint32_t stereoInitLevelParams(StereoLevelParams* p, int32_t level);

// Bytes of working memory to reserve for a stage on H rows x W columns.
uint32_t stereoQueryWorkSize(int32_t H, int32_t W, const StereoLevelParams* p);

// Bytes of working memory to reserve for a run; 2 for a cost mode or a level (4 included) that has no such figure.
uint32_t stereoKernelWorkSize(int32_t height, int32_t width, const StereoLevelParams* params, uint32_t* bytes);
