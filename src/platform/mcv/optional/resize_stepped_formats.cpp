// One resizer of interleaved samples, and the ways the formats take their chroma along.
#include "platform/mcv/optional/resize_stepped_formats.h"

#include <algorithm>
#include <cstring>

#include "platform/mcv/optional/stepped_resizer.h"

using namespace mcv::stepped;

namespace {

// Compares by subtracting, so that a large x plus width can't overflow. In a source 10 wide, x = 4
// goes with a width of 6 (4 <= 4) but not of 7 (4 > 3).
bool holds(const Samples& src, int x, int y, int width, int height) {
    return x >= 0 && y >= 0 && width > 0 && height > 0 && x <= src.width - width && y <= src.height - height;
}

// Scales the luma row by row and copies one chroma pair for each 2 x 2 block of the destination.
// The pairs are moved as two bytes without looking at their order.
int32_t resizeContiguous(uint8_t* buffer, int32_t bufferSize, const Samples& src, uint8_t* dst, int width, int height,
                         int pitch, int fractionBits) {
    const int32_t status = check(buffer, bufferSize, 9, src, dst, width);
    // An empty destination counts as done. It has to leave before the Resizer is built, because
    // Steps divides by the width and the height.
    if (status != MCV_OK || width < 1 || height < 1) return status;
    Resizer<1, 1> luma(buffer, src, width, height, fractionBits);
    for (int y = 0; y < height; ++y) {
        // row() moves on by one destination row with each call, so it must run for the odd rows
        // too, although they take no chroma.
        const int upper = luma.row(dst + int64_t(y) * pitch);
        // Chroma is written on even rows that have a row below them. With a height of 5 these are
        // rows 0 and 2; row 4 gets luma only.
        if (y % 2 || y + 1 == height) continue;
        // The pair rows start after src.height luma rows, and each serves two of them: upper row 7
        // reads pair row 3.
        const uint8_t* from = src.data + int64_t(src.height + upper / 2) * src.pitch;
        uint8_t* to = dst + int64_t(height + y / 2) * pitch;
        // Clearing the lowest bit goes back to the first byte of a pair, so column 5 copies bytes
        // 4 and 5. An odd last destination column has no pair of its own.
        for (int x = 0; x + 1 < width; x += 2) std::memcpy(to + x, from + (luma.column(x) & ~1), 2);
    }
    return MCV_OK;
}

// Resizes the luma of an image into dst, a sample every `step` bytes, and hands each row its chroma:
// chroma(y, upper source row, x, left source column) for even columns x.
template <int Stride, class Chroma>
int32_t resizeWithChroma(uint8_t* buffer, const Samples& src, uint8_t* dst, int step, int width, int height, int pitch,
                         Chroma&& chroma) {
    // Keeps a zero width or height from reaching the divisions in Steps.
    if (width < 1 || height < 1) return MCV_OK;
    Resizer<1, Stride> luma(buffer, src, width, height);
    for (int y = 0; y < height; ++y) {
        // With a step of 2 the bytes between the luma samples stay untouched, and the callback can
        // fill them in.
        const int upper = luma.row(dst + int64_t(y) * pitch, step);
        // The callback runs for every destination row. Formats with fewer chroma rows have to skip
        // the surplus ones themselves.
        for (int x = 0; x + 1 < width; x += 2) chroma(y, upper, x, luma.column(x));
    }
    return MCV_OK;
}

// The U byte of the pair that holds a pixel; V is two bytes on.
const uint8_t* yuyvChroma(const Samples& src, int row, int column) {
    // Four bytes hold two pixels, so the division drops the odd bit before scaling: columns 4 and
    // 5 both give 2 * 4 + 1 = 9, with V at 11.
    return src.data + int64_t(row) * src.pitch + column / 2 * 4 + 1;
}

int32_t resizeYuyvToPlanes(uint8_t* buffer, int32_t bufferSize, const Samples& src, uint8_t* dstY, int yPitch,
                           uint8_t* dstU, int uPitch, uint8_t* dstV, int vPitch, int width, int height,
                           int chromaRows) {
    // check() below looks at only one destination pointer, the luma, so the other two planes are
    // tested here.
    if (!dstU || !dstV) return MCV_NULL;
    const int32_t status = check(buffer, bufferSize, 9, src, dstY, width);
    if (status != MCV_OK) return status;
    // A stride of 2 makes the resizer blend bytes 0 and 2, 2 and 4 and so on, so chroma never gets
    // into the luma.
    return resizeWithChroma<2>(buffer, src, dstY, 1, width, height, yPitch, [&](int y, int upper, int x, int column) {
        // chromaRows is the number of luma rows to a chroma row. With 1 no row is skipped. With 2
        // the odd rows are, and so is an unpaired last one: at a height of 5, row 4 fails because
        // 4 + 2 > 5.
        if (y % chromaRows || y + chromaRows > height) return;
        const uint8_t* pair = yuyvChroma(src, upper, column);
        dstU[int64_t(y / chromaRows) * uPitch + x / 2] = pair[0];
        dstV[int64_t(y / chromaRows) * vPitch + x / 2] = pair[2];
    });
}

Samples firstPlane(const ImageDesc& image) { return {image.plane[0], image.width, image.height, image.pitch[0]}; }

// The chroma pair of a luma position.
const uint8_t* pairAt(const ImageDesc& image, int row, int column) {
    // One pair covers two rows and two columns: row 7, column 5 reads pair row 3 at byte 4.
    return image.plane[1] + int64_t(row / 2) * image.pitch[1] + (column & ~1);
}

}  // namespace

