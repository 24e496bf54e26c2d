// Walks the destination through the inverse transform, one channel after the other.
#include "platform/mcv/optional/warp_affine.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "platform/numeric.h"

namespace {

constexpr int kBits = 11;  // fraction bits of a source position
constexpr int kOne = 1 << kBits;

// The inverse transform: source position = (xx * x + xy * y + x0, yx * x + yy * y + y0), in 2048ths.
struct Inverse {
    int32_t xx, xy, yx, yy;
    float x0, y0;

    // The order of the roundings is part of the result.
    explicit Inverse(const float* m) {
        const float determinant = std::fma(m[0], m[4], -(m[1] * m[3]));
        // A singular matrix of finite values makes every coefficient 0, so the whole destination
        // takes source pixel (0, 0).
        const double inverse = determinant == 0 ? 0.0 : 1.0 / double(determinant);
        const float a11 = float(inverse * m[4]), a12 = float(-inverse * m[1]);
        const float a21 = float(-inverse * m[3]), a22 = float(inverse * m[0]);
        const float b1 = -std::fma(a11, m[2], m[5] * a12), b2 = -std::fma(a21, m[2], m[5] * a22);
        auto fixed = [](float v) { return saturateToInt<int32_t>(v * float(kOne)); };
        // For m = {2, 0, 10, 0, 2, 20} the determinant is 4, so a11 = 0.5, xx = 1024, b1 = -5 and
        // x0 = -10240. Destination column 10 then reads 10 * 1024 - 10240 = 0, which is source
        // column 0.
        xx = fixed(a11);
        xy = fixed(a12);
        yx = fixed(a21);
        yy = fixed(a22);
        x0 = float(fixed(b1));
        y0 = float(fixed(b2));
    }
};

struct Size {
    int64_t width, height;
};

// Samples that lie 2^Shift luma pixels apart in both directions.
struct Channel {
    const uint8_t* src;
    int srcPitch;
    uint8_t* dst;
    int dstPitch;
    int step;   // bytes from one sample to the next
    int shift;  // 0, or 1 for halved chroma
};

void warp(const Channel& c, Size src, Size dst, const Inverse& t) {
    const int each = 1 << c.shift;
    // Halved planes have no sample for an odd last column or row.
    const int64_t lastColumn = (src.width >> c.shift) - 1, lastRow = (src.height >> c.shift) - 1;
    // Only positions that have a chroma sample are visited: 641 columns become 640 for halved
    // planes.
    const int64_t width = dst.width & -each, height = dst.height & -each;
    // Takes luma coordinates. In a source 5 wide, chroma has columns 0 and 1; luma column 4 would
    // give 2, so it is held at 1.
    auto at = [&](int64_t x, int64_t y) {
        return int(c.src[std::min(y >> c.shift, lastRow) * c.srcPitch + std::min(x >> c.shift, lastColumn) * c.step]);
    };
    float rowX = t.x0, rowY = t.y0;
    for (int64_t y = 0; y < height; ++y, rowX += float(t.xy), rowY += float(t.yy)) {
        // Skipped rows still advance rowX and rowY, one float addition each, so chroma meets the
        // same rounded row starts as luma.
        if (y % each) continue;
        const int64_t startX = saturateToInt<int32_t>(rowX), startY = saturateToInt<int32_t>(rowY);
        uint8_t* out = c.dst + (y >> c.shift) * c.dstPitch;
        for (int64_t x = 0; x < width; x += each, out += c.step) {
            // Multiplied out rather than summed, so steps of 2 reach the same positions as steps
            // of 1. 64 bits are needed because x * 2048 exceeds int32_t from x = 1048576 on.
            const int64_t px = startX + x * t.xx, py = startY + x * t.yx;
            // The shift rounds towards minus infinity: px = -1 gives ix = -1, which is outside,
            // where a division would give 0.
            const int64_t ix = px >> kBits, iy = py >> kBits;
            if (ix < 0 || iy < 0 || ix >= src.width || iy >= src.height) {
                *out = 0;
                continue;
            }
            const int fx = int(px - ix * kOne), fy = int(py - iy * kOne);
            // Neighbours are one luma pixel apart for chroma too: from ix = 4 both fall on sample
            // 2 and nothing blends, from ix = 5 they are samples 2 and 3. In the last column or
            // row a pixel blends with itself.
            const int64_t x1 = std::min(ix + 1, src.width - 1), y1 = std::min(iy + 1, src.height - 1);
            // px = 3000 gives ix = 1 and fx = 952; samples 100 and 200 then make (200 * 952 + 100
            // * 1096) >> 11 = 146. Both directions round down.
            const int top = (at(x1, iy) * fx + at(ix, iy) * (kOne - fx)) >> kBits;
            const int bottom = (at(x1, y1) * fx + at(ix, y1) * (kOne - fx)) >> kBits;
            *out = uint8_t((bottom * fy + top * (kOne - fy)) >> kBits);
        }
    }
}

int32_t warpAll(std::initializer_list<Channel> channels, Size src, Size dst, const float* m) {
    // All channels are checked before the first is written, so a null plane leaves the destination
    // untouched.
    for (const Channel& c : channels)
        if (!c.src || !c.dst) return MCV_NULL;
    if (std::min({src.width, src.height, dst.width, dst.height}) < 5) return MCV_REFUSED;
    const Inverse inverse(m);
    for (const Channel& c : channels) warp(c, src, dst, inverse);
    return MCV_OK;
}

}  // namespace

