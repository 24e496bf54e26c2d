// Where the pixels of a warped image come from. For kxWarpPlane, and for the warps of colour images in optional/.
#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>

#include "kestrix/matrix3.h"

namespace perspective {

constexpr float kOne = 4096;  // fixed point: 12 fractional bits

// Truncates; what lies far outside any image stays there.
inline int fixedPoint(float v) {
    v = v > -1e9f ? v : -1e9f;
    return static_cast<int>(v < 1e9f ? v : 1e9f);
}

// Calls pixel(x, y, X, Y, Z) for each pixel, row by row: its source is at (X / Z, Y / Z), by running sums of
// H * (x - xOffset, y - yOffset, 1).
template <class Pixel>
void walk(int width, int height, const KxMatrix3& H, int xOffset, int yOffset, Pixel&& pixel) {
    float h[9];
    for (int i = 0; i < 9; ++i) h[i] = static_cast<float>(H.data()[i]);
    for (int y = 0; y < height; ++y) {
        const float fx = static_cast<float>(-xOffset), fy = static_cast<float>(y - yOffset);
        float X = h[2] + fx * h[0] + h[1] * fy;
        float Y = h[5] + fx * h[3] + h[4] * fy;
        float Z = h[8] + fx * h[6] + h[7] * fy;
        for (int x = 0; x < width; ++x, X += h[0], Y += h[3], Z += h[6]) pixel(x, y, X, Y, Z);
    }
}

// The same with the source's position in fixed point: pixel(x, y, u, v).
template <class Pixel>
void walkFixed(int width, int height, const KxMatrix3& H, int xOffset, int yOffset, Pixel&& pixel) {
    auto go = [&](auto affine) {
        // One division a row where the depth doesn't change along it.
        float k = 0;
        walk(width, height, H, xOffset, yOffset, [&](int x, int y, float X, float Y, float Z) {
            if (!affine || x == 0) k = static_cast<float>(fixedPoint(kOne / Z));
            pixel(x, y, fixedPoint(k * X), fixedPoint(k * Y));
        });
    };
    if (std::abs(static_cast<float>(H(2, 0))) < 1e-7f)
        go(std::true_type());
    else
        go(std::false_type());
}

// Between four pixels, of n interleaved channels the one at p. fx, fy: 12 bits.
inline uint8_t interpolate(const uint8_t* p, int64_t pitch, int n, int fx, int fy) {
    const uint8_t* q = p + pitch;
    const int top = 4096 * p[0] + fx * (p[n] - p[0]), bottom = 4096 * q[0] + fx * (q[n] - q[0]);
    return static_cast<uint8_t>((top + static_cast<int>(int64_t(bottom - top) * fy >> 12)) >> 12);
}

}  // namespace perspective
