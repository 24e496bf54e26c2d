// Box means, and the guided filter of a map by a colour picture. Planes have no row padding; borders are repeated.
#pragma once

#include <cstdint>

#include "platform/memory.h"

// Means over (2 * radius + 1) squared pixels. The latter two leave planes alone that aren't larger than the window.
void kxBoxFilterF(const float* src, float* dst, int32_t width, int32_t height, int32_t radius, MHandle memory);
void kxBoxFilterD(const double* src, double* dst, int32_t width, int32_t height, int32_t radius, MHandle memory);
// In place, rounded down.
void kxBoxFilterU8(uint8_t* plane, int32_t width, int32_t height, int32_t radius, MHandle memory);

// Makes the map (about 0 to 1) follow the edges of the guide, three bytes a pixel. eps: contrast that isn't an edge
// yet, squared. The map stays as it is without memory, or when it isn't larger than the window.
void kxGuidedFilter(MHandle memory, const uint8_t* guide, int32_t radius, int32_t width, int32_t height, double* map,
                    double eps);
