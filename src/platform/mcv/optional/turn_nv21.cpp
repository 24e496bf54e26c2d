// Treats luma bytes and chroma pairs alike, as elements of their planes.
#include "platform/mcv/optional/turn_nv21.h"

#include <cstring>

#include "platform/image_desc.h"
#include "platform/rotate.h"

namespace {

// A plane of an NV21 image as elements: luma bytes, or chroma pairs.
struct Elements {
    uint8_t* data;
    int pitch, width, height, bytes;
    uint8_t* at(int x, int y) const { return data + int64_t(y) * pitch + int64_t(x) * bytes; }
};

Elements elements(const ImageDesc& image, int plane) {
    // For plane 1 the halves round down and an element is 2 bytes: 1283 x 723 gives 641 x 361
    // pairs.
    return {image.plane[plane], image.pitch[plane], image.width >> plane, image.height >> plane, 1 + plane};
}

template <class Place>
int32_t movePlanes(const ImageDesc* src, const ImageDesc* dst, Place&& place) {
    if (!src || !dst) return MCV_NULL;
    if (src->format != PIXFMT_NV21) return MCV_REFUSED;
    // The callbacks loop over the source's size, so each destination plane must be at least as
    // large.
    for (int plane = 0; plane < 2; ++plane) place(elements(*src, plane), elements(*dst, plane));
    return MCV_OK;
}

}  // namespace

void mcvRotateNV21(const ImageDesc* src, const ImageDesc* dst, int32_t mode) {
    const bool quarter = mode == 1 || mode == 3;
    for (int plane = 0; plane < 2; ++plane) {
        const Elements from = elements(*src, plane), to = elements(*dst, plane);
        // 8 luma pixels and 4 chroma pairs span the same width, so both planes stop at the same
        // place: 1283 columns carry 1280 bytes and 640 pairs.
        const int block = 8 >> plane;
        const int width = from.width / block * block, height = quarter ? from.height / block * block : from.height;
        // The part that is carried over begins at the source's first corner: find where that corner goes.
        uint8_t* out = mode == 1   ? to.at(from.height - height, 0)
                       : mode == 3 ? to.at(0, from.width - width)
                                   : to.at(from.width - width, 0);
        // Chroma must move as whole pairs. With mode 1 and 723 luma rows, 720 are carried over and
        // out begins at column 3, because row 0 lands in the last column.
        const auto turn = plane == 0 ? imgRotatePlaneBands : imgRotatePairsBands;
        turn(nullptr, 1,
             mode == 1   ? 90
             : mode == 3 ? 270
                         : 180,
             from.data, from.pitch, width, height, out, to.pitch, quarter ? height : width, quarter ? width : height);
    }
}

int32_t mcvMirrorNV21(const ImageDesc* src, const ImageDesc* dst) {
    return movePlanes(src, dst, [](const Elements& from, const Elements& to) {
        // An element is copied whole, so a chroma pair changes place while its two bytes keep
        // their order.
        for (int y = 0; y < from.height; ++y)
            for (int x = 0; x < from.width; ++x)
                std::memcpy(to.at(from.width - 1 - x, y), from.at(x, y), size_t(from.bytes));
    });
}

int32_t mcvFlipNV21(const ImageDesc* src, const ImageDesc* dst) {
    return movePlanes(src, dst, [](const Elements& from, const Elements& to) {
        for (int y = 0; y < from.height; ++y)
            std::memcpy(to.at(0, from.height - 1 - y), from.at(0, y), size_t(from.width) * from.bytes);
    });
}

int32_t mcvEvenBytes(const uint8_t* src, uint8_t* dst, uint32_t dstWidth, uint32_t height, int32_t srcPitch,
                     int32_t dstPitch) {
    if (!src || !dst) return MCV_NULL;
    if (dstWidth < 8) return MCV_REFUSED;
    // The last byte read in a row is at 2 * dstWidth - 2. The index is 64-bit because doubling x
    // could wrap in 32 bits.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < dstWidth; ++x)
            dst[int64_t(y) * dstPitch + x] = src[int64_t(y) * srcPitch + 2 * int64_t(x)];
    return MCV_OK;
}
