// The curves that shape masks, as tables of 256 levels.
#pragma once

#include <cstdint>

extern const uint8_t pmaskSCurveTable[256];    // steeper in the middle: clears what is nearly black or white
extern const uint8_t pmaskBrightenTable[256];  // lifts the dark levels
extern const uint8_t pmaskKneeTable[256];      // nearly straight, then bends to white
