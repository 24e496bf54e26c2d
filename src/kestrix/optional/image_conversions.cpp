/*
 * Converts images row by row into floats or packed single planes, with integer weights for gray
 * and YCrCb. orderOf finds where blue, green and red lie in a three-byte pixel. Each input row
 * starts at a multiple of the pitch, while the output runs on without gaps.
 */
#include "kestrix/optional/image_conversions.h"

#include <cmath>
#include <cstring>

#include "platform/numeric.h"

namespace {

// How the three bytes of a pixel lie.
struct Order {
    int blue, green, red;
};
// order is filled even when the result is false, so callers must look at the result before they
// use it.
bool orderOf(uint32_t format, Order* order) {
    *order = format == PIXFMT_BGR24 ? Order{0, 1, 2} : Order{2, 1, 0};
    return isRgb24(format);
}

}  // namespace

void kxBgrToLuv(const ImageDesc* src, float* out) {
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        for (int x = 0; x < src->width; ++x, p += 3, out += 3) {
            const float b = p[0], g = p[1], r = p[2];
            const float X = 0.4125f * r + 0.3576f * g + 0.1804f * b;
            const float Y = 0.2125f * r + 0.7154f * g + 0.0721f * b;
            const float Z = 0.0193f * r + 0.1192f * g + 0.9502f * b;
            // d is 0 only for black, since all factors are positive, and the scale of 255 cancels
            // in the ratios below. White has t = 1 and L = 116 - 16 = 100, with u and v near 0.
            const float t = Y / 255.f, d = X + 15 * Y + 3 * Z;
            const float L = t > 0.008856f ? 116 * float(std::pow(double(t), 0.3333333432674408)) - 16 : 903.3f * t;
            out[0] = L;
            out[1] = d != 0 ? 13 * L * (4 * X / d - 0.19784978f) : 0.f;
            out[2] = d != 0 ? 13 * L * (9 * Y / d - 0.46834508f) : 0.f;
        }
    }
}

const ImageDesc* kxImageToGray(const ImageDesc* src, uint8_t* out) {
    Order order;
    const bool colour = orderOf(src->format, &order);
    const bool luma = isSemiPlanar420(src->format) || src->format == PIXFMT_GRAY;
    if (!colour && !luma && src->format != PIXFMT_YUV24) return src;
    // The three colour factors add up to 2^20, so white stays 255; 0x80000 is a half for rounding.
    for (int y = 0; y < src->height; ++y, out += src->width) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        if (luma)
            std::memcpy(out, p, src->width);
        else
            for (int x = 0; x < src->width; ++x, p += 3)
                out[x] = colour ? uint8_t((119538 * p[order.blue] + 615514 * p[order.green] + 313524 * p[order.red] +
                                           0x80000) >>
                                          20)
                                : p[0];
    }
    return src;
}

const ImageDesc* kxImageToYCrCbPlanes(const ImageDesc* src, uint8_t* luma, uint8_t* cr, uint8_t* cb) {
    if (src->format == PIXFMT_GRAY) return kxImageToGray(src, luma);
    Order order;
    const bool colour = orderOf(src->format, &order);
    if (!colour && src->format != PIXFMT_YUV24) return src;
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        for (int x = 0; x < src->width; ++x, p += 3, ++luma, ++cr, ++cb) {
            if (!colour) {
                *luma = p[0], *cb = p[1], *cr = p[2];
                continue;
            }
            const int b = p[order.blue], r = p[order.red];
            // The factors add up to 2^14, so level fits a byte. Cr and Cb can leave that range:
            // pure red has level 76, and its Cr of 128 + 128 = 256 is cut to 255.
            const int level = (1868 * b + 9617 * p[order.green] + 4899 * r + 8192) >> 14;
            *luma = uint8_t(level);
            *cr = clampToByte(128 + (((r - level) * 11682 + 8192) >> 14));
            *cb = clampToByte(128 + (((b - level) * 9241 + 8192) >> 14));
        }
    }
    return src;
}
