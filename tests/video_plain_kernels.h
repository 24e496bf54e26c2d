// The picture work of a video frame as plain loops, plane by plane: what the engine's fused kernels must equal byte for
// byte.
#pragma once

#include <vector>

#include "platform_picture.h"

namespace plain {

// Computes every stage of a refocused video frame with one formula per sample, as the reference
// for the engine's kernels. make calls a function for each column, row and channel and stores what
// it returns as a byte; the other functions are such formulas. Frame chains them: halve twice,
// blur the quarter, double it, mix it with the sharp half by the blur map, double again and put
// the frame's own samples back where it is sharp. Rounding is part of the result, so a changed
// constant or shift breaks the comparison.
template <class Value>
Plane make(int width, int height, int bytes, Value&& value) {
    Plane p(width, height, bytes);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < bytes; ++c) p.row(y)[x * bytes + c] = uint8_t(value(x, y, c));
    return p;
}

// The mean of four, rounded to nearest: 1, 2, 2, 2 give (7 + 2) >> 2 = 2. An odd last column or
// row is left out.
inline Plane halve(const Plane& s) {
    return make(s.width / 2, s.height / 2, s.bytes, [&](int x, int y, int c) {
        return (s.at(2 * x, 2 * y, c) + s.at(2 * x + 1, 2 * y, c) + s.at(2 * x, 2 * y + 1, c) +
                s.at(2 * x + 1, 2 * y + 1, c) + 2) >>
               2;
    });
}

// Each sample becomes the middle of a 2 x 2 block. Sizes are twice the source's or one more: that repeats the last.
inline Plane doubleCentred(const Plane& s, int width, int height) {
    return make(width, height, s.bytes, [&](int x, int y, int c) {
        x = std::min(x, 2 * s.width - 1);
        y = std::min(y, 2 * s.height - 1);
        // Weights are 9, 3, 3 and 1 sixteenths by nearness: x = 2 lies nearer to sample 1 than to
        // 0, x = 3 nearer to 1 than to 2. At the edges the far sample is one outside, for x = 0 at
        // -1, so Plane::at has to answer there.
        const int nearX = x / 2, farX = nearX + (x % 2 ? 1 : -1), nearY = y / 2, farY = nearY + (y % 2 ? 1 : -1);
        return (9 * s.at(nearX, nearY, c) + 3 * s.at(farX, nearY, c) + 3 * s.at(nearX, farY, c) + s.at(farX, farY, c) +
                8) >>
               4;
    });
}

// Each sample lands on every second column and row.
inline Plane doubleOnto(const Plane& s, int width, int height) {
    return make(width, height, s.bytes, [&](int x, int y, int c) {
        x = std::min(x, 2 * s.width - 1);
        y = std::min(y, 2 * s.height - 1);
        // For even x both columns are the same: x = 2 gives 1 and 1, x = 3 gives 1 and 2. Even
        // positions thus keep the sample unchanged, odd ones get the mean of their neighbours.
        const int left = x / 2, right = (x + 1) / 2, top = y / 2, bottom = (y + 1) / 2;
        return (s.at(left, top, c) + s.at(right, top, c) + s.at(left, bottom, c) + s.at(right, bottom, c) + 2) >> 2;
    });
}

// repeatsCentre: what stands for samples beyond the left and right edge. Chroma is rounded down.
inline Plane blur(const Plane& s, const std::vector<int>& weights, int shift, bool repeatsCentre) {
    // The weights apply to rows and columns alike, and the square of their sum must be 1 << shift:
    // 16 x 16 = 1 << 8, 256 x 256 = 1 << 16. Otherwise the picture changes in brightness. They
    // need not be symmetric: the first belongs to the left and upper neighbour.
    const int reach = int(weights.size()) / 2;
    return make(s.width, s.height, s.bytes, [&](int x, int y, int c) {
        uint32_t sum = s.bytes == 1 ? 1u << (shift - 1) : 0;
        for (int j = -reach; j <= reach; ++j)
            for (int i = -reach; i <= reach; ++i) {
                const bool outside = x + i < 0 || x + i >= s.width;
                // Only columns are replaced by the centre one; rows beyond the edge are left to
                // Plane::at.
                sum += weights[j + reach] * weights[i + reach] * s.at(repeatsCentre && outside ? x : x + i, y + j, c);
            }
        return sum >> shift;
    });
}

