// The discs that the blur averages over, and which of them a blur value asks for. Lights in the background take the
// shape that bokehBuildAperture draws; any will do whose columns have no gaps.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

// A disc as rectangles, one for each run of equal rows. In an image whose elements hold the sum of all values
// above them, the sum over the disc takes two reads a column.
struct ApertureKernel {
    uint32_t radius = 0;
    uint32_t area = 0;           // pixels, as the rectangles cover them
    std::vector<int32_t> rects;  // top, bottom, left, right from the centre; bottom and right exclusive
    // For each column of the disc the element offsets, from the centre's, of its top and of the first row
    // below it.
    std::vector<int32_t> cornerOffsets;
};

// rowElements: elements in a row of the column sums that the disc will be read from.
ApertureKernel bokehBuildAperture(int32_t rowElements, uint32_t radius);

// Radii 1 to diameter / 2, smallest first.
std::vector<ApertureKernel> bokehBuildApertureSet(int32_t diameter, int32_t rowElements);

// What each blur value asks for.
struct BlurLevelTable {
    // -2: sharp. -1: between sharp and the smallest disc. k >= 0: disc k, towards disc k + 1.
    std::array<int16_t, 256> level;
    // How far towards the next disc, in 65536ths.
    std::array<uint16_t, 256> fraction;
};

// start: the blur value where blurring begins. scale: blur values from one of the `count` discs to the next.
BlurLevelTable bokehBlurLevelTable(int32_t start, int32_t count, float scale);
