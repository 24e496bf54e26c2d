// The mask pipeline's images.
#include "portrait/mask_image.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace {

bool oneOf(uint32_t format, std::initializer_list<uint32_t> set) {
    return std::find(set.begin(), set.end(), format) != set.end();
}

// What pmaskAllocImage agrees to make. pmaskCopyImage takes these as well, and NV16 and NV61 on
// top.
bool allocates(uint32_t format) {
    return oneOf(format, {PIXFMT_BGR24, PIXFMT_RGB24, PIXFMT_YUYV, PIXFMT_UYVY, PIXFMT_I420, PIXFMT_I422H, PIXFMT_YV12,
                          PIXFMT_GRAY, PIXFMT_NV12, PIXFMT_NV21});
}

// Wraps the pixels without copying them. The const is cast away because cv::Mat has no read-only
// form, so a header made from a source must only be read.
cv::Mat header(const uint8_t* data, int32_t width, int32_t height, int32_t bytesPerPixel, int32_t pitch) {
    return cv::Mat(height, width, CV_8UC(bytesPerPixel), const_cast<uint8_t*>(data), size_t(pitch));
}

}  // namespace

uint32_t allocPlanes(MHandle memory, ImageDesc* image) {
    const FormatGeometry* f = formatGeometry(image->format);
    if (!f) return QVX_UNSUPPORTED;
    int64_t offset[3] = {}, size = 0;
    for (int p = 0; p < f->planes; ++p) {
        const PlaneGeometry& g = f->plane[p];
        // Divides by 2^shift and rounds up, so that an odd side keeps its last chroma sample: 5
        // with shift 1 gives (5 + 1) >> 1 = 3.
        const auto rounded = [](int64_t side, int shift) { return (side + (int64_t(1) << shift) - 1) >> shift; };
        // Rounded up to a multiple of 4: 5 pixels of BGR24 take 15 bytes, and (15 + 3) & ~3 = 16.
        const int64_t pitch = (rounded(image->width, g.shiftX) * g.bytes + 3) & ~int64_t(3);
        if (pitch > INT32_MAX) return QVX_NO_MEMORY;
        image->pitch[p] = int32_t(pitch);
        // Only offsets for now, as the block comes once its whole size is known. Plane 0 gets
        // offset 0, so plane[0] is the start of the block, which pmaskFreeImage relies on.
        offset[p] = size;
        size += pitch * rounded(image->height, g.shiftY);
    }
    auto* block = static_cast<uint8_t*>(MMemAlloc(memory, size_t(size)));
    if (!block) return QVX_NO_MEMORY;
    for (int p = 0; p < f->planes; ++p) image->plane[p] = block + offset[p];
    return QVX_OK;
}

uint32_t pmaskAllocImage(MHandle memory, int32_t width, int32_t height, uint32_t format, ImageDesc* out) {
    if (!out || width < 1 || height < 1) return QVX_BAD_ARGUMENT;
    if (!allocates(format)) return QVX_UNSUPPORTED;
    // The arguments are checked before this, so a refused request leaves the old image alone. One
    // that fits keeps its block, pitches and pixels; any other is freed first, so memory must be
    // the handle it came from.
    if (out->plane[0]) {
        if (out->width == width && out->height == height && out->format == format) return QVX_OK;
        MMemFree(memory, out->plane[0]);
    }
    *out = {format, width, height, {}, {}};
    // Format and size are in the descriptor by now, since allocPlanes reads them there. If it
    // fails, plane[0] is still null, and the next call allocates anew even for the same size.
    const uint32_t status = allocPlanes(memory, out);
    if (status != QVX_OK) return status;
    const FormatGeometry* f = formatGeometry(format);
    for (int p = 0; p < f->planes; ++p) {
        const int shift = f->plane[p].shiftY;
        // The same rounding up of rows as in allocPlanes. The padding at the row ends is cleared,
        // too.
        std::memset(out->plane[p], 0, size_t(out->pitch[p]) * size_t((height + (1 << shift) - 1) >> shift));
    }
    return QVX_OK;
}

uint32_t pmaskAllocImageLike(MHandle memory, const ImageDesc* like, ImageDesc* out) {
    if (!like || !out) return QVX_BAD_ARGUMENT;
    return pmaskAllocImage(memory, like->width, like->height, like->format, out);
}

void pmaskFreeImage(MHandle memory, ImageDesc* image) {
    // plane[0] must be the start of a block, never a view into a larger picture. The descriptor is
    // emptied afterwards, so a second call does nothing.
    if (!image || !image->plane[0]) return;
    MMemFree(memory, image->plane[0]);
    *image = {};
}

