// One pixel's hue, saturation and lightness, and the formats it is read from.
#include "platform/mcv/optional/hsl.h"

#include <algorithm>
#include <array>

#include "platform/numeric.h"
#include "platform/yuv_pixel.h"

namespace {

// Holds 65536 / i, so that dividing by a value up to 255 becomes a multiplication and a shift by
// 16. Entry 1 is 65535 because 65536 does not fit in 16 bits. Entry 0 is not read for 8-bit
// channels, as a gray pixel returns before either lookup.
constexpr std::array<uint16_t, 256> makeReciprocals() {
    std::array<uint16_t, 256> table = {65535, 65535};
    for (size_t i = 2; i < table.size(); ++i) table[i] = uint16_t(65536 / i);
    return table;
}
constexpr auto mcvHslRecip = makeReciprocals();

struct Bgr {
    uint32_t b, g, r;
};

template <class Pixel>
int32_t convert(uint8_t* dst, int dstPitch, uint32_t width, uint32_t height, Pixel&& pixel) {
    // The I420 reader relies on this refusal: for a side of 1 its unsigned height / 2 - 1 would
    // wrap round.
    if (width < 3 || height < 3) return MCV_REFUSED;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            // The reader passed in hides the source format; here the width comes first, while
            // convert565 takes the height first.
            const Bgr p = pixel(x, y);
            mcvPixelBGRToHSL(p.b, p.g, p.r, dst + int64_t(y) * dstPitch + 3 * int64_t(x));
        }
    return MCV_OK;
}

// The colour in the low five bits first.
int32_t convert565(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, int srcPitch, int dstPitch,
                   bool blueLow) {
    if (!src || !dst) return MCV_NULL;
    return convert(dst, dstPitch, width, height, [&](uint32_t x, uint32_t y) {
        // Joining single bytes makes the word little-endian on every machine and needs no
        // alignment of the source.
        const uint8_t* p = reinterpret_cast<const uint8_t*>(src) + int64_t(y) * srcPitch + 2 * int64_t(x);
        const uint32_t word = uint32_t(p[0] | p[1] << 8);
        // Zeros fill the low bits, so a full 31 becomes 248 and a full 63 becomes 252.
        const uint32_t low = (word & 31) << 3, green = (word >> 5 & 63) << 2, high = word >> 11 << 3;
        return blueLow ? Bgr{low, green, high} : Bgr{high, green, low};
    });
}

}  // namespace

void mcvPixelBGRToHSL(uint32_t b, uint32_t g, uint32_t r, uint8_t* out) {
    const int blue = int(b), green = int(g), red = int(r);
    const int most = std::max({blue, green, red}), least = std::min({blue, green, red});
    const int lightness = (most + least + 1) >> 1, delta = most - least;
    out[2] = uint8_t(lightness);
    if (delta == 0) {
        out[0] = 170;
        out[1] = 0;
        return;
    }
    // The sum stays within 255 on both branches, which keeps the table index in range as long as
    // the channels are 8-bit values.
    const int sum = lightness >= 128 ? 510 - (most + least) : most + least;
    // Half the sum is added for rounding. Red 200, green 100, blue 0 has sum and delta 200: 51100
    // * 327 >> 16 = 254.
    out[1] = uint8_t(std::min((delta * 255 + (sum >> 1)) * int64_t(mcvHslRecip[size_t(sum)]) >> 16, int64_t(255)));
    int base = 170, distance = green - red;
    // On a tie green wins over red, and red over blue.
    if (green == most) {
        base = 85;
        distance = red - blue;
    } else if (red == most) {
        base = 0;
        distance = blue - green;
    }
    // The shift rounds down for negative values too. Red 200, green 100, blue 0 gives distance
    // -100: (100 - 4200) * 327 >> 16 = -21, so the hue is 21.
    out[0] = clampToByte(base - (((delta >> 1) + 42 * distance) * int(mcvHslRecip[size_t(delta)]) >> 16));
}

int32_t mcvCvtBGR24ToHSL(const uint8_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                         int32_t dstPitch) {
    if (!src || !dst) return MCV_NULL;
    return convert(dst, dstPitch, width, height, [&](uint32_t x, uint32_t y) {
        const uint8_t* p = src + int64_t(y) * srcPitch + 3 * int64_t(x);
        return Bgr{p[0], p[1], p[2]};
    });
}

int32_t mcvCvtRGB565ToHSL(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                          int32_t dstPitch) {
    return convert565(src, dst, height, width, srcPitch, dstPitch, true);
}

int32_t mcvCvtBGR565ToHSL(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, int32_t srcPitch,
                          int32_t dstPitch) {
    return convert565(src, dst, height, width, srcPitch, dstPitch, false);
}

int32_t mcvCvtI420ToHSL(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t width, uint32_t height,
                        uint8_t* dst, int32_t yPitch, int32_t uvPitch, int32_t dstPitch) {
    if (!y || !u || !v || !dst) return MCV_NULL;
    return convert(dst, dstPitch, width, height, [&](uint32_t px, uint32_t py) {
        // An odd last column or row takes the chroma next to it.
        const int64_t row = std::min(py / 2, height / 2 - 1), column = std::min(px / 2, width / 2 - 1);
        uint8_t bgr[3];
        yuvToBgr(y[int64_t(py) * yPitch + px], u[row * uvPitch + column], v[row * uvPitch + column], bgr);
        return Bgr{bgr[0], bgr[1], bgr[2]};
    });
}