int32_t mcvResize32bpp(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                       int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    // The whole image goes through as a rectangle, so the limits there hold here too: a
    // destination side under 3 is refused, even 0.
    return mcvResize32bppRect(buffer, bufferSize, src, srcWidth, srcHeight, srcPitch, dst, dstWidth, dstHeight,
                              dstPitch, 0, 0, srcWidth, srcHeight);
}

int32_t mcvResize32bppRect(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                           int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                           int32_t rectX, int32_t rectY, int32_t rectWidth, int32_t rectHeight) {
    const Samples from = {src, srcWidth, srcHeight, srcPitch};
    // 20 is 4 bytes for position and weight, plus two held rows of four uint16_t.
    const int32_t status = check(buffer, bufferSize, 20, from, dst, dstWidth, 3);
    if (status != MCV_OK) return status;
    if (std::min({dstWidth, dstHeight, rectWidth, rectHeight}) < 3 || !holds(from, rectX, rectY, rectWidth, rectHeight))
        return MCV_REFUSED;
    // From here on the resizer knows only the rectangle. Steps stays at or below rectWidth - 2, so
    // the right neighbour it blends in is still inside: for a width of 10, columns 8 and 9 at
    // most. Rows work the same way.
    const uint8_t* first = src + int64_t(rectY) * srcPitch + 4 * int64_t(rectX);
    return resizePixels<4>(buffer, {first, rectWidth, rectHeight, srcPitch}, dst, dstWidth, dstHeight, dstPitch);
}

int32_t mcvResize32bppRectNearest(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                                  int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                  int32_t dstHeight, int32_t dstPitch, int32_t rectX, int32_t rectY, int32_t rectWidth,
                                  int32_t rectHeight) {
    const Samples from = {src, srcWidth, srcHeight, srcPitch};
    // The 2 bytes are one uint16_t a column, for the table of source columns. Nothing is blended,
    // so there are no weights or held rows.
    const int32_t status = check(buffer, bufferSize, 2, from, dst, dstWidth);
    if (status != MCV_OK) return status;
    // A side of 1 would make Steps draw back to sample -1, hence at least 2.
    if (std::min(rectWidth, rectHeight) < 2 || !holds(from, rectX, rectY, rectWidth, rectHeight)) return MCV_REFUSED;
    if (dstWidth < 1 || dstHeight < 1) return MCV_OK;
    auto* column = reinterpret_cast<uint16_t*>(buffer);
    Steps columns(rectWidth, dstWidth, 16), rows(rectHeight, dstHeight, 16);
    // The table already includes rectX, while rectY is added for each row. A rectangle 4 wide at
    // rectX = 10, stretched to 8, gives 10, 10, 11, 11, 12, 12, 12, 12: position 3 is drawn back
    // to 2.
    for (int x = 0; x < dstWidth; ++x, columns.next()) column[x] = uint16_t(rectX + columns.sample());
    for (int y = 0; y < dstHeight; ++y, rows.next()) {
        const uint8_t* in = src + int64_t(rectY + rows.sample()) * srcPitch;
        uint8_t* out = dst + int64_t(y) * dstPitch;
        for (int x = 0; x < dstWidth; ++x) std::memcpy(out + 4 * x, in + 4 * column[x], 4);
    }
    return MCV_OK;
}

int32_t mcvResizeNV21Contig(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                            int32_t dstPitch) {
    return resizeContiguous(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                            dstPitch, 16);
}

int32_t mcvResizeNV21ContigQ8(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                              int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                              int32_t dstPitch) {
    // With 8 fraction bits the step is cut off sooner, and the error adds up along the row. From
    // 100 to 30 columns, the last one takes sample 96 with weight 95, where 16 bits give weight
    // 85.
    return resizeContiguous(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                            dstPitch, 8);
}

int32_t mcvResizeNV21ToNV16(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    // The first planes are missing here because check() tests them below.
    if (!src || !dst || !src->plane[1] || !dst->plane[1]) return MCV_NULL;
    const Samples luma = firstPlane(*src);
    const int32_t status = check(buffer, bufferSize, 9, luma, dst->plane[0], dst->width);
    if (status != MCV_OK) return status;
    // The destination has a chroma row for each luma row, the source one for two. At equal
    // heights, rows 0 and 1 therefore both take pair row 0.
    return resizeWithChroma<1>(buffer, luma, dst->plane[0], 1, dst->width, dst->height, dst->pitch[0],
                               [&](int y, int upper, int x, int column) {
                                   const uint8_t* vu = pairAt(*src, upper, column);
                                   uint8_t* uv = dst->plane[1] + int64_t(y) * dst->pitch[1] + x;
                                   // The source pair has V first and the destination U first, so
                                   // the bytes change places.
                                   uv[0] = vu[1];
                                   uv[1] = vu[0];
                               });
}