inline uint8_t mixShare(int own, int refocused, int share) {
    // Stretches 0 to 255 to 0 to 256, so that both ends are exact: 127 stays, 128 becomes 129, and
    // 255 becomes 256, which takes the refocused value alone.
    const int s = share < 128 ? share : share + 1;
    return uint8_t((refocused * s + own * (256 - s) + 128) >> 8);
}

// Unlike mixShare, the weights add up to 255 and are divided by 256: with m = 0 a sharp 200 gives
// (51000 + 128) >> 8 = 199. Frame puts the own luma back where the map is within the threshold.
inline Plane mixLuma(const Plane& sharp, const Plane& blurred, const Plane& map) {
    return make(sharp.width, sharp.height, 1, [&](int x, int y, int) {
        const int m = map.at(x, y);
        return (blurred.at(x, y) * m + sharp.at(x, y) * (255 - m) + 128) >> 8;
    });
}

// The chroma has half the map's size on each side; the upper left of four map values decides for a
// pair.
inline Plane mixChroma(const Plane& sharp, const Plane& blurred, const Plane& map) {
    return make(sharp.width, sharp.height, 2, [&](int x, int y, int c) {
        return mixShare(sharp.at(x, y, c), blurred.at(x, y, c), map.at(2 * x, 2 * y));
    });
}

// What a frame becomes with this blur map, which has half its size. share: the refocused picture's in what isn't sharp.
struct Frame {
    // The constructor builds each plane from earlier ones, and members are initialised in the
    // order declared here, so this order has to stay.
    Plane half, halfChroma, quarter, quarterChroma, blurred, blurredChroma, luma, chroma;

    // Frames with separate chroma planes take every second sample for the half size, where paired
    // ones take the mean of four. Their planes 1 and 2 become the first and second byte of a pair.
    Frame(const Picture& main, const Plane& map, int threshold, int mode = 0, int share = 255)
        : half(halve(main.planes[0])),
          halfChroma(main.planes.size() == 2
                         ? halve(main.planes[1])
                         : make(main.planes[1].width / 2, main.planes[1].height / 2, 2,
                                [&](int x, int y, int c) { return main.planes[1 + c].at(2 * x, 2 * y); })),
          quarter(halve(half)), quarterChroma(halve(halfChroma)),
          blurred(mode == 0   ? blur(quarter, {1, 4, 6, 4, 1}, 8, false)
                  : mode == 2 ? blur(quarter, {4, 13, 30, 51, 60, 51, 30, 13, 4}, 16, true)
                              : blur(quarter, {8, 28, 56, 72, 56, 28, 8}, 16, true)),
          blurredChroma(mode == 2 ? blur(quarterChroma, {1, 4, 6, 4, 1}, 8, false)
                                  : blur(quarterChroma, {8, 6, 2}, 8, false)),
          luma(doubleCentred(mixLuma(half, doubleCentred(blurred, half.width, half.height), map), main.desc.width,
                             main.desc.height)),
          chroma(doubleOnto(mixChroma(halfChroma, doubleOnto(blurredChroma, halfChroma.width, halfChroma.height), map),
                            main.desc.width / 2, main.desc.height / 2)) {
        // What is sharp is the frame's own, in whole blocks of 2 x 2.
        auto shareAt = [&](int x, int y) { return map.at(x, y) <= threshold ? 0 : share; };
        // Covers twice the map's size. With an odd width, 17 for a map of 8, the last column isn't
        // reached and keeps its refocused value.
        for (int y = 0; y < map.height * 2; ++y)
            for (int x = 0; x < map.width * 2; ++x)
                luma.row(y)[x] = mixShare(main.planes[0].at(x, y), luma.at(x, y), shareAt(x / 2, y / 2));
        const bool pairs = main.planes.size() == 2;
        // Reads the old chroma while the new plane is made; the assignment comes only after that.
        chroma = make(map.width, map.height, 2, [&](int x, int y, int c) {
            const int own = pairs ? main.planes[1].at(x, y, c) : main.planes[1 + c].at(x, y);
            return mixShare(own, chroma.at(x, y, c), shareAt(x, y));
        });
    }

    // Stops at the first plane that differs, as the next comparison would overwrite the failure.
    testing::AssertionResult is(const Picture& out) const {
        auto value = [](const Plane& p) { return [&p](int x, int y, int c) { return p.at(x, y, c); }; };
        testing::AssertionResult result = out.planes[0].is(value(luma));
        for (size_t p = 1; p < out.planes.size() && result; ++p)
            result = out.planes[p].is(
                [&](int x, int y, int c) { return chroma.at(x, y, out.planes.size() == 2 ? c : int(p) - 1); });
        return result;
    }
};

}  // namespace plain