int32_t mcvWarpAffine(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                      uint32_t dstWidth, uint32_t dstHeight, int32_t dstPitch, const float* m) {
    return warpAll({{src, srcPitch, dst, dstPitch, 1, 0}}, {srcWidth, srcHeight}, {dstWidth, dstHeight}, m);
}

int32_t mcvWarpAffine32(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                        uint32_t dstWidth, uint32_t dstHeight, int32_t dstPitch, const float* m) {
    // Tested before the byte offsets are added, since a null pointer with an offset would no
    // longer compare as null.
    if (!src || !dst) return MCV_NULL;
    auto byte = [&](int i) { return Channel{src + i, srcPitch, dst + i, dstPitch, 4, 0}; };
    return warpAll({byte(0), byte(1), byte(2), byte(3)}, {srcWidth, srcHeight}, {dstWidth, dstHeight}, m);
}

int32_t mcvWarpAffineNV21(const uint8_t* srcY, int32_t srcYPitch, const uint8_t* srcUV, int32_t srcUVPitch,
                          uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY, int32_t dstYPitch, uint8_t* dstUV,
                          int32_t dstUVPitch, uint32_t dstWidth, uint32_t dstHeight, const float* m) {
    if (!srcUV || !dstUV) return MCV_NULL;
    // Each byte of a pair is resampled as a channel of its own, with samples 2 bytes apart.
    auto chroma = [&](int i) { return Channel{srcUV + i, srcUVPitch, dstUV + i, dstUVPitch, 2, 1}; };
    return warpAll({{srcY, srcYPitch, dstY, dstYPitch, 1, 0}, chroma(0), chroma(1)}, {srcWidth, srcHeight},
                   {dstWidth, dstHeight}, m);
}

int32_t mcvWarpAffineI420(const uint8_t* srcY, int32_t srcYPitch, const uint8_t* srcU, int32_t srcUPitch,
                          const uint8_t* srcV, int32_t srcVPitch, uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                          int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV, int32_t dstVPitch,
                          uint32_t dstWidth, uint32_t dstHeight, const float* m) {
    return warpAll({{srcY, srcYPitch, dstY, dstYPitch, 1, 0},
                    {srcU, srcUPitch, dstU, dstUPitch, 1, 1},
                    {srcV, srcVPitch, dstV, dstVPitch, 1, 1}},
                   {srcWidth, srcHeight}, {dstWidth, dstHeight}, m);
}
