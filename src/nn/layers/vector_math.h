// Single-precision ln and exp from the Cephes library's polynomials, written so that loops over them
// become vector code. They are part of some layers' results: the last value or two of a row, which fill
// no vector of four, take the C library's instead.
#pragma once

#include <cstdint>
#include <cstring>

// How many of count values come in fours.
inline int32_t inFours(int32_t count) { return count & ~3; }

inline float mcVecExp(float v) {
    v = v > 88.3762626647949f ? 88.3762626647949f : v < -88.3762626647949f ? -88.3762626647949f : v;
    const float t = v * 1.44269504088896341f + 0.5f;
    int32_t n = static_cast<int32_t>(t == t ? t : 0.f);  // NaN stays NaN by way of f
    n -= static_cast<float>(n) > t;
    const float whole = static_cast<float>(n);
    const float f = v - whole * 0.693359375f - whole * -2.12194440e-4f;
    float y = 1.9875691500e-4f;
    y = y * f + 1.3981999507e-3f;
    y = y * f + 8.3334519073e-3f;
    y = y * f + 4.1665795894e-2f;
    y = y * f + 1.6666665459e-1f;
    y = y * f + 5.0000001201e-1f;
    y = y * (f * f) + f + 1.f;
    const int32_t bits = (n + 127) << 23;
    float power;
    std::memcpy(&power, &bits, sizeof power);
    return y * power;
}

// NaN for values that are not above 0.
inline float mcVecLn(float v) {
    int32_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    const int32_t halfBits = (bits & 0x007FFFFF) | 0x3F000000;
    float m;
    std::memcpy(&m, &halfBits, sizeof m);
    const bool low = m < 0.707106781186547524f;
    const float e = static_cast<float>((bits >> 23) - 126 - low);
    const float f = low ? m + m - 1.f : m - 1.f;
    const float z = f * f;
    float y = 7.0376836292e-2f;
    y = y * f + -1.1514610310e-1f;
    y = y * f + 1.1676998740e-1f;
    y = y * f + -1.2420140846e-1f;
    y = y * f + 1.4249322787e-1f;
    y = y * f + -1.6668057665e-1f;
    y = y * f + 2.0000714765e-1f;
    y = y * f + -2.4999993993e-1f;
    y = y * f + 3.3333331174e-1f;
    y = y * f * z;
    y = y + e * -2.12194440e-4f;
    y = y - 0.5f * z;
    const float result = f + y + e * 0.693359375f;
    return v > 0.f ? result : __builtin_nanf("");
}
