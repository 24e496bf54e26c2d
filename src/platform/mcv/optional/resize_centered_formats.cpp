/*
 * Resizes gray and 4:2:0 images with the row resizer of centered_resizer.h, which takes its
 * sampling from a mode: Linear, or the Nearest defined here. The gray functions go straight to
 * resizeGray. Those that keep the chroma layout share resize420, which makes the luma row by row
 * and reuses the source positions of each even row to copy chroma. Those that split interleaved
 * chroma into two planes share resizeToPlanes, which resizes the whole luma first and then picks
 * chroma with a fixed-point step of its own. The scratch buffer comes from the caller and serves
 * the luma only.
 */
#include "platform/mcv/optional/resize_centered_formats.h"

#include <algorithm>
#include <cstring>

#include "platform/mcv/centered_resizer.h"

using namespace mcv::centered;

namespace {

// A mode for the templates of the resizer: the type of a sample between the two passes, the pass
// along a row and the pass between two rows. Bytes are enough here because samples are picked, not
// weighted.
struct Nearest {
    using Value = uint8_t;
    static constexpr auto sample = mcvResizeSampleRowNearest;
    static constexpr auto blend = mcvResizeBlendRowsNearest;
};

// Only a view of the first plane; the pixels still belong to the image.
SourcePlane lumaPlane(const ImageDesc& image) { return {image.plane[0], image.width, image.height, image.pitch[0]}; }

// Chroma samples of `Bytes` bytes (a pair, or one of a plane of its own) in each of the planes after the luma.
template <class Mode, int Planes, int Bytes>
int32_t resize420(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst, int firstRow,
                  int endRow) {
    if (!buffer || !src || !dst) return MCV_NULL;
    // Plane 0 is the luma, hence Planes + 1 pointers to test.
    for (int p = 0; p <= Planes; ++p)
        if (!src->plane[p] || !dst->plane[p]) return MCV_NULL;
    // Tested before the empty range below, so a short buffer is refused even when there are no
    // rows to make.
    if (bufferSize < int64_t(12) * dst->width) return MCV_REFUSED;
    if (dst->width < 1 || firstRow >= endRow) return MCV_OK;
    PlaneResizer<Mode, false> luma(buffer, lumaPlane(*src), dst->width, dst->height);
    for (int y = firstRow; y < endRow; ++y) {
        // The call writes the luma row and returns the source row that the chroma row is derived
        // from.
        const int upper = luma.row(y, dst->plane[0] + int64_t(y) * dst->pitch[0]);
        // Chroma row r is made together with luma row 2r, so slices that do not overlap never
        // write the same chroma row. With an odd height the last luma row has no chroma: of 5
        // rows, row 4 is skipped because 4 / 2 is not below 5 / 2.
        if (y % 2 || y / 2 >= dst->height / 2) continue;
        // An odd source height can lead past the last chroma row: with 5 rows, luma row 4 would
        // ask for chroma row 2, but only 0 and 1 exist.
        const int row = std::min(upper / 2, src->height / 2 - 1);
        for (int p = 1; p <= Planes; ++p) {
            const uint8_t* from = src->plane[p] + int64_t(row) * src->pitch[p];
            uint8_t* to = dst->plane[p] + int64_t(y / 2) * dst->pitch[p];
            for (int k = 0; k < dst->width / 2; ++k) {
                // Destination sample k belongs to luma column 2k, so it takes half the left source
                // column of that one, held to the last whole pair.
                const int sample = std::min(luma.leftColumn(2 * k) / 2, src->width / 2 - 1);
                std::memcpy(to + Bytes * k, from + Bytes * sample, Bytes);
            }
        }
    }
    return MCV_OK;
}

// dstFirst and dstSecond take the first and second bytes of the pairs.
int32_t resizeToPlanes(uint8_t* buffer, int32_t bufferSize, const SourcePlane& luma, const uint8_t* pairs,
                       int pairsPitch, uint8_t* dstY, int dstYPitch, uint8_t* dstFirst, int firstPitch,
                       uint8_t* dstSecond, int secondPitch, int width, int height) {
    if (!buffer || !luma.data || !pairs || !dstY || !dstFirst || !dstSecond) return MCV_NULL;
    // With sides of 3 or more, to / 2 below is no zero divisor and size / 2 - 1 is not negative.
    if (std::min({luma.width, luma.height, width, height}) < 3) return MCV_REFUSED;
    // A failure here returns before any chroma is written.
    const int32_t status = resizeGray<Linear>(buffer, bufferSize, luma, dstY, width, height, dstYPitch, 0, height);
    if (status != MCV_OK) return status;

    // Source samples per destination sample in 65536ths; to / 4 is half the divisor and rounds the
    // quotient. From 8 to 4 columns this is (4 * 65536 + 1) / 2 = 131072, so samples 0 and 1 read
    // pairs 0 and 2.
    auto step = [](int from, int to) { return ((uint32_t(from / 2) << 16) + uint32_t(to) / 4) / uint32_t(to / 2); };
    auto sample = [](int i, uint32_t step, int size) {
        // The product is taken in 64 bits since it can exceed 32. The bound is needed because a
        // step rounded up can run past the end: from 3 to 32770 columns the step is 4, and sample
        // 16384 would reach pair 1 when only pair 0 exists.
        return int(std::min<uint64_t>(uint64_t(i) * step >> 16, uint64_t(size / 2 - 1)));
    };
    const uint32_t stepX = step(luma.width, width), stepY = step(luma.height, height);
    for (int y = 0; y < height / 2; ++y) {
        const uint8_t* row = pairs + int64_t(sample(y, stepY, luma.height)) * pairsPitch;
        for (int x = 0; x < width / 2; ++x) {
            const uint8_t* pair = row + 2 * sample(x, stepX, luma.width);
            dstFirst[int64_t(y) * firstPitch + x] = pair[0];
            dstSecond[int64_t(y) * secondPitch + x] = pair[1];
        }
    }
    return MCV_OK;
}

}  // namespace

