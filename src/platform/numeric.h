// Conversions and sizes that stay right on every processor.
#pragma once

#include <cstdint>
#include <limits>

// Float to integer as Arm does it: truncates, saturates at the type's limits, NaN gives 0.
// x86 gives the smallest integer for all of these, so use this wherever a value can leave the range.
template <class Int, class Float>
inline Int saturateToInt(Float value) {
    constexpr Float low = static_cast<Float>(std::numeric_limits<Int>::min());
    constexpr Float high = static_cast<Float>(std::numeric_limits<Int>::max());
    if (!(value > low)) return value != value ? Int(0) : std::numeric_limits<Int>::min();
    if (value >= high) return std::numeric_limits<Int>::max();
    return static_cast<Int>(value);
}

inline uint8_t clampToByte(int value) { return static_cast<uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value); }
