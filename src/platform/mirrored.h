// An image that goes on beyond its edges as its mirror image.
#pragma once

#include <type_traits>

// The row or column that one outside 0 .. size - 1 shows; the edge itself isn't repeated. size is at least 1.
template <class Int>
constexpr Int mirrored(Int at, std::common_type_t<Int> size) {
    const Int last = size - 1;
    if (at >= 0 && at <= last) return at;
    if (last == 0) return 0;
    at = at < 0 ? -at : 2 * last - at;
    if (at >= 0 && at <= last) return at;
    // Farther away than the image is large: it's seen in a row of mirrors.
    at = (at % (2 * last) + 2 * last) % (2 * last);
    return at <= last ? at : 2 * last - at;
}
