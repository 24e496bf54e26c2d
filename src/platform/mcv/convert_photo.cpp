// A 16-bit lane holds two neighbouring bytes: two lumas, or one chroma pair. So both pixels of a pair are worked on
// where they were loaded, and nothing has to change places between lanes.
#include "platform/mcv/convert_photo.h"

#include <hwy/highway.h>

namespace mcv {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// Three views of the same vector: bytes as loaded, unsigned 16-bit lanes, and signed ones, so that
// differences may fall below 0 and right shifts keep the sign.
const hn::ScalableTag<uint8_t> bytes;
const hn::RepartitionToWide<decltype(bytes)> pairs;
const hn::RebindToSigned<decltype(pairs)> numbers;
using Bytes = hn::Vec<decltype(bytes)>;
using Numbers = hn::Vec<decltype(numbers)>;

Numbers first(Bytes v) { return hn::BitCast(numbers, hn::And(hn::BitCast(pairs, v), hn::Set(pairs, 255))); }
// Shifted as unsigned lanes, so that zeros fill the upper half; a signed shift would make bytes
// from 128 up negative.
Numbers second(Bytes v) { return hn::BitCast(numbers, hn::ShiftRight<8>(hn::BitCast(pairs, v))); }
// Both from 0 to 255.
Bytes together(Numbers first, Numbers second) { return hn::BitCast(bytes, hn::Or(first, hn::ShiftLeft<8>(second))); }

// Runs step(x) for each whole vector of pixels, but leaves no single pixel over.
template <class Step>
int forWholeVectors(int count, Step&& step) {
    const int lanes = int(hn::Lanes(bytes));
    int x = 0;
    // With 16 lanes and 33 pixels, one step runs and 17 pixels remain. A second step would leave a
    // single pixel, which has no chroma sample of its own where an odd column shares its
    // neighbour's.
    for (; x + lanes <= count && x + lanes != count - 1; x += lanes) step(x);
    return x;
}

// ---- RGB to YUV ----

// The weights come in as data: of constants, the compiler would make three or four shifts and additions each.
struct Forward {
    explicit Forward(const sets::ForwardWeights& k)
        : r(hn::Set(numbers, k.r)), g(hn::Set(numbers, k.g)), b(hn::Set(numbers, k.b)), u(hn::Set(numbers, k.u)),
          v(hn::Set(numbers, k.v)), uShift(k.uShift), vShift(k.vShift) {}

    Numbers luma(Numbers red, Numbers green, Numbers blue) const {
        // The weights of each set add up to 64, so the sum is at most 64 * 255 = 16320. That fits
        // a signed lane, and the shifted luma needs no clamp.
        return hn::ShiftRight<6>(hn::Add(hn::Add(hn::Mul(red, r), hn::Mul(green, g)), hn::Mul(blue, b)));
    }
    static Numbers chroma(Numbers distance, Numbers weight, int shift) {
        // Pure blue has luma 27, so weight 9 and shift 4 give (228 * 9 >> 4) + 128 = 256. Without
        // the clamp, together() would lose that bit or spill it into the other byte.
        const Numbers value = hn::Add(hn::ShiftRightSame(hn::Mul(distance, weight), shift), hn::Set(numbers, 128));
        return hn::Min(hn::Max(value, hn::Zero(numbers)), hn::Set(numbers, 255));
    }

