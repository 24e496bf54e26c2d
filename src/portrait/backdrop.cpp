/*
 * Multiplies a semi-planar photo by a toned mask, so that luma falls to 0 and chroma to gray where
 * the mask is low. The mask first goes through the tone table into a scratch image, which is
 * scaled if its size differs from the photo's, and then gives each photo row its factors. Rows are
 * spread over the pool, and each output sample comes from the photo's sample at the same place, so
 * out may be the photo itself.
 */
#include "portrait/backdrop.h"

#include "portrait/mask_image.h"
#include "portrait/mask_resize.h"

namespace {

uint8_t* row(const ImageDesc& image, int y, int plane = 0) {
    return image.plane[plane] + int64_t(y) * image.pitch[plane];
}

// A share of 255 still takes one off each value above 0, because the shift divides by 256: 200 *
// 255 >> 8 is 199.
void darkenLuma(const uint8_t* from, const uint8_t* share, int width, uint8_t* to) {
    for (int x = 0; x < width; ++x) to[x] = uint8_t(uint16_t(from[x] * share[x]) >> 8);
}

// Each pair by the share of its first pixel.
void darkenChroma(const uint8_t* from, const uint8_t* share, int pairs, uint8_t* to) {
    for (int i = 0; i < pairs; ++i) {
        // The two weights add up to 255, so the sum is at most 65025 and fits 16 bits. With a = 0
        // both bytes become 127, whatever they were.
        const uint16_t a = share[2 * i], gray = uint16_t(128 * (255 - a));
        to[2 * i] = uint8_t(uint16_t(from[2 * i] * a + gray) >> 8);
        to[2 * i + 1] = uint8_t(uint16_t(from[2 * i + 1] * a + gray) >> 8);
    }
}

}  // namespace

const uint8_t shelumaAlphaToneTable[256] = {
    0,   0,   0,   0,   0,   1,   1,   1,   1,   1,   1,   1,   1,   2,   2,   2,   2,   2,   2,   2,   3,   3,
    3,   3,   3,   3,   4,   4,   4,   4,   4,   4,   5,   5,   5,   5,   5,   6,   6,   6,   6,   7,   7,   7,
    7,   8,   8,   8,   9,   9,   9,   9,   10,  10,  10,  11,  11,  11,  12,  12,  13,  13,  13,  14,  14,  15,
    15,  16,  16,  16,  17,  17,  18,  18,  19,  19,  20,  21,  21,  22,  22,  23,  24,  24,  25,  25,  26,  27,
    27,  28,  29,  30,  30,  31,  32,  33,  33,  34,  35,  36,  37,  38,  39,  39,  40,  41,  42,  43,  44,  45,
    46,  47,  49,  51,  54,  58,  61,  66,  70,  75,  80,  85,  90,  95,  100, 106, 111, 116, 121, 126, 131, 136,
    141, 146, 152, 158, 164, 169, 175, 181, 186, 191, 196, 201, 205, 208, 211, 213, 214, 215, 216, 217, 218, 219,
    220, 221, 222, 222, 223, 224, 225, 226, 226, 227, 228, 229, 229, 230, 231, 231, 232, 233, 233, 234, 235, 235,
    236, 236, 237, 237, 238, 238, 239, 239, 240, 240, 241, 241, 242, 242, 243, 243, 243, 244, 244, 245, 245, 245,
    246, 246, 246, 247, 247, 247, 247, 248, 248, 248, 249, 249, 249, 249, 250, 250, 250, 250, 250, 251, 251, 251,
    251, 251, 251, 252, 252, 252, 252, 252, 252, 252, 253, 253, 253, 253, 253, 253, 253, 253, 254, 254, 254, 254,
    254, 254, 254, 254, 254, 254, 254, 255, 255, 255, 255, 255, 255, 255,
};

uint32_t putOnBlack(ParallelEngine* pool, const ImageDesc& photo, const ImageDesc& mask, const ImageDesc& out) {
    return guarded([&]() -> uint32_t {
        // Toned before any scaling: the curve isn't straight, so scaling first would give other
        // values.
        ScratchMask share(nullptr, mask.width, mask.height);
        forRows(pool, mask.height,
                [&](int y) { applyTable(shelumaAlphaToneTable, row(mask, y), mask.width, row(share.desc, y)); });
        if (mask.width != photo.width || mask.height != photo.height) {
            ScratchMask fitted(nullptr, photo.width, photo.height);
            const uint32_t status = scaleGray(nullptr, &share.desc, &fitted.desc);
            if (status != QVX_OK) return status;
            share = std::move(fitted);
        }
        forRows(pool, photo.height, [&](int y) {
            darkenLuma(row(photo, y), row(share.desc, y), photo.width, row(out, y));
            // Chroma row y / 2 is done along with the odd luma row, by the share of the even row
            // above: y = 5 takes chroma row 2 and share row 4.
            if (y % 2) darkenChroma(row(photo, y / 2, 1), row(share.desc, y - 1), photo.width / 2, row(out, y / 2, 1));
        });
        return QVX_OK;
    });
}
