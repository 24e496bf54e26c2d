// NV21 to and from NV21_410, which has one V, U pair for 4 x 4 pixels. In all rows here, the two channels lie side
// by side: the next sample of a channel is 2 bytes on.
#include "platform/mcv/optional/convert_quarter_chroma.h"

#include <algorithm>
#include <cstring>

namespace {

uint32_t check(const ImageDesc* src, uint32_t source, const ImageDesc* dst, uint32_t destination) {
    if (!src || !dst) return uint32_t(MCV_NULL);
    const bool fits = src->format == source && dst->format == destination && src->width == dst->width &&
                      src->height == dst->height && src->width >= 4 && src->height >= 4 && src->width % 4 == 0 &&
                      src->height % 4 == 0;
    return uint32_t(fits ? MCV_OK : MCV_REFUSED);
}

void copyLuma(const ImageDesc& src, const ImageDesc& dst) {
    if (src.plane[0] == dst.plane[0]) return;
    for (int64_t y = 0; y < src.height; ++y)
        std::memcpy(dst.plane[0] + y * dst.pitch[0], src.plane[0] + y * src.pitch[0], size_t(src.width));
}

uint8_t* chromaRow(const ImageDesc& image, int row) { return image.plane[1] + int64_t(row) * image.pitch[1]; }

uint8_t mean(int a, int b) { return uint8_t((a + b + 1) >> 1); }
uint8_t mean(int a, int b, int c, int d) { return uint8_t((a + b + c + d + 2) >> 2); }

}  // namespace

uint32_t mcvCvtNV21ToNV21_410(const ImageDesc* src, ImageDesc* dst) {
    const uint32_t status = check(src, PIXFMT_NV21, dst, PIXFMT_NV21_410);
    if (status != MCV_OK) return status;
    copyLuma(*src, *dst);
    for (int y = 0; y < src->height / 4; ++y) {
        const uint8_t *a = chromaRow(*src, 2 * y), *b = chromaRow(*src, 2 * y + 1);
        uint8_t* out = chromaRow(*dst, y);
        for (int i = 0; i < src->width / 2; ++i) {
            const int from = i / 2 * 4 + i % 2;
            out[i] = mean(a[from], a[from + 2], b[from], b[from + 2]);
        }
    }
    return MCV_OK;
}

uint32_t mcvCvtNV21ToNV21_410Alt(const ImageDesc* src, ImageDesc* dst) {
    const uint32_t status = mcvCvtNV21ToNV21_410(src, dst);
    if (status != MCV_OK) return status;
    for (int y = 0; y < dst->height / 2; ++y) {
        const int used = y < dst->height / 4 ? dst->width / 2 : 0;
        std::memset(chromaRow(*dst, y) + used, 0, size_t(dst->pitch[1] - used));
    }
    return MCV_OK;
}

// Each result lies between a sample, its left neighbour and the row above.
uint32_t mcvCvtNV21_410ToNV21(const ImageDesc* src, ImageDesc* dst) {
    const uint32_t status = check(src, PIXFMT_NV21_410, dst, PIXFMT_NV21);
    if (status != MCV_OK) return status;
    copyLuma(*src, *dst);
    for (int y = 0; y < src->height / 4; ++y) {
        const uint8_t *above = chromaRow(*src, std::max(y - 1, 0)), *row = chromaRow(*src, y);
        uint8_t *upper = chromaRow(*dst, 2 * y), *lower = chromaRow(*dst, 2 * y + 1);
        for (int i = 0; i < src->width / 2; ++i) {
            const int left = i < 2 ? i : i - 2, to = i / 2 * 4 + i % 2;
            upper[to] = mean(above[left], above[i]);
            upper[to + 2] = above[i];
            lower[to] = mean(above[left], above[i], row[left], row[i]);
            lower[to + 2] = mean(above[left], row[left]);
        }
    }
    return MCV_OK;
}

// Each result lies between a sample, its right neighbour and the row above. From the last sample to the first, so
// that in one image nothing is overwritten before it was read.
uint32_t mcvCvtNV21_410ToNV21Alt(const ImageDesc* src, ImageDesc* dst) {
    const uint32_t status = check(src, PIXFMT_NV21_410, dst, PIXFMT_NV21);
    if (status != MCV_OK) return status;
    copyLuma(*src, *dst);
    for (int y = src->height / 4 - 1; y >= 0; --y) {
        const uint8_t *above = chromaRow(*src, std::max(y - 1, 0)), *row = chromaRow(*src, y);
        uint8_t *upper = chromaRow(*dst, 2 * y), *lower = chromaRow(*dst, 2 * y + 1);
        const int samples = src->width / 2;
        for (int i = samples - 1; i >= 0; --i) {
            const int right = i + 2 < samples ? i + 2 : i, to = i / 2 * 4 + i % 2;
            const int a = above[i], aRight = above[right], c = row[i], cRight = row[right];
            upper[to] = mean(a, c);
            upper[to + 2] = mean(a, aRight, c, cRight);
            lower[to] = uint8_t(c);
            lower[to + 2] = mean(c, cRight);
        }
    }
    return MCV_OK;
}