    Numbers r, g, b, u, v;
    int uShift, vShift;
};

// Of each pair of pixels.
struct Yuv {
    Numbers firstY, secondY, u, v;
};

template <bool Bgr>
Yuv convert(const Forward& k, const uint8_t* pixels) {
    Bytes left, green, right;
    hn::LoadInterleaved3(bytes, pixels, left, green, right);
    const Bytes red = Bgr ? right : left, blue = Bgr ? left : right;
    // Chroma is made from the first pixel of each pair and that pixel's own luma, as the plain
    // loops keep the even one of two.
    const Numbers r = first(red), b = first(blue), y = k.luma(r, first(green), b);
    return {y, k.luma(second(red), second(green), second(blue)), k.chroma(hn::Sub(b, y), k.u, k.uShift),
            k.chroma(hn::Sub(r, y), k.v, k.vShift)};
}

template <bool Bgr>
int toNV21(const Forward& k, const uint8_t* pixels, int count, uint8_t* y, uint8_t* vu) {
    return forWholeVectors(count, [&](int x) {
        const Yuv yuv = convert<Bgr>(k, pixels + 3 * x);
        hn::StoreU(together(yuv.firstY, yuv.secondY), bytes, y + x);
        // Two pixels share two chroma bytes, so x is the byte offset in this row too. V takes the
        // low byte and so comes first in memory.
        if (vu) hn::StoreU(together(yuv.v, yuv.u), bytes, vu + x);
    });
}

template <bool Bgr>
int toYUYV(const Forward& k, const uint8_t* pixels, int count, uint8_t* yuyv) {
    return forWholeVectors(count, [&](int x) {
        const Yuv yuv = convert<Bgr>(k, pixels + 3 * x);
        // Alternating these as 16-bit units gives the byte order Y, U, Y, V.
        const Bytes yu = together(yuv.firstY, yuv.u), yv = together(yuv.secondY, yuv.v);
        uint8_t* out = yuyv + 2 * x;
        hn::StoreInterleaved2(hn::BitCast(pairs, yu), hn::BitCast(pairs, yv), pairs, reinterpret_cast<uint16_t*>(out));
    });
}

// ---- YUV to RGB ----

// Adds a chroma term, from -255 to 255, to both lumas of its pair.
Bytes moved(Bytes y, Numbers term) {
    // At least one of the two is 0 in each lane: a term of -30 gives up = 0 and down = 30.
    // Saturation then does the work of clampToByte in the plain loops.
    const Numbers up = hn::Max(term, hn::Zero(numbers)), down = hn::Sub(up, term);
    return hn::SaturatedSub(hn::SaturatedAdd(y, together(up, up)), together(down, down));
}

template <bool Rounded, bool Bgr>
int toPixels(const sets::InverseWeights& k, const uint8_t* y, const uint8_t* vu, int count, uint8_t* pixels) {
    // Terms are in 32nds, so adding 16 before the shift by 5 rounds to nearest, and adding 0
    // rounds down.
    const Numbers rv = hn::Set(numbers, k.rv), gu = hn::Set(numbers, k.gu), gv = hn::Set(numbers, k.gv),
                  bu = hn::Set(numbers, k.bu), half = hn::Set(numbers, Rounded ? 16 : 0);
    return forWholeVectors(count, [&](int x) {
        const Bytes luma = hn::LoadU(bytes, y + x), chroma = hn::LoadU(bytes, vu + x);
        const Numbers v = hn::Sub(first(chroma), hn::Set(numbers, 128));
        const Numbers u = hn::Sub(second(chroma), hn::Set(numbers, 128));
        const Numbers greenV = hn::Mul(v, gv), greenU = hn::Mul(u, gu);
        // With u and v both 1, the products are 11 and 23. Rounded shifts once, (16 - 23 - 11) >>
        // 5 = -1, while the other way shifts each product to 0 by itself. This must follow g() of
        // the matching set, or a row would change shade where the plain loops take over.
        const Numbers g = Rounded ? hn::ShiftRight<5>(hn::Sub(hn::Sub(half, greenV), greenU))
                                  : hn::Neg(hn::Add(hn::ShiftRight<5>(greenV), hn::ShiftRight<5>(greenU)));
        const Bytes red = moved(luma, hn::ShiftRight<5>(hn::Add(hn::Mul(v, rv), half))), green = moved(luma, g),
                    blue = moved(luma, hn::ShiftRight<5>(hn::Add(hn::Mul(u, bu), half)));
        hn::StoreInterleaved3(Bgr ? blue : red, green, Bgr ? red : blue, bytes, pixels + 3 * x);
    });
}

}  // namespace

int pixelsToNV21(const sets::ForwardWeights& weights, const uint8_t* pixels, bool bgr, int count, uint8_t* y,
                 uint8_t* vu) {
    return (bgr ? toNV21<true> : toNV21<false>)(Forward(weights), pixels, count, y, vu);
}

int pixelsToYUYV(const sets::ForwardWeights& weights, const uint8_t* pixels, bool bgr, int count, uint8_t* yuyv) {
    return (bgr ? toYUYV<true> : toYUYV<false>)(Forward(weights), pixels, count, yuyv);
}

int nv21ToPixels(const sets::InverseWeights& weights, bool rounded, const uint8_t* y, const uint8_t* vu, int count,
                 uint8_t* pixels, bool bgr) {
    // Both flags are settled here, once a call, so that the loop over vectors does not test them.
    const auto convert = rounded ? (bgr ? toPixels<true, true> : toPixels<true, false>)
                                 : (bgr ? toPixels<false, true> : toPixels<false, false>);
    return convert(weights, y, vu, count, pixels);
}

}  // namespace mcv