void mcvResizeSampleRowNearest(const uint8_t* srcRow, uint8_t* out, int32_t W, const uint16_t* x0, const uint16_t* x1,
                               const uint16_t* f) {
    // Nothing is mixed, so each output byte is an exact source byte.
    for (int32_t x = 0; x < W; ++x) out[x] = srcRow[f[x] < 128 ? x0[x] : x1[x]];
}

void mcvResizeBlendRowsNearest(const uint8_t* row0, const uint8_t* row1, uint8_t* dst, int32_t W, int32_t f) {
    std::memcpy(dst, f < 128 ? row0 : row1, size_t(W));
}

int32_t mcvResizeGrayNearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow) {
    // Both descriptors are read before resizeGray is entered, so neither may be null.
    return resizeGray<Nearest>(buffer, bufferSize, lumaPlane(*src), dst->plane[0], dst->width, dst->height,
                               dst->pitch[0], firstRow, endRow);
}

int32_t mcvResizeGrayLinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow) {
    return resizeGray<Linear>(buffer, bufferSize, lumaPlane(*src), dst->plane[0], dst->width, dst->height,
                              dst->pitch[0], firstRow, endRow);
}

int32_t mcvResizeNV21NearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow) {
    return resize420<Nearest, 1, 2>(buffer, bufferSize, src, dst, firstRow, endRow);
}

int32_t mcvResizeNV21LinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow) {
    return resize420<Linear, 1, 2>(buffer, bufferSize, src, dst, firstRow, endRow);
}

int32_t mcvResizeGrayNearest(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                             int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                             int32_t dstPitch) {
    return resizeGray<Nearest>(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                               dstPitch, 0, dstHeight);
}

int32_t mcvResizeNV21Nearest(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    // The height is read before resize420 can test dst, hence the guard; a null dst then still
    // ends in MCV_NULL.
    return resize420<Nearest, 1, 2>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeNV21Linear(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    return resize420<Linear, 1, 2>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeI420(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    return resize420<Linear, 2, 1>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeNV21ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcVU, int32_t srcVUPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight) {
    // The first byte of each pair goes to dstV and the second to dstU, so V is passed before U.
    return resizeToPlanes(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, srcVU, srcVUPitch, dstY,
                          dstYPitch, dstV, dstVPitch, dstU, dstUPitch, dstWidth, dstHeight);
}

int32_t mcvResizeNV12ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcUV, int32_t srcUVPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight) {
    // Here the first byte of a pair goes to dstU, the reverse of the function above.
    return resizeToPlanes(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, srcUV, srcUVPitch, dstY,
                          dstYPitch, dstU, dstUPitch, dstV, dstVPitch, dstWidth, dstHeight);
}
