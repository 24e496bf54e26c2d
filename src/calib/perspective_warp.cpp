// Warps an image by a homography in fixed point: the projective mapping is worked out at the corners of square
// blocks and runs linearly between them.
#include "calib/perspective_warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/numeric.h"
#include "platform/status.h"

namespace {

struct Point {
    double x, y;
};

// Destination to source. Points behind the view's horizon stay where they are.
struct Mapping {
    // Row by row, 3 x 3.
    double m[9];

    explicit Mapping(const double* matrix) { std::copy_n(matrix, 9, m); }
    // A singular homography has zeros for its inverse: every point stays.
    explicit Mapping(const cv::Mat& homography) {
        // The homography must hold doubles, as the result is read through ptr<double>. The fresh
        // inverse is continuous, so nine values can be copied in one go.
        const cv::Mat inverse = homography.inv();
        std::copy_n(inverse.ptr<double>(), 9, m);
    }
    Point operator()(double x, double y) const {
        const double w = m[8] + m[6] * x + m[7] * y;
        // The negated test also catches a NaN, and it keeps the divisions below away from zero.
        if (!(w > 0)) return {x, y};
        return {(m[2] + (m[0] * x + m[1] * y)) / w, (m[5] + (m[3] * x + m[4] * y)) / w};
    }
};

int32_t rounded(double v) { return saturateToInt<int32_t>(std::round(v)); }

// True when the frame only moves by whole pixels; then (dx, dy) is the source position of the destination's (0, 0).
bool isShift(const Mapping& map, int32_t width, int32_t height, int32_t* dx, int32_t* dy) {
    // The four corners of the frame decide. Each must round to its own place plus the same offset,
    // so fractions are dropped: a pure move by 3.4 pixels counts as a shift by 3. A singular
    // homography, which leaves every point in place, counts as a shift by 0.
    const Point origin = map(0, 0);
    *dx = rounded(origin.x);
    *dy = rounded(origin.y);
    for (const int right : {0, 1})
        for (const int bottom : {0, 1}) {
            const Point p = map(right * width, bottom * height);
            if (rounded(p.x) != int64_t(*dx) + right * width || rounded(p.y) != int64_t(*dy) + bottom * height)
                return false;
        }
    return true;
}

uint32_t copyShifted(const ImageDesc& src, ImageDesc* dst, int32_t dx, int32_t dy) {
    if (dx == 0 && dy == 0) return imgCopyByFormat(dst, &src);
    const int32_t width = src.width, height = src.height;
    // No overlap remains, and the destination is left as it was. Past this test the offsets are
    // smaller than the frame, so the sums below stay in range.
    if (std::abs(int64_t(dx)) >= width || std::abs(int64_t(dy)) >= height) return QVX_OK;
    // For a width of 100, dx = 10 copies columns 10 to 99 to 0 to 89, and dx = -10 copies 0 to 89
    // to 10 to 99. The uncovered strip is not written.
    const ImgRect from = {std::max(dx, 0), std::max(dy, 0), std::min(width, width + dx), std::min(height, height + dy)};
    const ImgRect to = {from.left - dx, from.top - dy, from.right - dx, from.bottom - dy};
    return imgCopyRectByFormat(dst, &to, &src, &from);
}

struct Corner {
    int64_t u, v;  // source position in 1/16 pixel
};

int64_t ceilDiv(int64_t a, int64_t b) {  // b > 0
    // Division truncates toward zero, which is already the ceiling for negative values: 7 / 4
    // gives 2, -7 / 4 gives -1.
    return a > 0 ? (a + b - 1) / b : -(-a / b);
}

// A value runs from `from` to the larger `to` in 2^k steps. The first step where it is at least `low`, and the last
// one where it is below `limit`.
int64_t firstStep(int64_t from, int64_t to, int64_t low, int k) {
    // Needs to > from, which runBlockRow makes sure of. From -32 to 96 in 8 steps with low = 0: 32
    // * 8 / 128 = 2, and step 2 is exactly 0.
    return from >= low ? 0 : ceilDiv((low - from) * (int64_t(1) << k), to - from);
}
int64_t lastStep(int64_t from, int64_t to, int64_t limit, int k) {
    // INT32_MAX stands for no limit; the caller cuts it to the block. From 0 to 128 in 8 steps
    // with limit 100, the result is 6, where the value is 96. If from has reached the limit, the
    // result is negative and nothing is drawn.
    return to < limit ? INT32_MAX : ceilDiv((limit - from) * (int64_t(1) << k), to - from) - 1;
}

// The source positions of a stretch of one destination row, as its samplers read them.
struct Stretch {
    // The side of the largest block, as caliWarpBlockShift goes up to 10. No run is longer than
    // one block.
    static constexpr int kMost = 1024;
    int length;
    int32_t row[kMost], col[kMost];
    uint8_t fu[kMost], fv[kMost];  // sixteenths
};

template <class T>
T load(const uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// Draws the destination one row of blocks at a time. Nothing in the object changes while drawing,
// and rows of blocks write separate destination rows, so they can run in parallel. This holds for
// chroma too: blocks are at least 2 pixels high and start on even rows, so no two of them share a
// chroma row. Source, destination and mapping are held by reference and must outlive the object.
class Warp {
public:
    Warp(const ImageDesc& src, ImageDesc* dst, const Mapping& map, bool nearest, const WarpMargins& margins)
        : src_(src), dst_(*dst), map_(map), nearest_(nearest), margins_(margins),
          k_(caliWarpBlockShift(src.width, src.height)) {}

    int blockRows() const { return ((src_.height - 1) >> k_) + 1; }

    void runBlockRow(int index) const {
        const int32_t side = 1 << k_, top = index << k_;
        for (int32_t left = 0; left < src_.width; left += side) {
            // Corners are taken at the full block side even where the block reaches beyond the
            // frame; runBlock trims it. Neighbouring blocks work out the same shared corners, so
            // the mapping has no seams.
            const Corner a = corner(left, top), b = corner(left + side, top);
            const Corner c = corner(left, top + side), d = corner(left + side, top + side);
            // The source position must grow to the right and downwards along all four edges, since
            // firstStep and lastStep divide by these differences. Skipped blocks leave the
            // destination untouched, which is what happens to a mirrored view.
            if (b.u <= a.u || d.v <= b.v || c.v <= a.v || d.u <= c.u) continue;  // folds over
            runBlock(left, top, a, b, c, d);
        }
    }

private:
    Corner corner(int32_t x, int32_t y) const {
        const Point p = map_(x, y);
        return {saturateToInt<int32_t>(p.x * 16), saturateToInt<int32_t>(p.y * 16)};
    }

    // The part of the block whose source positions are readable, all four edges considered.
    void runBlock(int32_t left, int32_t top, Corner a, Corner b, Corner c, Corner d) const {
        const int32_t side = 1 << k_;
        const int64_t width = std::min(side, src_.width - left), height = std::min(side, src_.height - top);
        // Positions are allowed up to, but not including, the last readable column and row, so the
        // right and lower neighbours that bilinear sampling reads exist as well.
        const int64_t lowU = -16 * int64_t(margins_.left), endU = 16 * (int64_t(src_.width) - 1 + margins_.right);
        const int64_t lowV = -16 * int64_t(margins_.top), endV = 16 * (int64_t(src_.height) - 1 + margins_.bottom);
        // Positions run linearly between opposite edges, so a row whose two ends are readable is
        // readable throughout. The same goes for columns with their upper and lower ends.
        const int64_t firstRow = std::max(firstStep(a.v, c.v, lowV, k_), firstStep(b.v, d.v, lowV, k_));
        const int64_t firstCol = std::max(firstStep(a.u, b.u, lowU, k_), firstStep(c.u, d.u, lowU, k_));
        const int64_t lastRow = std::min({height - 1, lastStep(a.v, c.v, endV, k_), lastStep(b.v, d.v, endV, k_)});
        const int64_t endCol = std::min({width - 1, lastStep(a.u, b.u, endU, k_), lastStep(c.u, d.u, endU, k_)}) + 1;
        // At the source's edge a last whole group of four would borrow from beyond it.
        const int64_t endGroups = (std::max(b.u, d.u) >= endU ? endCol - 1 : endCol) & ~int64_t(3);
        if (firstRow > lastRow || firstCol >= endCol) return;

        // Displacements from the destination position; with them 32 bits last for every sane homography.
        for (Corner* p : {&a, &c}) p->u -= 16 * int64_t(left);
        for (Corner* p : {&b, &d}) p->u -= 16 * int64_t(left + side);
        for (Corner* p : {&a, &b}) p->v -= 16 * int64_t(top);
        for (Corner* p : {&c, &d}) p->v -= 16 * int64_t(top + side);
        int64_t most = 0;
        for (const Corner& p : {a, b, c, d}) most = std::max({most, std::abs(p.u), std::abs(p.v)});
        // The displacements get multiplied by the squared side, 2^(2 * k), and must stay below
        // 2^30 after that. With k = 5 this allows 2^20 sixteenths, or 65536 pixels; with k = 10
        // just 64 pixels, beyond which 64-bit arithmetic takes over.
        const bool narrow = most < int64_t(1) << (30 - 2 * k_);
        for (int64_t y = firstRow; y <= lastRow; ++y)
            if (narrow)
                runRow<int32_t>(left, top, y, firstCol, endGroups, endCol, a, b, c, d);
            else
                runRow<int64_t>(left, top, y, firstCol, endGroups, endCol, a, b, c, d);
    }

    // Draws the block's columns [x0, x1) of row y. In the middle of a row, whole groups of four up to endGroups, every
    // second pixel is sampled right of the one before it.
    template <class Fixed>
    void runRow(int32_t left, int32_t top, int64_t y, int64_t x0, int64_t endGroups, int64_t x1, const Corner& a,
                const Corner& b, const Corner& c, const Corner& d) const {
        const int64_t side = int64_t(1) << k_;
        // Interpolates down the left and right edges to row y, then along the row. Each of the two
        // steps leaves a factor of the side in the value, so with the sixteenths there are 2 * k +
        // 4 fraction bits.
        const int64_t leftU = a.u * side + (c.u - a.u) * y, rightU = b.u * side + (d.u - b.u) * y;
        const int64_t leftV = a.v * side + (c.v - a.v) * y, rightV = b.v * side + (d.v - b.v) * y;
        const Fixed startU = Fixed(leftU * side), stepU = Fixed(rightU - leftU);
        const Fixed startV = Fixed(leftV * side), stepV = Fixed(rightV - leftV);
        const int shift = 2 * k_ + 4;

        Stretch s;
        auto run = [&](int64_t from, int64_t to, bool pairs) {
            s.length = static_cast<int>(to - from);
            if (s.length < 1) return;
            // With pairs, the odd pixel takes the displacement of the even one before it. Its
            // column still includes i, so it reads exactly one column further right, in the same
            // row and with the same fractions.
            const int32_t keep = pairs ? ~1 : ~0;
            for (int i = 0; i < s.length; ++i) {
                const int32_t own = i & keep;
                const Fixed x = Fixed(from + own), u = startU + stepU * x, v = startV + stepV * x;
                // The shift rounds down and the fraction stays positive. With k = 3, a
                // displacement of -8 sixteenths is stored as -512: the shift by 10 gives -1, and
                // the shift by 6 leaves a fraction of 8, together -0.5.
                s.col[i] = static_cast<int32_t>(left + from + i + (u >> shift));
                s.row[i] = static_cast<int32_t>(top + y + (v >> shift));
                s.fu[i] = static_cast<uint8_t>((u >> (2 * k_)) & 15);
                s.fv[i] = static_cast<uint8_t>((v >> (2 * k_)) & 15);
            }
            draw(left + static_cast<int32_t>(from), top + static_cast<int32_t>(y), s, pairs);
        };
        // Splits the row at multiples of four. Columns 5 to 29 with endGroups = 28 become single
        // pixels 5 to 7, pairs from 8 to 27 and single pixels 28 and 29.
        const int64_t middle = std::min((x0 + 3) & ~int64_t(3), x1);
        int64_t tail = std::max(endGroups, middle);
        // A strong enlargement could carry the last borrowed column beyond the readable ones.
        auto borrowed = [&](int64_t x) { return left + x + ((startU + stepU * Fixed(x - 1)) >> shift); };
        // Bilinear sampling also reads the column to the right, so its last usable column is one
        // less.
        const int64_t lastCol = src_.width - (nearest_ ? 1 : 2) + margins_.right;
        while (tail > middle && borrowed(tail - 1) > lastCol) tail -= 4;
        run(x0, middle, false);
        run(middle, tail, true);
        run(tail, x1, false);
    }

    void draw(int32_t x, int32_t y, const Stretch& s, bool pairs) const {
        const int64_t pitch = src_.pitch[0];
        uint8_t* out = dst_.plane[0] + int64_t(y) * dst_.pitch[0];
        // Four-byte pixels are copied whole; warpable lets them through only with nearest
        // sampling, so they are never blended. memcpy puts no demand on alignment.
        if (src_.format == PIXFMT_GRAY32) {
            for (int i = 0; i < s.length; ++i)
                std::memcpy(out + 4 * int64_t(x + i), src_.plane[0] + s.row[i] * pitch + 4 * int64_t(s.col[i]), 4);
            return;
        }
        // The fractions are ignored here: a source column of 2.75 reads column 2.
        if (nearest_)
            for (int i = 0; i < s.length; ++i) out[x + i] = src_.plane[0][s.row[i] * pitch + s.col[i]];
        else
            drawBilinear(out + x, s, pairs ? 128 : 0);
        // One chroma row serves two luma rows and is drawn with the odd one, from that row's
        // source positions.
        if (y % 2 && isSemiPlanar420(src_.format)) drawChroma(x, y / 2, s, pairs);
    }

    void drawBilinear(uint8_t* out, const Stretch& s, int32_t rounding) const {
        const int64_t pitch = src_.pitch[0];
        uint16_t upper[Stretch::kMost], lower[Stretch::kMost];
        for (int i = 0; i < s.length; ++i) {
            const uint8_t* at = src_.plane[0] + s.row[i] * pitch + s.col[i];
            // Loads a pixel and its right neighbour at once; on a little-endian machine the low
            // byte is the left one.
            upper[i] = load<uint16_t>(at);
            lower[i] = load<uint16_t>(at + pitch);
        }
        for (int i = 0; i < s.length; ++i) {
            const int32_t a = upper[i] & 255, b = upper[i] >> 8, c = lower[i] & 255, d = lower[i] >> 8;
            // Blends vertically, then horizontally, in sixteenths each, so the weights add up to
            // 256 and the shift by 8 removes them. With 100 on the left, 200 on the right and fu =
            // 8: p = 1600, q = 3200, and (25600 + 12800) >> 8 = 150. Pairs are rounded to nearest,
            // single pixels are cut off.
            const int32_t p = 16 * a + (c - a) * s.fv[i], q = 16 * b + (d - b) * s.fv[i];
            out[i] = static_cast<uint8_t>((16 * p + (q - p) * s.fu[i] + rounding) >> 8);
        }
    }

    // Nearest pairs. In the middle of a row the first pixel of a pair decides, elsewhere the last one drawn.
    void drawChroma(int32_t x, int32_t row, const Stretch& s, bool pairs) const {
        // The luma margins, halved, bound the chroma positions. Rounding could otherwise lead a
        // position just past the last pair.
        const int32_t leftMost = -(margins_.left >> 1), rightMost = src_.width / 2 + (margins_.right >> 1) - 1;
        const int32_t topMost = -(margins_.top >> 1), bottomMost = src_.height / 2 + (margins_.bottom >> 1) - 1;
        uint8_t* out = dst_.plane[1] + int64_t(row) * dst_.pitch[1];
        for (int i = 0; i < s.length; i += pairs ? 2 : 1) {
            const int32_t pair = (x + i) >> 1;
            // With an odd width, the last luma column has no chroma pair of its own.
            if (pair >= src_.width / 2) break;
            const int64_t r = std::min(std::max(s.row[i] >> 1, topMost), bottomMost);
            // Columns round up and rows down: luma column 5 reads pair 3, luma row 5 reads chroma
            // row 2.
            const int64_t c = std::min(std::max((s.col[i] + 1) >> 1, leftMost), rightMost);
            std::memcpy(out + 2 * int64_t(pair), src_.plane[1] + r * src_.pitch[1] + 2 * c, 2);
        }
    }

    const ImageDesc& src_;
    const ImageDesc& dst_;
    const Mapping& map_;
    const bool nearest_;
    const WarpMargins margins_;
    const int k_;
};

uint32_t warp(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, const Mapping& map, uint32_t interpolation,
              const WarpMargins& margins) {
    int32_t dx, dy;
    // Comes first and holds for both interpolations: a plain shift is copied without any sampling.
    if (isShift(map, src->width, src->height, &dx, &dy)) return copyShifted(*src, dst, dx, dy);
    const Warp work(*src, dst, map, interpolation == WARP_NEAREST, margins);
    const int rows = work.blockRows();
    runBands(pool, rows, rows, 1, [&](int, int first, int end) {
        for (int r = first; r < end; ++r) work.runBlockRow(r);
    });
    return QVX_OK;
}

bool warpable(const ImageDesc* src, const ImageDesc* dst, uint32_t interpolation) {
    // Working in place is refused, because later blocks would read source pixels that earlier ones
    // had overwritten.
    if (!src || !dst || src == dst || src->plane[0] == dst->plane[0] || src->format != dst->format) return false;
    if (src->width < 1 || src->height < 1 || src->width != dst->width || src->height != dst->height) return false;
    return src->format == PIXFMT_GRAY || isSemiPlanar420(src->format) ||
           (src->format == PIXFMT_GRAY32 && interpolation == WARP_NEAREST);
}

// M leads from the destination to the source already.
uint32_t warpBack(ParallelEngine* pool, uint32_t format, int32_t bytes, const void* src, int32_t srcPitch, void* dst,
                  int32_t dstPitch, int32_t height, int32_t width, const double M[9], uint32_t interpolation) {
    // Wraps bare planes in descriptors. Pitches arrive in elements and become bytes here; the
    // const_cast only serves the descriptor, as the source is just read.
    ImageDesc from = {}, to = {};
    imgDescGrayFromPlane(&from, static_cast<uint8_t*>(const_cast<void*>(src)), srcPitch * bytes, height, width);
    imgDescGrayFromPlane(&to, static_cast<uint8_t*>(dst), dstPitch * bytes, height, width);
    from.format = to.format = format;
    if (!warpable(&from, &to, interpolation)) return QVX_BAD_ARGUMENT;
    return guarded([&] {
        // Clears the picture but not the row padding, so pixels without a readable source end up
        // as 0.
        for (int32_t y = 0; y < height; ++y)
            std::memset(to.plane[0] + int64_t(y) * to.pitch[0], 0, size_t(width) * bytes);
        return warp(pool, &from, &to, Mapping(M), interpolation, {0, 0, 0, 0});
    });
}

}  // namespace

uint32_t caliWarpPerspective(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, const cv::Mat* homography,
                             uint32_t interpolation, const WarpMargins* margins) {
    if (!warpable(src, dst, interpolation) || !homography) return QVX_BAD_ARGUMENT;
    return guarded([&] {
        // Unlike warpBack, this does not clear the destination: pixels without a readable source
        // keep what they held. Null margins mean that nothing outside the source is read.
        return warp(pool, src, dst, Mapping(*homography), interpolation, margins ? *margins : WarpMargins{0, 0, 0, 0});
    });
}

uint32_t caliWarpByInverse(ParallelEngine* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                           int32_t height, int32_t width, const double M[9], uint32_t interpolation) {
    return warpBack(pool, PIXFMT_GRAY, 1, src, srcPitch, dst, dstPitch, height, width, M, interpolation);
}

uint32_t caliWarpByInverse(ParallelEngine* pool, const uint32_t* src, int32_t srcPitch, uint32_t* dst, int32_t dstPitch,
                           int32_t height, int32_t width, const double M[9], uint32_t interpolation) {
    return warpBack(pool, PIXFMT_GRAY32, 4, src, srcPitch, dst, dstPitch, height, width, M, interpolation);
}

void caliWarpBounds(const cv::Mat* homography, int32_t width, int32_t height, ImgRect* out) {
    const Mapping map(*homography);
    // The result is in source coordinates. Its left edge comes from the two left corners, its top
    // from the two upper ones and so on, which presumes a homography that does not mirror or turn
    // the view over.
    const Point a = map(0, 0), b = map(width, 0), c = map(0, height), d = map(width, height);
    *out = {std::min(rounded(a.x), rounded(c.x)), std::min(rounded(a.y), rounded(b.y)),
            std::max(rounded(b.x), rounded(d.x)), std::max(rounded(c.y), rounded(d.y))};
}

int32_t caliWarpBlockShift(int32_t width, int32_t height) {
    const int longer = std::max(width, height);
    // A tiny frame gets one block of 1024 pixels that covers it all.
    if (longer < 20) return 10;
    int k = 1;
    while (k < 10 && longer >= 22 << k) ++k;
    // From a longer side of 44 up, until k reaches 10, that side spans 11 to 22 blocks. 640 is
    // below 22 << 5 = 704 but not below 352, so k = 5.
    return k;
}

int32_t caliWarpMargin(int32_t width, int32_t height, const ImgRect* bounds) {
    // The largest overhang on any side, plus 2, and never negative. Bounds that reach 5 pixels
    // past the left edge give 7; bounds at least 2 pixels inside on every side give 0.
    const int64_t beyond = std::max({int64_t(bounds->right) - width, -int64_t(bounds->left), -int64_t(bounds->top),
                                     int64_t(bounds->bottom) - height});
    return static_cast<int32_t>(std::min<int64_t>(std::max<int64_t>(beyond + 2, 0), INT32_MAX));
}
