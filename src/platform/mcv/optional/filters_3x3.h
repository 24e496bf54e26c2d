// The largest and the smallest of 3 x 3 neighbourhoods, which are cut at the border.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// Planes have no row padding and sides of at least 2. dst may be src; tmp is a third plane of the same size. The
// results are McvStatus values.
int32_t mcvMax3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height);
int32_t mcvMin3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height);
