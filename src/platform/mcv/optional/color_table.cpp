// Looks colours up, and blends tones by a mask.
#include "platform/mcv/optional/color_table.h"

#include <algorithm>
#include <cstring>

#include "platform/numeric.h"

namespace {

// Writes one table byte for each chosen pixel of a planar image into its plane 3 and, separately,
// pulls the luma and chroma of a one-buffer image towards other tones by a mask. Both look-up
// functions return early on a null pointer or another format, then share the helpers for plane
// addresses and table indexes. The mask blend changes its image in place and tests no pointers, so
// they must be valid beforehand.
int32_t check(const ImageDesc* img, const uint64_t* table) {
    if (!img || !table || img->format != PIXFMT_I422H) return MCV_NULL;
    for (const uint8_t* plane : img->plane)
        if (!plane) return MCV_NULL;
    return MCV_OK;
}

uint8_t* at(const ImageDesc& img, int plane, int x, int y) {
    return img.plane[plane] + int64_t(y) * img.pitch[plane] + x;
}

uint8_t lookUp(const ImageDesc& img, const uint64_t* table, int x, int y) {
    // Two pixels side by side share one u and v, but each row has its own, so x is halved and y
    // isn't.
    const int luma = *at(img, 0, x, y), u = *at(img, 1, x / 2, y), v = *at(img, 2, x / 2, y);
    // Luma 200, u 100 and v 50 give 6 * 1024 + 12 * 32 + 6 = 6534. Three times 255 gives the last
    // entry, 8191.
    return uint8_t(table[luma >> 5 << 10 | u >> 3 << 5 | v >> 3]);
}

}  // namespace

int32_t mcvLutMapI422H(const ImageDesc* img, const uint64_t* table, const int32_t* rect) {
    const int32_t status = check(img, table);
    if (status != MCV_OK) return status;
    const int32_t whole[] = {0, 0, img->width - 1, img->height - 1};
    if (!rect) rect = whole;
    // Cleared first, so that pixels outside the rectangle end as 0. The rectangle isn't cut to the
    // image and has to lie within it.
    for (int y = 0; y < img->height; ++y) std::memset(at(*img, 3, 0, y), 0, size_t(img->width));
    for (int y = rect[1]; y <= rect[3]; ++y)
        for (int x = rect[0]; x <= rect[2]; ++x) *at(*img, 3, x, y) = lookUp(*img, table, x, y);
    return MCV_OK;
}

int32_t mcvLutMapI422HHalf(const ImageDesc* img, const uint64_t* table) {
    const int32_t status = check(img, table);
    if (status != MCV_OK) return status;
    for (int y = 0; y + 1 < img->height; y += 2)
        for (int x = 0; x + 1 < img->width; x += 2)
            for (int i = 0; i < 2; ++i) std::memset(at(*img, 3, x, y + i), lookUp(*img, table, x, y), 2);
    return MCV_OK;
}

int32_t mcvMaskedToneNV21(const McvToneImage* img, const uint8_t* mask, int32_t maskPitch, const uint32_t* toneTable,
                          uint32_t strength) {
    uint8_t* chroma = img->data + int64_t(img->width) * img->height;
    for (int y = 0; y + 1 < img->height; y += 2)
        for (int x = 0; x + 1 < img->width; x += 2) {
            const uint8_t* m = mask + int64_t(y) * maskPitch + x;
            // At most 255, so old luma keeps at least 1/256 of the weight. With part 128, luma 100
            // and tone 180 give 140.
            const int sum = m[0] + m[1] + m[maskPitch] + m[maskPitch + 1], part = sum >> 2;
            for (int i = 0; i < 4; ++i) {
                uint8_t& luma = img->data[int64_t(y + i / 2) * img->width + x + i % 2];
                luma = uint8_t((luma * (256 - part) + int(toneTable[luma]) * part) >> 8);
            }
            const int amount = int(strength * uint32_t(sum) >> 10);
            auto raise = [amount](uint8_t& value, int factor) {
                // 16-bit products, as wide as the results were tuned with.
                const int target = 128 + (int16_t((value - 128) * factor) >> 8);
                // At amount 255, a U of 100 has the target 116 and would gain 15; the limit makes
                // it 109.
                value = clampToByte(value + std::clamp(int16_t((target - value) * amount) >> 8, 0, 9));
            };
            uint8_t* vu = chroma + int64_t(y / 2) * img->chromaPitch + x;
            if (vu[0] > 128) raise(vu[0], 332);
            if (vu[1] < 128) raise(vu[1], 102);
        }
    return MCV_OK;
}
