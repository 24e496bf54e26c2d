// Means of square windows with the border pixels repeated.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// A k x k window, k odd and at most 257, cut to the width, with results rounded down: 255 becomes 254. dst may be src.
// buffer: (4 + 2 * k) * width bytes. An McvStatus.
int32_t mcvBoxFilter(const uint8_t* src, uint8_t* dst, uint32_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                     int32_t pitch);
