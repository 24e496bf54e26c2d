// Aligned blocks, and copies of feature maps with a border around them.
#include "nn/padding.h"

#include <algorithm>
#include <cstring>

#include "nn/blob_reader.h"
#include "platform/memory.h"

void* mcFastMalloc_Align16Byte(size_t bytes) { return MMemAlloc(nullptr, bytes); }

void mcFastFree_Align16Byte(void* block) { MMemFree(nullptr, block); }

// Cuts each row into left border, plane and right border. With width 4, x = -2 and 8 columns, left
// is 2 and right is 6: columns 0-1 and 6-7 are border, and 2-5 come from row[0] to row[3].
void BorderedPlane::copyRows(int64_t y, int64_t stepY, int64_t x, int64_t rows, int64_t columns, float* to) const {
    const int64_t left = std::clamp<int64_t>(-x, 0, columns), right = std::clamp<int64_t>(width - x, left, columns);
    // The loop ends when y meets end exactly, so stepY may be negative; a stepY of 0 copies
    // nothing.
    for (const int64_t end = y + rows * stepY; y != end; y += stepY, to += columns) {
        if (!repeat && (y < 0 || y >= height)) {
            std::fill_n(to, columns, value);
            continue;
        }
        // The clamp matters only for repeat, where rows above or below the plane read its first or
        // last one. Otherwise y is already in range here.
        const float* row = data + std::clamp<int64_t>(y, 0, height - 1) * width;
        for (int64_t i = 0; i < left; ++i) to[i] = repeat ? row[0] : value;
        // When the window lies wholly in the border, right equals left and x + left may point
        // outside the row, so nothing is copied.
        if (right > left) std::memcpy(to + left, row + x + left, (right - left) * sizeof(float));
        for (int64_t i = right; i < columns; ++i) to[i] = repeat ? row[width - 1] : value;
    }
}

uint32_t mcPadFeatureMap(const float* src, int32_t channels, int32_t H, int32_t W, int32_t srcPlaneStride,
                         const McnnPadParam* pad, int32_t dstPlaneStride, float* dst) {
    if (!src || !dst) {
        mcnnLog("pfSrc: %p,  pfDst: %p \n", static_cast<const void*>(src), static_cast<void*>(dst));
        return 290;
    }
    if (pad->enPadType >= 2) {
        mcnnLog("pstPad->enPadType: %d,  pstPad->enPadType: %d \n", pad->enPadType, pad->enPadType);
        return 292;
    }
    if (pad->iPadTop < 0 || pad->iPadBottom < 0 || pad->iPadLeft < 0 || pad->iPadRight < 0) {
        mcnnLog("pstPad->iPadTop: %d,  pstPad->iPadBottom: %d, pstPad->iPadLeft: %d, pstPad->iPadRight: %d \n",
                pad->iPadTop, pad->iPadBottom, pad->iPadLeft, pad->iPadRight);
        return 292;
    }
    // dst stays unfilled here, so the caller has to go on with src.
    if (!pad->any()) return 0;
    const int64_t height = int64_t(pad->iPadTop) + H + pad->iPadBottom;
    const int64_t width = int64_t(pad->iPadLeft) + W + pad->iPadRight;
    for (int32_t c = 0; c < channels; ++c) {
        const BorderedPlane plane{src + size_t(c) * srcPlaneStride, H, W, pad->enPadType == 1, pad->fPadValue};
        // Starting at minus the pads puts the plane's first value at row iPadTop, column iPadLeft.
        // A 3 x 4 plane with pads of 1 above and below and 2 at each side becomes 5 rows of 8.
        // Rows are written without gaps, so dstPlaneStride must be at least height * width.
        plane.copyRows(-int64_t(pad->iPadTop), 1, -int64_t(pad->iPadLeft), height, width,
                       dst + size_t(c) * dstPlaneStride);
    }
    return 0;
}
