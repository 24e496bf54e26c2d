// The coefficient sets between RGB and YUV. Each converter keeps its own: they differ by a few levels.
#pragma once

#include <cstdint>

namespace mcv::sets {

// ---- Forward: the luma of a pixel, and its chroma from the pixel and that luma ----

struct ForwardWeights {
    int16_t r, g, b;    // Y = (r R + g G + b B) >> 6
    int16_t u, uShift;  // U = ((B - Y) u >> uShift) + 128, shifts round down also below 0
    int16_t v, vShift;  // V = ((R - Y) v >> vShift) + 128
};
inline constexpr ForwardWeights kInteger{19, 38, 7, 9, 4, 91, 7};
inline constexpr ForwardWeights kCoarse{19, 38, 7, 1, 1, 7, 3};
inline constexpr ForwardWeights kMixed{19, 38, 7, 9, 4, 23, 5};

template <const ForwardWeights& K>
struct WeightedForward {
    static int y(int r, int g, int b) { return (K.r * r + K.g * g + K.b * b) >> 6; }
    static int u(int, int, int b, int y) { return ((b - y) * K.u >> K.uShift) + 128; }
    static int v(int r, int, int, int y) { return ((r - y) * K.v >> K.vShift) + 128; }
};

// Truncates towards zero. In whole numbers, as a float sum may end up just below the level that it should reach.
struct DecimalForward {
    static int y(int r, int g, int b) { return (299 * r + 587 * g + 114 * b) / 1000; }
    static int u(int r, int g, int b, int) { return (-1678 * r - 3313 * g + 5000 * b) / 10000 + 128; }
    static int v(int r, int g, int b, int) { return (5000 * r - 4187 * g - 813 * b) / 10000 + 128; }
};

// ---- Inverse: a pixel from its luma and the distances of its chroma from 128 ----

struct InverseWeights {
    int16_t rv, gu, gv, bu;  // 32nds
};
inline constexpr InverseWeights kInverse{45, 11, 23, 57};

// Rounds each chroma term down by itself.
struct IntegerInverse {
    static int r(int y, int, int dv) { return y + (kInverse.rv * dv >> 5); }
    static int g(int y, int du, int dv) { return y - (kInverse.gv * dv >> 5) - (kInverse.gu * du >> 5); }
    static int b(int y, int du, int) { return y + (kInverse.bu * du >> 5); }
};

// Rounds the sum to nearest.
struct RoundedInverse {
    static int r(int y, int, int dv) { return y + ((kInverse.rv * dv + 16) >> 5); }
    static int g(int y, int du, int dv) { return y + ((16 - kInverse.gv * dv - kInverse.gu * du) >> 5); }
    static int b(int y, int du, int) { return y + ((kInverse.bu * du + 16) >> 5); }
};

// Truncates towards zero, in whole numbers as above.
struct DecimalInverse {
    static int r(int y, int, int dv) { return (1000 * y + 1402 * dv) / 1000; }
    static int g(int y, int du, int dv) { return (1000 * y - 344 * du - 714 * dv) / 1000; }
    static int b(int y, int du, int) { return (1000 * y + 1772 * du) / 1000; }
};

}  // namespace mcv::sets
