// One step of semi-global matching: the costs of a path that reaches a cell, from those of the cell before it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

// previous: the path costs one cell back, D entries between two border entries (kScanLineBorder each).
// least: their minimum. smallStep is the price of changing the disparity by one, jump that of any larger change.
// Writes the D entries of current, whose borders are the caller's, and returns their minimum.
// Costs and prices together stay below kScanLineBorder / 2.
constexpr int16_t kScanLineBorder = 0x3FFF;

inline int16_t scanLineStep(const int16_t* previous, int16_t least, const uint8_t* costs, int16_t* current, int D,
                            int16_t smallStep, int16_t jump) {
    int16_t lowest = std::numeric_limits<int16_t>::max();
    for (int j = 0; j < D; ++j) {
        const int16_t stay = previous[j] - least;
        const int16_t step = std::min(previous[j - 1], previous[j + 1]) - least + smallStep;
        const int16_t cost = costs[j] + std::min(std::min(stay, step), jump);
        current[j] = cost;
        lowest = std::min(lowest, cost);
    }
    return lowest;
}
