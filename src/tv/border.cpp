/*
 * Maps a position beyond a row's ends back into it.
 */
#include "tv/border.h"

#include "tv/error.h"

namespace tv {

int borderInterpolate(int p, int len, int borderType) {
    if (borderType == BORDER_REFLECT || borderType == BORDER_REFLECT_101) {
        // With BORDER_REFLECT_101 the loop below would never end here: -1 becomes 1, and 1 becomes
        // -1.
        if (len == 1) return 0;
        const int delta = borderType == BORDER_REFLECT_101;
        while (p < 0 || p >= len) p = p < 0 ? -p - 1 + delta : 2 * len - 1 - delta - p;
        return p;
    }
    if (borderType == BORDER_WRAP) return (p % len + len) % len;
    fail(33, kBadArgument, "    Unknown/unsupported border type");
}

}  // namespace tv
