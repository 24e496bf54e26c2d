// Remapping of camera frames.
#include "kestrix/remap_frame.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/film_frame.h"
#include "platform/numeric.h"

namespace {

// Truncates into low .. high; NaN gives low.
inline int clampedPosition(float at, float low, float high) {
    // The comparison has to stay this way round: it is false for NaN and so picks low, whereas at
    // < low ? low : at would pass NaN on to the cast, whose result is undefined.
    at = at > low ? at : low;
    return static_cast<int>(at < high ? at : high);
}

// Copied because p need not be aligned. The byte order doesn't matter to a caller that adds up all
// four.
inline uint32_t fourBytes(const uint8_t* p) {
    uint32_t v;
    std::memcpy(&v, p, 4);
    return v;
}

void remapLuma(const ImageDesc& src, uint8_t* dst, int64_t count, const float* tableX, const float* tableY) {
    const int64_t pitch = src.pitch[0];
    // The window reaches from x - 1 to x + 2. In a frame 640 wide x ends at 637, and the columns
    // read are 636 to 639. Frames under 4 pixels a side would leave no valid position, so the
    // caller sorts them out.
    const float right = static_cast<float>(src.width - 3), bottom = static_cast<float>(src.height - 3);
    for (int64_t i = 0; i < count; ++i) {
        const int x = clampedPosition(tableX[i], 1, right), y = clampedPosition(tableY[i], 1, bottom);
        const uint8_t* p = src.plane[0] + (y - 1) * pitch + x - 1;
        // The sixteen bytes add up in two halves of a word.
        uint32_t sum = 0;
        for (int r = 0; r < 4; ++r, p += pitch) {
            const uint32_t row = fourBytes(p);
            // Even and odd bytes go to separate 16-bit halves. Each half collects eight bytes, at
            // most 2040, so nothing carries over into the other.
            sum += (row & 0x00FF00FF) + (row >> 8 & 0x00FF00FF);
        }
        // The full sum is at most 4080, which the shift brings to 255.
        dst[i] = static_cast<uint8_t>(((sum & 0xFFFF) + (sum >> 16)) >> 4);
    }
}

// The sum of the byte at p and those of its right, lower and diagonal neighbours. step: bytes a pixel.
inline int boxSum(const uint8_t* p, int64_t pitch, int step) { return p[0] + p[step] + p[pitch] + p[pitch + step]; }

}  // namespace

bool kxCanRemap(uint32_t format) { return isRgb24(format) || isFilmFormat(format) || format == PIXFMT_GRAY; }

void kxRemapPlane(const ImageDesc* src, uint8_t* dst, int32_t width, int32_t height, const float* tableX,
                  const float* tableY, int32_t, ParallelEngine*) {
    const int64_t count = int64_t(width) * height, pitch = src->pitch[0];
    const bool colour = isRgb24(src->format);
    // Comes before the size check: an unserved format leaves dst untouched, while a frame that is
    // too small fills it with 0.
    if (!kxCanRemap(src->format)) return;
    if (src->width < 4 || src->height < 4) {
        std::memset(dst, 0, count);
        return;
    }
    if (isFilmFormat(src->format)) {
        remapLuma(*src, dst, count, tableX, tableY);
        return;
    }
    for (int64_t i = 0; i < count; ++i) {
        const int x = saturateToInt<int>(tableX[i]), y = saturateToInt<int>(tableY[i]);
        // The last column and row are excluded because boxSum also reads the right and lower
        // neighbours.
        if (x < 0 || x >= src->width - 1 || y < 0 || y >= src->height - 1) {
            dst[i] = 0;
            continue;
        }
        const uint8_t* p = src->plane[0] + y * pitch + x * (colour ? 3 : 1);
        // Colour takes all twelve bytes of the four pixels with equal weight, so B, G, R and R, G,
        // B give the same brightness.
        dst[i] =
            static_cast<uint8_t>(colour ? (boxSum(p, pitch, 3) + boxSum(p + 1, pitch, 3) + boxSum(p + 2, pitch, 3)) / 12
                                        : boxSum(p, pitch, 1) >> 2);
    }
}

// The source's format alone decides how many bytes a pixel are written; dst's own isn't looked at.
// A format outside the three branches writes nothing.
void kxRemapImage(const ImageDesc* src, ImageDesc* dst, const float* tableX, const float* tableY, int32_t mul) {
    const uint32_t format = src->format;
    const int64_t pitch = src->pitch[0];
    // value(out, x, y, tx, ty) writes one pixel; (x, y) is the truncated position.
    auto each = [&](int bytes, auto value) {
        for (int r = 0; r < dst->height; ++r) {
            uint8_t* out = dst->plane[0] + int64_t(r) * dst->pitch[0];
            // Only the first dst->width entries of a table row are read: with a width of 100 and
            // mul = 2, row 3 starts at entry 600.
            const int64_t entry = int64_t(r) * dst->width * mul;
            for (int c = 0; c < dst->width; ++c, out += bytes) {
                const float tx = tableX[entry + c], ty = tableY[entry + c];
                const int x = saturateToInt<int>(tx), y = saturateToInt<int>(ty);
                // One pixel stricter than kxRemapPlane: in a frame 640 wide x ends at 637 here, at
                // 638 there.
                if (x < 0 || x >= src->width - 2 || y < 0 || y >= src->height - 2)
                    std::memset(out, 0, bytes);
                else
                    value(out, x, y, tx, ty);
            }
        }
    };
    if (format == PIXFMT_GRAY) {
        // Gray is the one format that uses the fractions of the position, blending four pixels and
        // rounding to the nearest value. The other two average whole pixels and truncate.
        each(1, [&](uint8_t* out, int x, int y, float tx, float ty) {
            const uint8_t *p = src->plane[0] + y * pitch + x, *q = p + pitch;
            const float fx = tx - static_cast<float>(x), fy = ty - static_cast<float>(y);
            const float top = p[0] + fx * (p[1] - p[0]), bottom = q[0] + fx * (q[1] - q[0]);
            *out = clampToByte(static_cast<int>(std::floor(top + fy * (bottom - top) + 0.5)));
        });
    } else if (isRgb24(format)) {
        each(3, [&](uint8_t* out, int x, int y, float, float) {
            const uint8_t* p = src->plane[0] + y * pitch + 3 * x;
            // Each channel is averaged by itself, so the source's channel order carries over to
            // dst.
            for (int k = 0; k < 3; ++k) out[k] = static_cast<uint8_t>(boxSum(p + k, pitch, 3) >> 2);
        });
    } else if (isFilmFormat(format)) {
        const ChromaView chroma = chromaView(*src);
        // The last cell of an odd side has no neighbour of its own.
        const int lastX = std::max(src->width / 2 - 2, 0), lastY = std::max(src->height / 2 - 2, 0);
        each(3, [&](uint8_t* out, int x, int y, float, float) {
            // cx is an offset in bytes, hence the factor step, while cy counts rows.
            const int cx = std::min(x / 2, lastX) * chroma.step, cy = std::min(y / 2, lastY);
            out[0] = static_cast<uint8_t>(boxSum(src->plane[0] + y * pitch + x, pitch, 1) >> 2);
            out[1] = static_cast<uint8_t>(boxSum(chroma.u.row(cy) + cx, chroma.u.pitch, chroma.step) >> 2);
            out[2] = static_cast<uint8_t>(boxSum(chroma.v.row(cy) + cx, chroma.v.pitch, chroma.step) >> 2);
        });
    }
}
