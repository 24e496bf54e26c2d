// A plane of bytes whose outermost rows repeat beyond its top and bottom.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

struct BorderRows {
    const uint8_t* data;
    ptrdiff_t pitch;
    int width, height;
    const uint8_t* row(int y) const { return data + std::clamp(y, 0, height - 1) * pitch; }
};
