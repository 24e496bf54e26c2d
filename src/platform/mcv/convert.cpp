// Converts row by row: a piece of a row is read into one array a channel, run through a coefficient set, and
// written in the destination's layout. The formats of photographs take the vector code of convert_photo.h first.
#include "platform/mcv/convert.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "platform/mcv/convert_layout.h"
#include "platform/mcv/convert_photo.h"
#include "platform/mcv/convert_sets.h"
#include "platform/numeric.h"

namespace mcv {
namespace {

// Pixels at a time, so that the arrays stay in the first-level cache. Even: a piece begins with a whole chroma
// sample.
constexpr int kPiece = 512;

// R, G, B or Y, U, V of each pixel.
struct Piece {
    uint8_t channel[3][kPiece + 2];
};

// Where a piece lies in an image. chromaRow is a row of the chroma planes; -1 when they are not written.
struct Place {
    int y, chromaRow, x, count, chromaSamples;
};

uint8_t* rowOf(const ImageDesc& image, int plane, int row) {
    return image.plane[plane] + int64_t(row) * image.pitch[plane];
}

// The samples of one channel in a piece.
struct Samples {
    uint8_t* first;
    int count;
    bool half;  // one for two pixels
};

Samples samplesOf(const ImageDesc& image, const PixelLayout& layout, int channel, const Place& at) {
    const ChannelSite& site = layout.channel[channel];
    const bool chroma = channel > 0 && layout.model == Yuv, half = chroma && layout.halfColumns;
    uint8_t* row = rowOf(image, site.plane, chroma ? at.chromaRow : at.y);
    return {row + int64_t(half ? at.x / 2 : at.x) * site.step + site.offset, half ? at.chromaSamples : at.count, half};
}

// Hands the body its step as a constant, so that the compiler can make vector code of its loops.
template <class Body>
void withStep(int step, Body&& body) {
    if (step == 1) body(std::integral_constant<int, 1>());
    if (step == 2) body(std::integral_constant<int, 2>());
    if (step == 3) body(std::integral_constant<int, 3>());
    if (step == 4) body(std::integral_constant<int, 4>());
}

void read(const ImageDesc& image, const PixelLayout& layout, const Place& at, Piece& piece) {
    for (int c = 0; c < 3; ++c) {
        const Samples in = samplesOf(image, layout, c, at);
        uint8_t* out = piece.channel[c];
        withStep(layout.channel[c].step, [&](auto step) {
            if (in.half)
                for (int i = 0; i < in.count; ++i) out[2 * i] = out[2 * i + 1] = in.first[i * step];
            else
                for (int i = 0; i < in.count; ++i) out[i] = in.first[i * step];
        });
        if (in.half && 2 * in.count < at.count) out[at.count - 1] = out[at.count - 2];
    }
}

void write565(const Piece& piece, const PixelLayout& layout, int count, uint8_t* out) {
    const auto& c = piece.channel;
    for (int i = 0; i < count; ++i) {
        const int word = c[0][i] >> 3 << layout.channel[0].offset | c[1][i] >> 2 << layout.channel[1].offset |
                         c[2][i] >> 3 << layout.channel[2].offset;
        out[2 * i] = uint8_t(word);
        out[2 * i + 1] = uint8_t(word >> 8);
    }
}

// All bytes of a pixel together: one channel after the other would touch each cache line three times.
template <int Bytes>
void writePixels(const Piece& piece, const PixelLayout& layout, int count, uint8_t alpha, uint8_t* __restrict out) {
    uint8_t fourth[kPiece + 2];
    const uint8_t* byte[4] = {fourth, fourth, fourth, fourth};
    for (int c = 0; c < 3; ++c) byte[layout.channel[c].offset] = piece.channel[c];
    if (Bytes == 4) std::memset(fourth, alpha, size_t(count));
    const uint8_t *b0 = byte[0], *b1 = byte[1], *b2 = byte[2], *b3 = byte[3];
    for (int i = 0; i < count; ++i) {
        out[Bytes * i] = b0[i];
        out[Bytes * i + 1] = b1[i];
        out[Bytes * i + 2] = b2[i];
        if (Bytes == 4) out[Bytes * i + 3] = b3[i];
    }
}

void write(const Piece& piece, const ImageDesc& image, const PixelLayout& layout, const Place& at, uint8_t alpha) {
    const int step = layout.channel[0].step;
    uint8_t* pixels = rowOf(image, 0, at.y) + int64_t(at.x) * step;
    if (layout.model == Rgb565) return write565(piece, layout, at.count, pixels);
    if (step == 3) return writePixels<3>(piece, layout, at.count, alpha, pixels);
    if (step == 4) return writePixels<4>(piece, layout, at.count, alpha, pixels);
    for (int c = 0; c < (at.chromaRow < 0 ? 1 : 3); ++c) {
        const uint8_t* in = piece.channel[c];
        const Samples out = samplesOf(image, layout, c, at);
        withStep(layout.channel[c].step, [&](auto step) {
            if (out.half)
                for (int i = 0; i < out.count; ++i) out.first[i * step] = in[2 * i];
            else
                for (int i = 0; i < out.count; ++i) out.first[i * step] = in[i];
        });
    }
}

template <class Set>
void toYuv(const Piece& in, int count, Piece& __restrict out) {
    for (int i = 0; i < count; ++i) {
        const int r = in.channel[0][i], g = in.channel[1][i], b = in.channel[2][i], y = Set::y(r, g, b);
        out.channel[0][i] = uint8_t(y);
        out.channel[1][i] = clampToByte(Set::u(r, g, b, y));
        out.channel[2][i] = clampToByte(Set::v(r, g, b, y));
    }
}

template <class Set>
void toRgb(const Piece& in, int count, Piece& __restrict out) {
    for (int i = 0; i < count; ++i) {
        const int y = in.channel[0][i], du = in.channel[1][i] - 128, dv = in.channel[2][i] - 128;
        out.channel[0][i] = clampToByte(Set::r(y, du, dv));
        out.channel[1][i] = clampToByte(Set::g(y, du, dv));
        out.channel[2][i] = clampToByte(Set::b(y, du, dv));
    }
}

// The piece that holds the result.
const Piece& recolor(Colors colors, const Piece& in, int count, Piece& out) {
    switch (colors) {
        case SameColors: return in;
        case IntegerForward: toYuv<sets::WeightedForward<sets::kInteger>>(in, count, out); break;
        case CoarseForward: toYuv<sets::WeightedForward<sets::kCoarse>>(in, count, out); break;
        case MixedForward: toYuv<sets::WeightedForward<sets::kMixed>>(in, count, out); break;
        case DecimalForward: toYuv<sets::DecimalForward>(in, count, out); break;
        case IntegerInverse: toRgb<sets::IntegerInverse>(in, count, out); break;
        case RoundedInverse: toRgb<sets::RoundedInverse>(in, count, out); break;
        case DecimalInverse: toRgb<sets::DecimalInverse>(in, count, out); break;
    }
    return out;
}

// Converts what vector code there is for, from the left, and returns how many pixels that was.
int convertFast(const Converter& c, const ImageDesc& src, const ImageDesc& dst, int y, int chromaFrom, int chromaTo,
                int count) {
    const uint8_t* in = rowOf(src, 0, y);
    uint8_t* out = rowOf(dst, 0, y);
    const bool toBgr = c.destination == PIXFMT_BGR24, fromBgr = c.source == PIXFMT_BGR24;
    if (c.source == PIXFMT_NV21 && (toBgr || c.destination == PIXFMT_RGB24) && c.colors != DecimalInverse)
        return nv21ToPixels(sets::kInverse, c.colors == RoundedInverse, in, rowOf(src, 1, chromaFrom), count, out,
                            toBgr);
    if ((fromBgr || c.source == PIXFMT_RGB24) && c.colors == IntegerForward) {
        if (c.destination == PIXFMT_NV21)
            return pixelsToNV21(sets::kInteger, in, fromBgr, count, out,
                                chromaTo < 0 ? nullptr : rowOf(dst, 1, chromaTo));
        if (c.destination == PIXFMT_YUYV) return pixelsToYUYV(sets::kInteger, in, fromBgr, count, out);
    }
    return 0;
}

}  // namespace

uint32_t Converter::operator()(const ImageDesc* src, ImageDesc* dst, uint8_t alpha) const {
    const uint32_t status = check(src, dst);
    if (status == MCV_OK) rows(*src, *dst, 0, dst->height, alpha);
    return status;
}

uint32_t Converter::check(const ImageDesc* src, const ImageDesc* dst) const {
    if (!src || !dst) return uint32_t(MCV_NULL);
    const bool formats = anyFormat || (src->format == source && dst->format == destination);
    const bool sizes =
        std::min(src->width, dst->width) >= extent.minWidth && std::min(src->height, dst->height) >= extent.minHeight;
    return uint32_t(formats && sizes ? MCV_OK : MCV_REFUSED);
}

void Converter::rows(const ImageDesc& src, const ImageDesc& dst, int first, int end, uint8_t alpha) const {
    const PixelLayout &from = pixelLayout(source), &to = pixelLayout(destination);
    const int width = std::min(src.width, dst.width), height = std::min(src.height, dst.height);
    const int columns = extent.columns == Odd::Left ? width & ~1 : width;
    end = std::min(end, extent.rows == Odd::Left ? height & ~1 : height);
    for (int y = first; y < end; ++y) {
        const int halved = extent.rows == Odd::Shared ? std::min(y / 2, height / 2 - 1) : y / 2;
        const int full = extent.rows == Odd::Left ? y & ~1 : y;
        const int chromaFrom = from.halfRows ? halved : full;
        const int chromaTo = !to.halfRows ? y : y == 2 * halved ? halved : -1;
        int x = convertFast(*this, src, dst, y, chromaFrom, chromaTo, columns);
        for (int count; x < columns; x += count) {
            count = columns - x > kPiece + 1 ? kPiece : columns - x;  // a last single pixel joins its neighbours
            const int samples = extent.columns == Odd::Shared ? count / 2 : (count + 1) / 2;
            Piece in, out;
            read(src, from, {y, chromaFrom, x, count, samples}, in);
            write(recolor(colors, in, count, out), dst, to, {y, chromaTo, x, count, samples}, alpha);
        }
    }
}

}  // namespace mcv
