// Converters of bare frames: the ones for images, given a description of the memory.
#include "platform/mcv/optional/convert_frames.h"

#include "platform/mcv/optional/converters.h"

namespace {

// Sizes whose pitches fit an ImageDesc; the converters check the lower bounds.
bool describable(int64_t width, int64_t height) { return width <= INT32_MAX / 4 && height <= INT32_MAX; }

}  // namespace

uint32_t mcvCvtYUYVToI420Buf(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height) {
    if (!src || !dst) return uint32_t(MCV_NULL);
    if (!describable(width, height)) return uint32_t(MCV_REFUSED);
    // In 64 bits, because the product of two accepted sides can exceed an int. At 640 x 480, U
    // starts at 307200 and V at 384000.
    const int64_t luma = int64_t(width) * height;
    // The planes of a description aren't const, hence the cast, although the frame serves only as
    // the source.
    const ImageDesc from = {PIXFMT_YUYV, width, height, {const_cast<uint8_t*>(src)}, {2 * width}};
    ImageDesc to = {
        PIXFMT_I420, width, height, {dst, dst + luma, dst + luma + luma / 4}, {width, width / 2, width / 2}};
    return mcvCvtYUYVToI420(&from, &to);
}

uint32_t mcvCvtI420ToNV12Buf(const uint8_t* src, uint8_t* dst, int64_t width, int64_t height) {
    if (!src || !dst) return uint32_t(MCV_NULL);
    if (!describable(width, height)) return uint32_t(MCV_REFUSED);
    // Narrowed only after the range check, so that a huge width is refused rather than cut down to
    // a small one that looks valid.
    const int32_t w = int32_t(width), h = int32_t(height);
    uint8_t *y = const_cast<uint8_t*>(src), *u = y + width * height, *v = u + (width / 2) * (height / 2);
    const ImageDesc from = {PIXFMT_I420, w, h, {y, u, v}, {w, w / 2, w / 2}};
    // A chroma row holds width / 2 pairs of 2 bytes, so both planes have the same pitch.
    ImageDesc to = {PIXFMT_NV12, w, h, {dst, dst + width * height}, {w, w}};
    return mcv::Converter{PIXFMT_I420, PIXFMT_NV12, mcv::SameColors, mcv::RoundedDown}(&from, &to);
}

uint32_t mcvCvtRGB24ToBGR24Buf(const uint8_t* src, uint8_t* dst, int64_t width, int64_t height) {
    if (!src || !dst) return uint32_t(MCV_NULL);
    if (!describable(width, height)) return uint32_t(MCV_REFUSED);
    const int32_t w = int32_t(width), h = int32_t(height);
    // The width limit of INT32_MAX / 4 also keeps this pitch of 3 bytes a pixel within 32 bits.
    const ImageDesc from = {PIXFMT_RGB24, w, h, {const_cast<uint8_t*>(src)}, {3 * w}};
    ImageDesc to = {PIXFMT_BGR24, w, h, {dst}, {3 * w}};
    return mcvCvtRGB24ToBGR24(&from, &to);
}