int32_t mcvResizeNV21ToYUYV(const ImageDesc* src, const ImageDesc* dst, uint8_t* buffer, int32_t bufferSize) {
    if (!src || !dst || !src->plane[1]) return MCV_NULL;
    const Samples luma = firstPlane(*src);
    const int32_t status = check(buffer, bufferSize, 9, luma, dst->plane[0], dst->width);
    if (status != MCV_OK) return status;
    // Only the source has to be even. An odd destination width is accepted, and its last column
    // gets luma without chroma.
    if (src->width % 2 || src->height % 2) return MCV_REFUSED;
    return resizeWithChroma<1>(buffer, luma, dst->plane[0], 2, dst->width, dst->height, dst->pitch[0],
                               [&](int y, int upper, int x, int column) {
                                   const uint8_t* vu = pairAt(*src, upper, column);
                                   // x is even, so 2 * x is the start of a four-byte group: x = 6
                                   // gives byte 12. The luma has already gone to bytes 0 and 2,
                                   // which leaves 1 and 3.
                                   uint8_t* group = dst->plane[0] + int64_t(y) * dst->pitch[0] + 2 * x;
                                   group[1] = vu[1];
                                   group[3] = vu[0];
                               });
}

int32_t mcvResizeYUYVToNV16(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    if (!src || !dst) return MCV_NULL;
    const Samples pixels = firstPlane(*src);
    const int32_t status = check(buffer, bufferSize, 10, pixels, dst->plane[0], dst->width);
    if (status != MCV_OK) return status;
    if (src->format != PIXFMT_YUYV || dst->format != PIXFMT_NV16) return MCV_REFUSED;
    // check() saw only the luma plane. A wrong format is reported before a missing chroma plane.
    if (!dst->plane[1]) return MCV_NULL;
    return resizeWithChroma<2>(buffer, pixels, dst->plane[0], 1, dst->width, dst->height, dst->pitch[0],
                               [&](int y, int upper, int x, int column) {
                                   // Chroma is taken from the upper source row unblended, and each
                                   // destination row has its own, so no row is skipped.
                                   const uint8_t* pair = yuyvChroma(pixels, upper, column);
                                   uint8_t* uv = dst->plane[1] + int64_t(y) * dst->pitch[1] + x;
                                   uv[0] = pair[0];
                                   uv[1] = pair[2];
                               });
}

int32_t mcvResizeYUYVToI422H(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                             int32_t srcHeight, int32_t srcPitch, uint8_t* dstY, uint8_t* dstU, uint8_t* dstV,
                             int32_t dstWidth, int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                             int32_t dstVPitch) {
    return resizeYuyvToPlanes(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dstY, dstYPitch, dstU,
                              dstUPitch, dstV, dstVPitch, dstWidth, dstHeight, 1);
}

int32_t mcvResizeYUYVToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dstY, uint8_t* dstU, uint8_t* dstV,
                            int32_t dstWidth, int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                            int32_t dstVPitch) {
    // Repeats the tests made further on so that a null pointer is reported ahead of sides that are
    // too small.
    if (!buffer || !src || !dstY || !dstU || !dstV) return MCV_NULL;
    // An empty destination is therefore refused here, while mcvResizeYUYVToI422H returns MCV_OK
    // for it.
    if (std::min({srcWidth, srcHeight, dstWidth, dstHeight}) < 3) return MCV_REFUSED;
    return resizeYuyvToPlanes(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dstY, dstYPitch, dstU,
                              dstUPitch, dstV, dstVPitch, dstWidth, dstHeight, 2);
}

int32_t mcvResizeYUYV(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    const Samples pixels = {src, srcWidth, srcHeight, srcPitch};
    const int32_t status = check(buffer, bufferSize, 16, pixels, dst, dstWidth);
    if (status != MCV_OK) return status;
    // The luma is written to every second byte first, then the callback puts U and V in the gaps.
    return resizeWithChroma<2>(buffer, pixels, dst, 2, dstWidth, dstHeight, dstPitch,
                               [&](int y, int upper, int x, int column) {
                                   const uint8_t* pair = yuyvChroma(pixels, upper, column);
                                   uint8_t* group = dst + int64_t(y) * dstPitch + 2 * x;
                                   group[1] = pair[0];
                                   group[3] = pair[2];
                               });
}

int32_t mcvResizeYUYVToGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                            int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                            int32_t dstPitch) {
    const Samples pixels = {src, srcWidth, srcHeight, srcPitch};
    const int32_t status = check(buffer, bufferSize, 12, pixels, dst, dstWidth);
    if (status != MCV_OK) return status;
    // The empty callback drops the chroma; the stride of 2 alone picks out the luma.
    return resizeWithChroma<2>(buffer, pixels, dst, 1, dstWidth, dstHeight, dstPitch, [](int, int, int, int) {});
}