uint32_t pmaskCopyImage(const ImageDesc* src, ImageDesc* dst) {
    if (!src || !dst || src->width != dst->width || src->height != dst->height || src->format != dst->format)
        return QVX_BAD_ARGUMENT;
    if (!allocates(src->format) && !oneOf(src->format, {PIXFMT_NV16, PIXFMT_NV61})) return QVX_UNSUPPORTED;
    const FormatGeometry* f = formatGeometry(src->format);
    for (int p = 0; p < f->planes; ++p) {
        const PlaneGeometry& g = f->plane[p];
        const uint32_t status = pmaskCopyPlane(src->plane[p], uint32_t(src->width >> g.shiftX), src->height >> g.shiftY,
                                               src->pitch[p], g.bytes, dst->plane[p], dst->pitch[p]);
        if (status != QVX_OK) return status;
    }
    return QVX_OK;
}

uint32_t pmaskCopyPlane(const uint8_t* src, uint32_t elementsPerRow, int32_t rows, int32_t srcPitch,
                        int32_t bytesPerElement, uint8_t* dst, int32_t dstPitch) {
    if (!src || !dst) return QVX_BAD_ARGUMENT;
    const size_t rowBytes = size_t(elementsPerRow) * size_t(bytesPerElement);
    if (src == dst || rows < 1) return QVX_OK;
    // One memcpy will do only if the rows have no gaps. Equal pitches are not enough: in a view of
    // part of a picture, the bytes between the rows are that picture's other pixels and must stay.
    if (srcPitch == dstPitch && srcPitch >= 0 && size_t(srcPitch) == rowBytes) {
        std::memcpy(dst, src, rowBytes * size_t(rows));
        return QVX_OK;
    }
    for (int32_t y = 0; y < rows; ++y) std::memcpy(dst + int64_t(y) * dstPitch, src + int64_t(y) * srcPitch, rowBytes);
    return QVX_OK;
}

uint32_t pmaskRotateImage(MHandle, const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                          int32_t bytesPerPixel, uint8_t* dst, int32_t dstPitch, uint32_t orientationCode,
                          int inverse) {
    if (!src || !dst) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        cv::Mat from = header(src, width, height, bytesPerPixel, srcPitch);
        const bool turned = orientationCode == 2 || orientationCode == 3;
        // Codes 2 and 3 swap the sides: 100 x 60 becomes 60 x 100. The header must have exactly
        // the size and type of the result, or OpenCV would allocate another output and leave dst
        // untouched.
        cv::Mat to = header(dst, turned ? height : width, turned ? width : height, bytesPerPixel, dstPitch);
        // In place, the turn would read pixels it has already overwritten. Only equal start
        // addresses are noticed, so src and dst must not overlap in any other way.
        if (src == dst) from = from.clone();
        // Transposing and flipping undo themselves, so inverse only matters for code 3, which then
        // turns the other way.
        if (orientationCode == 2)
            cv::transpose(from, to);
        else if (orientationCode == 3)
            cv::rotate(from, to, inverse ? cv::ROTATE_90_CLOCKWISE : cv::ROTATE_90_COUNTERCLOCKWISE);
        else if (orientationCode == 4)
            cv::flip(from, to, 0);
        else if (src != dst)
            from.copyTo(to);
        return QVX_OK;
    });
}

uint32_t pmaskRotateImageDesc(MHandle memory, const ImageDesc* src, ImageDesc* dst, uint32_t orientationCode,
                              int inverse) {
    if (!src || !dst || !src->plane[0] || !dst->plane[0] || src->format != dst->format ||
        !oneOf(src->format, {PIXFMT_GRAY, PIXFMT_BGR24}))
        return QVX_BAD_ARGUMENT;
    // Of dst only the plane and the pitch are used; its width and height are neither compared nor
    // updated. Turning in place with code 2 or 3 therefore suits square images, such as those of
    // the network.
    return pmaskRotateImage(memory, src->plane[0], src->width, src->height, src->pitch[0],
                            src->format == PIXFMT_GRAY ? 1 : 3, dst->plane[0], dst->pitch[0], orientationCode, inverse);
}

void pmaskInvert(ImageDesc* image) {
    const int32_t width = image->width;
    for (int32_t y = 0; y < image->height; ++y) {
        uint8_t* row = image->plane[0] + int64_t(y) * image->pitch[0];
        for (int32_t x = 0; x < width; ++x) row[x] = uint8_t(255 - row[x]);
    }
}

void applyTable(const uint8_t table[256], const uint8_t* in, int32_t count, uint8_t* out) {
    int32_t x = 0;
    for (; x + 16 <= count; x += 16) {  // most of a mask is plain black or white
        uint64_t a, b;
        std::memcpy(&a, in + x, 8);
        std::memcpy(&b, in + x + 8, 8);
        // A word equals itself rotated by one byte only when its 8 bytes are all the same; with a
        // == b that holds for all 16, and one lookup serves them. Both words are read before
        // anything is written, so out may be in.
        if (a == b && a == (a >> 8 | a << 56))
            std::memset(out + x, table[in[x]], 16);
        else
            for (int32_t i = x; i < x + 16; ++i) out[i] = table[in[i]];
    }
    // The rest, fewer than 16: of 35 levels, two blocks take 32 and this takes 3.
    for (; x < count; ++x) out[x] = table[in[x]];
}
