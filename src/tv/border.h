// What lies beyond the edges of a matrix.
#pragma once

namespace tv {

enum BorderType : int {
    BORDER_REPLICATE,    // aaa|abcd|ddd
    BORDER_CONSTANT,     // iii|abcd|iii
    BORDER_REFLECT,      // cba|abcd|dcb
    BORDER_WRAP,         // bcd|abcd|abc
    BORDER_REFLECT_101,  // dcb|abcd|cba
    BORDER_TRANSPARENT   // refused
};

// The pixel of a row of len that stands in for position p. For BORDER_REFLECT, BORDER_WRAP and BORDER_REFLECT_101.
int borderInterpolate(int p, int len, int borderType);

}  // namespace tv
